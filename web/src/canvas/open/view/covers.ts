import { loadImageMeta } from "../../../project/media/media-meta.ts";
import { getCanvasAssetBlob } from "../../../project/media/project-assets.ts";
import { downloadRemoteMedia } from "../../../project/media/remote-download.ts";
import { assetRefKey } from "../../../project/media/use-asset-url.ts";
import type { AssetRef } from "../../../types/media.ts";
import { coverImage } from "../../images/image-work.ts";
import { captureVideoFrame } from "../actions/video-frame.ts";

/** Enough for the tiles of a list on a fine screen. */
const EDGE = 320;
const AT_ONCE = 4;
const KEPT = 1000;
/** The first frame of many films is black. */
const FILM_TIME = 0.1;

/** A picture or film of which a small picture is wanted. */
export interface Coverable {
  kind: "image" | "video";
  assetRef?: AssetRef;
  /** Where the medium lies when it has no reference. */
  url?: string;
}

export const coverKey = ({ assetRef, url = "" }: Coverable): string => (assetRef ? assetRefKey(assetRef) : url);

const covers = new Map<string, Promise<string>>();
/** Who waits for a cover whose turn hasn't come: each tells whether it is still looked at there. */
const lookers = new Map<string, (() => boolean)[]>();
/** Those that are done: a row that comes back into view shows at once. */
const finished = new Map<string, string>();
/** A list asks for all that it shows within this time. */
const TOGETHER = 200;
const waiting: { asked: number; go: () => void }[] = [];
let running = 0;

/** What the user looks at now comes first, from the top down; what he has scrolled past comes later. */
function nextTurn(): void {
  const newest = waiting.at(-1)?.asked ?? 0;
  const [next] = waiting.splice(
    waiting.findIndex(({ asked }) => newest - asked < TOGETHER),
    1,
  );
  next?.go();
}

async function inTurn<T>(work: () => Promise<T>): Promise<T> {
  if (running >= AT_ONCE) await new Promise<void>((go) => waiting.push({ asked: performance.now(), go }));
  running += 1;
  try {
    return await work();
  } finally {
    running -= 1;
    nextTurn();
  }
}

async function filmFrame(film: Blob): Promise<Blob> {
  const url = URL.createObjectURL(film);
  try {
    return await captureVideoFrame(url, "current", FILM_TIME);
  } finally {
    URL.revokeObjectURL(url);
  }
}

async function makeCover({ kind, assetRef, url = "" }: Coverable): Promise<string> {
  const download = () => url && downloadRemoteMedia(url).catch(() => null);
  const file = await (assetRef ? getCanvasAssetBlob(assetRef) : download());
  // On the web site some pictures may be shown, but not read.
  if (!file) return kind === "image" && !assetRef && url && (await loadImageMeta(url)) ? url : "";
  const picture = kind === "video" ? await filmFrame(file) : file;
  return URL.createObjectURL(await coverImage(picture, EDGE));
}

export const finishedCover = (key: string): string | undefined => finished.get(key);

export function forgetCover(key: string): void {
  const cover = covers.get(key);
  covers.delete(key);
  finished.delete(key);
  // Those who still show it keep what they have drawn.
  void cover?.then(URL.revokeObjectURL);
}

/**
 * The address of a small picture of a medium, or an empty text when there is nothing to show. The medium itself is
 * read for it and let go again: a library of hundreds would fill the memory. Where nobody looks any more when its turn
 * comes, it isn't read.
 */
export function coverOf(medium: Coverable, isLookedAt = () => true): Promise<string> {
  const key = coverKey(medium);
  const known = covers.get(key);
  if (known !== undefined) {
    lookers.get(key)?.push(isLookedAt);
    return known;
  }
  const asking = [isLookedAt];
  lookers.set(key, asking);
  const cover = inTurn(async () => {
    if (lookers.get(key) === asking) lookers.delete(key);
    return asking.some((isStill) => isStill()) ? makeCover(medium) : "";
  }).catch(() => "");
  covers.set(key, cover);
  void cover.then((url) => {
    if (covers.get(key) !== cover) return;
    // What can't be shown now may be there the next time.
    if (url) finished.set(key, url);
    else covers.delete(key);
  });
  const [oldest] = covers.keys();
  if (covers.size > KEPT && oldest !== undefined) forgetCover(oldest);
  return cover;
}
