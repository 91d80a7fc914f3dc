import { scaledSize, vanishesOnWhite } from "../../lib/pictures.ts";
import { seenByModels } from "./seen-by-models.ts";

export const MAX_EDGE = 3072;
const QUALITY = 0.94;
const SAMPLE = 64;

type Surface = OffscreenCanvas | HTMLCanvasElement;

function makeSurface(width: number, height: number): Surface {
  if (typeof OffscreenCanvas !== "undefined") return new OffscreenCanvas(width, height);
  const canvas = document.createElement("canvas");
  return Object.assign(canvas, { width, height });
}

function contextOf(surface: Surface): CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D {
  const context = surface.getContext("2d", { colorSpace: "srgb" }) as ReturnType<typeof contextOf> | null;
  if (!context) throw new Error("reference_image_canvas_unavailable");
  return context;
}

async function encode(surface: Surface, quality: number): Promise<Blob> {
  const options = { type: "image/jpeg", quality };
  const blob =
    "convertToBlob" in surface
      ? await surface.convertToBlob(options)
      : await new Promise<Blob | null>((resolve) => surface.toBlob(resolve, options.type, options.quality));
  if (blob?.type !== "image/jpeg" || blob.size === 0) throw new Error("reference_image_encoding_failed");
  return blob;
}

/** What behind a picture shows it. A small copy tells, in which thin lines count too. */
function groundOf(picture: Surface): string {
  const context = contextOf(makeSurface(SAMPLE, SAMPLE));
  context.imageSmoothingQuality = "medium";
  context.drawImage(picture, 0, 0, SAMPLE, SAMPLE);
  return vanishesOnWhite(context.getImageData(0, 0, SAMPLE, SAMPLE).data) ? "#000000" : "#ffffff";
}

/** Draws a picture in that size, on white where that shows it. */
export async function drawJpeg(
  bitmap: ImageBitmap,
  width: number,
  height: number,
  quality: number = QUALITY,
): Promise<Blob> {
  const surface = makeSurface(width, height);
  const context = contextOf(surface);
  context.imageSmoothingEnabled = true;
  context.imageSmoothingQuality = "high";
  context.drawImage(bitmap, 0, 0, width, height);
  context.globalCompositeOperation = "destination-over";
  context.fillStyle = groundOf(surface);
  context.fillRect(0, 0, width, height);
  return encode(surface, quality);
}

/** Turns a picture into a JPEG of bounded size on white. A small JPEG that models see as the user does is answered as it is. */
export async function normalizeReferenceImage(blob: Blob): Promise<Blob> {
  const bitmap = await createImageBitmap(blob, { imageOrientation: "from-image" });
  try {
    const edge = Math.max(bitmap.width, bitmap.height);
    if (blob.type === "image/jpeg" && edge <= MAX_EDGE && (await seenByModels(blob)) === blob) return blob;
    const { width, height } = scaledSize(bitmap, Math.min(1, MAX_EDGE / edge));
    return await drawJpeg(bitmap, width, height);
  } finally {
    bitmap.close();
  }
}
