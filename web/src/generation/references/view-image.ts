import { drawJpeg } from "./normalize-reference.ts";

const MAX_EDGE = 2048;
const SMALL_EDGE = 1024;
const TARGET_BYTES = 512_000;

/** How files of the formats begin that every model with eyes can read. Gemini refuses a GIF, others one that moves. */
const BEGINNINGS: Record<string, RegExp> = {
  "image/png": /^\x89PNG/,
  "image/jpeg": /^\xff\xd8\xff/,
  "image/webp": /^RIFF.{4}WEBP/s,
};
export const SEEN_BY_MODELS = Object.keys(BEGINNINGS);

/** A type is told by a file's name, and services refuse a picture of which the wrong one is told. */
export async function isSeenByModels(picture: Blob): Promise<boolean> {
  const head = new Uint8Array(await picture.slice(0, 16).arrayBuffer());
  return BEGINNINGS[picture.type]?.test(String.fromCharCode(...head)) ?? false;
}

export interface ViewImage {
  blob: Blob;
  width: number;
  height: number;
}

/** A picture small enough to be looked at by a model; itself when a JPEG of it would not be smaller. */
export async function toViewImage(original: Blob): Promise<ViewImage> {
  const bitmap = await createImageBitmap(original, { imageOrientation: "from-image" });
  const { width, height } = bitmap;
  const edge = Math.max(width, height);
  const draw = async (longest: number, quality: number): Promise<ViewImage> => {
    const scale = Math.min(1, longest / edge);
    const size = { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)) };
    return { ...size, blob: await drawJpeg(bitmap, size.width, size.height, quality) };
  };
  try {
    let view = await draw(MAX_EDGE, 0.8);
    if (view.blob.size > TARGET_BYTES) view = await draw(MAX_EDGE, 0.6);
    if (view.blob.size > TARGET_BYTES) view = await draw(SMALL_EDGE, 0.7);
    const isBetter = view.blob.size < original.size || !(await isSeenByModels(original));
    return isBetter ? view : { blob: original, width, height };
  } finally {
    bitmap.close();
  }
}
