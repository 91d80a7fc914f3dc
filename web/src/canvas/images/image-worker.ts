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
import { cropBox, gridBoxes, upscaleSteps, upscaleTargetSize } from "./pixels.ts";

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

function cut(picture: Drawable, { x, y, width, height }: Rect): Promise<MadePicture> {
  const { surface, context } = surfaceOf({ width, height });
  context.drawImage(picture, x, y, width, height, 0, 0, width, height);
  return finish(surface);
}

function enlarge(picture: Drawable, { width, height }: Size, algorithm: UpscaleAlgorithm): OffscreenCanvas {
  const { surface, context } = surfaceOf({ width, height });
  context.imageSmoothingEnabled = algorithm !== "nearest";
  context.imageSmoothingQuality = algorithm === "high" ? "high" : "medium";
  context.drawImage(picture, 0, 0, width, height);
  return surface;
}

async function shrink(source: ImageSource, { width, height }: Size): Promise<Blob> {
  if (!source) throw new Error("no picture");
  const small = await createImageBitmap(source, {
    resizeWidth: width,
    resizeHeight: height,
    resizeQuality: "medium",
  });
  const surface = new OffscreenCanvas(width, height);
  surface.getContext("bitmaprenderer")?.transferFromImageBitmap(small);
  return surface.convertToBlob({ type: "image/webp", quality: 0.9 });
}

function upright(picture: ImageBitmap): Promise<Blob> {
  const { surface, context } = surfaceOf(picture);
  context.drawImage(picture, 0, 0);
  return surface.convertToBlob({ type: "image/jpeg", quality: 0.95 });
}

/** A copy whose shorter side has that many pixels at most. */
async function cover(picture: ImageBitmap, edge: number): Promise<Blob> {
  const scale = Math.min(1, edge / Math.min(picture.width, picture.height));
  const [width = 1, height = 1] = [picture.width, picture.height].map((side) => Math.max(1, Math.round(side * scale)));
  const { surface, context } = surfaceOf({ width, height });
  context.imageSmoothingQuality = "medium";
  context.drawImage(picture, 0, 0, width, height);
  return surface.convertToBlob({ type: "image/webp", quality: 0.85 });
}

async function mask(task: ImageTask<"mask">): Promise<Blob | null> {
  const pixels = maskPixels(task, task.strokes);
  if (!pixels) return null;
  const { surface, context } = surfaceOf(task);
  context.putImageData(new ImageData(new Uint8ClampedArray(pixels.buffer), task.width, task.height), 0, 0);
  return (await finish(surface)).blob;
}

async function work(
  picture: ImageBitmap,
  task: ImageTask<"measure" | "upright" | "cover" | "crop" | "split" | "upscale">,
) {
  const size = { width: picture.width, height: picture.height };
  switch (task.kind) {
    case "measure":
      return size;
    case "upright":
      return upright(picture);
    case "cover":
      return cover(picture, task.edge);
    case "crop":
      return cut(picture, cropBox(task.rect, size));
    case "split":
      return Promise.all(gridBoxes(task, size).map(async (tile) => ({ ...tile, ...(await cut(picture, tile.box)) })));
    case "upscale": {
      const steps = upscaleSteps(size, upscaleTargetSize(size, task.targetLongEdge), task.algorithm);
      const drawn = steps.reduce<Drawable>((from, step) => enlarge(from, step, task.algorithm), picture);
      return finish(drawn as OffscreenCanvas);
    }
    default:
      return assertNever(task);
  }
}

async function answer({ source, task }: ImageRequest): Promise<ImageTasks[ImageTaskKind]["answer"]> {
  if (task.kind === "mask") return mask(task);
  if (task.kind === "shrink") return shrink(source, task);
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
        console.error(`[images] ${data.task.kind} failed:`, error);
        return { id: data.id, failed: true };
      },
    )
    .then((reply) => postMessage(reply))
    .catch(console.error);
});
