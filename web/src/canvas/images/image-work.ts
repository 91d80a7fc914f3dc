import { drawLines, isMadeOfLines } from "../../generation/references/draw-lines.ts";
import { seenByModels } from "../../generation/references/seen-by-models.ts";
import { measurePicture } from "../../project/media/media-meta.ts";
import type { Size } from "../../types/canvas.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import type {
  CropRect,
  GridSplitSpec,
  GridTile,
  ImageReply,
  ImageRequest,
  ImageSource,
  ImageTask,
  ImageTasks,
  MadePicture,
  MaskStroke,
  UpscaleSpec,
} from "./contract.ts";
// Its code comes with the page's own: on a web site that was updated since, no older file is left.
import PixelWorker from "./image-worker.ts?worker&inline";
import { coverSize, upscaleTargetSize } from "./pixels.ts";

// All work on pixels is done in workers: a photograph would hold the page for seconds. Whatever goes wrong there ends
// as the one error that a user can read.

/** The browser keeps every file that a worker was given, until that collects its memory: it hardly ever does. */
const MOST_FILES = 20;
const REST_MS = 2_000;

interface ImageWorker {
  ask(source: ImageRequest["source"], task: ImageTask): Promise<unknown>;
  end(): void;
}

function startWorker(): ImageWorker {
  const worker = new PixelWorker({ name: "images" });
  const waiting = new Map<number, (reply: ImageReply) => void>();
  let last = 0;
  let given = 0;
  let rest: ReturnType<typeof setTimeout> | undefined;
  const failAll = () => {
    for (const [id, take] of waiting) take({ id, failed: true });
    end();
  };
  const end = () => {
    clearTimeout(rest);
    worker.terminate();
    if (shared === it) shared = undefined;
  };
  worker.onerror = failAll;
  worker.onmessageerror = failAll;
  worker.onmessage = ({ data }: MessageEvent<ImageReply>) => waiting.get(data.id)?.(data);
  const it: ImageWorker = {
    end,
    ask(source, task) {
      clearTimeout(rest);
      last += 1;
      given += 1;
      if (given >= MOST_FILES && shared === it) shared = undefined;
      const request: ImageRequest = { id: last, source, task };
      return new Promise((resolve, reject) => {
        waiting.set(request.id, (reply) => {
          waiting.delete(request.id);
          if (waiting.size === 0) rest = setTimeout(end, REST_MS);
          if ("answer" in reply) resolve(reply.answer);
          else reject(new Error(translate("common.imageReadFailed")));
        });
        worker.postMessage(request, source instanceof ImageBitmap ? [source] : []);
      });
    },
  };
  return it;
}

let shared: ImageWorker | undefined;
type Answer<T extends ImageTask> = ImageTasks[T["kind"]]["answer"];

/** Small tasks come by the hundred and share a worker; what fills the memory gets one of its own, and gives it back. */
async function inWorker<T extends ImageTask>(source: ImageRequest["source"], task: T): Promise<Answer<T>> {
  if (task.kind === "measure" || task.kind === "shrink" || task.kind === "cover") {
    shared ??= startWorker();
    return (await shared.ask(source, task)) as Answer<T>;
  }
  const own = startWorker();
  try {
    return (await own.ask(source, task)) as Answer<T>;
  } finally {
    own.end();
  }
}

async function sourceOf(file: Blob, sizeFor?: (size: Size) => Size): Promise<ImageSource> {
  if (!isMadeOfLines(file)) return file;
  try {
    return (await drawLines(file, sizeFor)).transferToImageBitmap();
  } catch (error) {
    console.error("[images] a drawing can't be read:", error);
    throw new Error(translate("common.imageReadFailed"));
  }
}

/** The size of a picture, upright. Fails when it isn't whole: the page may show a part, and no service would take it. */
export async function measureImage(file: Blob): Promise<Size> {
  if (!isMadeOfLines(file)) return inWorker(file, { kind: "measure" });
  const size = await measurePicture(file);
  if (!size) throw new Error(translate("common.imageReadFailed"));
  return size;
}

/** The file itself, when every service sees in it what the page shows; otherwise a copy of the same size. */
export async function uprightImage(file: Blob): Promise<Blob> {
  // As a PNG, a photo would have ten times its size.
  const type = file.type === "image/jpeg" ? file.type : "image/png";
  return (await seenByModels(file)) ?? inWorker(await sourceOf(file), { kind: "upright", type });
}

/** A small WebP copy of exactly that size. At an address, which no drawing may have, the file is read in the worker. */
export const shrinkImage = async (file: Blob | string, size: Size): Promise<Blob> =>
  inWorker(typeof file === "string" ? file : await sourceOf(file, () => size), { kind: "shrink", ...size });

/** A WebP copy whose shorter side has that many pixels at most: enough to fill a tile of that size. */
export const coverImage = async (file: Blob, edge: number): Promise<Blob> =>
  inWorker(await sourceOf(file, (size) => coverSize(size, edge)), { kind: "cover", edge });

export const cropImage = async (file: Blob, rect: CropRect): Promise<MadePicture> =>
  inWorker(await sourceOf(file), { kind: "crop", rect });

export const splitImage = async (file: Blob, spec: GridSplitSpec): Promise<GridTile[]> =>
  inWorker(await sourceOf(file), { ...spec, kind: "split" });

export const upscaleImage = async (file: Blob, spec: UpscaleSpec): Promise<MadePicture> =>
  inWorker(await sourceOf(file, (size) => upscaleTargetSize(size, spec.targetLongEdge)), { ...spec, kind: "upscale" });

/**
 * The mask for a picture of that size, a PNG that is transparent where it was painted and white elsewhere; null when
 * nothing is painted.
 */
export const drawMask = ({ width, height }: Size, strokes: readonly MaskStroke[]): Promise<Blob | null> =>
  inWorker(null, { kind: "mask", width, height, strokes });
