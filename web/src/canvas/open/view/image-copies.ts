import { scaledSize } from "../../../lib/pictures.ts";
import { onUrlDropped, storedType } from "../../../project/media/object-urls.ts";
import type { Size } from "../../../types/canvas.ts";
import { shrinkImage } from "../../images/image-work.ts";

/** Below this a picture is cheap enough as it is. */
const SMALLEST_COPY = 256;
const SMALLEST_ORIGINAL = 1024;
const AT_ONCE = 4;
const KEPT = 600;

const copies = new Map<string, Promise<string>>();
/** Those that are done: a picture that comes back into view shows at once. */
const finished = new Map<string, string>();
const waiting: (() => void)[] = [];
let running = 0;

async function takeTurn<T>(work: () => Promise<T>): Promise<T> {
  if (running >= AT_ONCE) await new Promise<void>((go) => waiting.push(go));
  running += 1;
  try {
    return await work();
  } finally {
    running -= 1;
    waiting.shift()?.();
  }
}

async function shrink(url: string, size: Size): Promise<string> {
  // What the page reads stays in memory until it collects its own, long after the picture has gone.
  const type = storedType(url);
  const isPixels = type?.startsWith("image/") && type !== "image/svg+xml";
  const source = isPixels ? url : await (await fetch(url)).blob();
  return URL.createObjectURL(await shrinkImage(source, size));
}

/**
 * The longer edge of the copy that is good enough for a picture shown that large; nothing when the original is.
 * Copies come in powers of two, so that a slow zoom doesn't make one for every step.
 */
export function copyEdge(shownEdge: number, naturalEdge: number): number | null {
  if (naturalEdge <= SMALLEST_ORIGINAL) return null;
  const edge = 2 ** Math.ceil(Math.log2(Math.max(SMALLEST_COPY, shownEdge)));
  return edge * 2 <= naturalEdge ? edge : null;
}

const keyOf = (url: string, edge: number) => `${edge} ${url}`;
export const finishedCopy = (url: string, edge: number): string | undefined => finished.get(keyOf(url, edge));

/** The largest copy that is done and no larger than that: better than nothing while the right one is being made. */
export function coarserCopy(url: string, edge: number): string | undefined {
  for (let size = edge; size >= SMALLEST_COPY; size /= 2) {
    const copy = finishedCopy(url, size);
    if (copy) return copy;
  }
  return undefined;
}

/** A small copy of a large picture: a board of hundreds would fill the memory with pixels that nobody sees. */
export function smallCopy(url: string, size: Size, edge: number): Promise<string> {
  const key = keyOf(url, edge);
  const known = copies.get(key);
  if (known !== undefined) {
    copies.delete(key);
    copies.set(key, known);
    return known;
  }
  const copy = takeTurn(() => shrink(url, scaledSize(size, edge / Math.max(size.width, size.height))));
  copies.set(key, copy);
  copy.then(
    (small) => copies.get(key) === copy && finished.set(key, small),
    () => copies.delete(key),
  );
  const [oldest] = copies.keys();
  if (copies.size > KEPT && oldest) letGo(oldest);
  return copy;
}

function letGo(key: string): void {
  void copies.get(key)?.then(URL.revokeObjectURL, () => undefined);
  copies.delete(key);
  finished.delete(key);
}

onUrlDropped((url) => {
  for (const key of [...copies.keys()]) if (key.endsWith(` ${url}`)) letGo(key);
});
