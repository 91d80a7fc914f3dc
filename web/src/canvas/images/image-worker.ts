/*
 * Does the pixel work away from the page's thread. Each message brings an id, a source and a task,
 * and the reply carries the same id with either the answer or a mark that it failed. A source
 * given as an address is fetched first; pictures are decoded, measured or drawn onto an offscreen
 * surface and encoded, while masks are made from strokes alone. Nothing queues the messages, so
 * several tasks can be under way at once and replies may come in another order.
 */
import { assertNever } from "../../lib/assert-never.ts";
import type { Rect, Size } from "../../types/canvas.ts";
import type {
  ImageReply,
  ImageRequest,
  ImageSource,
  ImageTask,
  ImageTaskKind,
  ImageTasks,
  MadePicture,
  UpscaleAlgorithm,
} from "./contract.ts";
import { maskPixels } from "./mask-pixels.ts";
import { coverSize, cropBox, gridBoxes, upscaleSteps, upscaleTargetSize } from "./pixels.ts";
import { decodeSmall } from "./small-decode.ts";

/**
 * All four bytes are 255, so this is opaque white in either byte order.
 */
const WHITE = 0xffffffff;
/** Rows of a mask that are drawn at once. */
const STRIP = 128;

type Drawable = ImageBitmap | OffscreenCanvas;

function surfaceOf({ width, height }: Size) {
  const surface = new OffscreenCanvas(width, height);
  const context = surface.getContext("2d");
  if (!context) throw new Error("no surface of that size");
  return { surface, context };
}

async function finish(surface: OffscreenCanvas): Promise<MadePicture> {
  const { width, height } = surface;
  return { blob: await surface.convertToBlob({ type: "image/png" }), width, height };
}

/**
 * The box is in pixels of the picture and is drawn at its own size, so nothing is resampled.
 */
function cut(picture: Drawable, { x, y, width, height }: Rect): Promise<MadePicture> {
  const { surface, context } = surfaceOf({ width, height });
  context.drawImage(picture, x, y, width, height, 0, 0, width, height);
  return finish(surface);
}

/**
 * Gives back the surface, not a file, so that the next step can draw from it. For "nearest"
 * smoothing is off, and the quality set below has no effect.
 */
function enlarge(picture: Drawable, { width, height }: Size, algorithm: UpscaleAlgorithm): OffscreenCanvas {
  const { surface, context } = surfaceOf({ width, height });
  context.imageSmoothingEnabled = algorithm !== "nearest";
  context.imageSmoothingQuality = algorithm === "high" ? "high" : "medium";
  context.drawImage(picture, 0, 0, width, height);
  return surface;
}

async function shrink(source: ImageSource, size: Size): Promise<Blob> {
  if (!source) throw new Error("no picture");
  const picture = (source instanceof Blob && (await decodeSmall(source, size))) || (await createImageBitmap(source));
  try {
    return await smallCopy(picture, size);
  } finally {
    picture.close();
  }
}

function smallCopy(picture: ImageBitmap | VideoFrame, size: Size): Promise<Blob> {
  const { surface, context } = surfaceOf(size);
  context.imageSmoothingQuality = "medium";
  context.drawImage(picture, 0, 0, size.width, size.height);
  return surface.convertToBlob({ type: "image/webp", quality: 0.9 });
}

function upright(picture: ImageBitmap, type: string): Promise<Blob> {
  const { surface, context } = surfaceOf(picture);
  context.drawImage(picture, 0, 0);
  return surface.convertToBlob({ type, quality: 0.95 });
}

/** A copy whose shorter side has that many pixels at most. */
async function cover(source: ImageSource, edge: number): Promise<Blob> {
  if (!source) throw new Error("no picture");
  // Both sides must reach the edge, so that the shorter one does. A photo of 4000 by 3000 with
  // edge 300 may come as 500 by 375 and still ends at 400 by 300.
  const least = { width: edge, height: edge };
  const picture = (source instanceof Blob && (await decodeSmall(source, least))) || (await createImageBitmap(source));
  try {
    const [width, height] =
      picture instanceof ImageBitmap ? [picture.width, picture.height] : [picture.displayWidth, picture.displayHeight];
    return await smallCopy(picture, coverSize({ width, height }, edge));
  } finally {
    picture.close();
  }
}

async function mask(task: ImageTask<"mask">): Promise<Blob | null> {
  const { width, height, strokes } = task;
  const opaque = maskPixels(task, strokes);
  if (!opaque) return null;
  const { surface, context } = surfaceOf(task);
  // Strip by strip: another copy of a photograph's size would take longer than all the rest.
  const strip = new ImageData(width, STRIP);
  const colors = new Uint32Array(strip.data.buffer);
  // The last strip may reach below the picture: with 300 rows it starts at 256 and only 44 count.
  // Past the end of `opaque` the reads give undefined, so 0 is written, and the canvas drops those
  // rows.
  for (let top = 0; top < height; top += STRIP) {
    const start = top * width;
    for (let i = 0; i < colors.length; i += 1) colors[i] = opaque[start + i] ? WHITE : 0;
    context.putImageData(strip, 0, top);
  }
  return (await finish(surface)).blob;
}

async function work(picture: ImageBitmap, task: ImageTask<"measure" | "upright" | "crop" | "split" | "upscale">) {
  const size = { width: picture.width, height: picture.height };
  switch (task.kind) {
    case "measure":
      return size;
    case "upright":
      return upright(picture, task.type);
    case "crop":
      return cut(picture, cropBox(task.rect, size));
    case "split":
      // Promise.all keeps the order of gridBoxes, row by row; one tile that fails makes the whole
      // split fail.
      return Promise.all(gridBoxes(task, size).map(async (tile) => ({ ...tile, ...(await cut(picture, tile.box)) })));
    case "upscale": {
      const steps = upscaleSteps(size, upscaleTargetSize(size, task.targetLongEdge), task.algorithm);
      // upscaleSteps ends with the target even when nothing grows, so at least one step is drawn
      // and the result is a canvas, as the cast below says.
      const drawn = steps.reduce<Drawable>((from, step) => enlarge(from, step, task.algorithm), picture);
      return finish(drawn as OffscreenCanvas);
    }
    default:
      return assertNever(task);
  }
}

async function answer({ source: given, task }: ImageRequest): Promise<ImageTasks[ImageTaskKind]["answer"]> {
  const source = typeof given === "string" ? await (await fetch(given)).blob() : given;
  // This comes before the check for a source, since a mask has none. Shrink and cover leave early
  // too, to try the faster decoding before a full one.
  if (task.kind === "mask") return mask(task);
  if (task.kind === "shrink") return shrink(source, task);
  if (task.kind === "cover") return cover(source, task.edge);
  if (!source) throw new Error("no picture");
  // Upright, as the page shows and measures it.
  const picture = source instanceof Blob ? await createImageBitmap(source) : source;
  try {
    return await work(picture, task);
  } finally {
    picture.close();
  }
}

addEventListener("message", ({ data }: MessageEvent<ImageRequest>) => {
  answer(data)
    .then(
      (made): ImageReply => ({ id: data.id, answer: made }),
      (error): ImageReply => {
        // The page gets only the failed mark, so the cause is logged here.
        console.error(`[images] ${data.task.kind} failed:`, error);
        return { id: data.id, failed: true };
      },
    )
    .then((reply) => postMessage(reply))
    .catch(console.error);
});
