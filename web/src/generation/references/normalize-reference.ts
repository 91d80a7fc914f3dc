const MAX_EDGE = 3072;
const QUALITY = 0.94;

type Surface = OffscreenCanvas | HTMLCanvasElement;

function makeSurface(width: number, height: number): Surface {
  if (typeof OffscreenCanvas !== "undefined") return new OffscreenCanvas(width, height);
  const canvas = document.createElement("canvas");
  return Object.assign(canvas, { width, height });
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

/** Draws a picture in that size, on white. */
export async function drawJpeg(
  bitmap: ImageBitmap,
  width: number,
  height: number,
  quality: number = QUALITY,
): Promise<Blob> {
  const surface = makeSurface(width, height);
  const context = surface.getContext("2d", { colorSpace: "srgb" }) as
    | CanvasRenderingContext2D
    | OffscreenCanvasRenderingContext2D
    | null;
  if (!context) throw new Error("reference_image_canvas_unavailable");
  context.fillStyle = "#ffffff";
  context.fillRect(0, 0, width, height);
  context.imageSmoothingEnabled = true;
  context.imageSmoothingQuality = "high";
  context.drawImage(bitmap, 0, 0, width, height);
  return encode(surface, quality);
}

/** Turns a picture into a JPEG of bounded size on white. A JPEG that is small enough is answered as it is. */
export async function normalizeReferenceImage(blob: Blob): Promise<Blob> {
  const bitmap = await createImageBitmap(blob, { imageOrientation: "from-image" });
  try {
    const edge = Math.max(bitmap.width, bitmap.height);
    if (blob.type === "image/jpeg" && edge <= MAX_EDGE) return blob;
    const scale = Math.min(1, MAX_EDGE / edge);
    const width = Math.max(1, Math.round(bitmap.width * scale));
    const height = Math.max(1, Math.round(bitmap.height * scale));
    return await drawJpeg(bitmap, width, height);
  } finally {
    bitmap.close();
  }
}
