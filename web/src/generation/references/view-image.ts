/*
 * Makes a JPEG for a model to look at: the picture is decoded once, drawn up to three times with
 * less quality or size, then weighed against the original file.
 */
import { scaledSize } from "../../lib/pictures.ts";
import { drawJpeg } from "./normalize-reference.ts";
import { seenByModels } from "./seen-by-models.ts";

const MAX_EDGE = 2048;
const SMALL_EDGE = 1024;
const TARGET_BYTES = 512_000;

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
    // The factor stops at 1, so small pictures aren't enlarged: an edge of 4096 is halved for
    // 2048, one of 800 stays.
    const size = scaledSize(bitmap, Math.min(1, longest / edge));
    return { ...size, blob: await drawJpeg(bitmap, size.width, size.height, quality) };
  };
  try {
    let view = await draw(MAX_EDGE, 0.8);
    if (view.blob.size > TARGET_BYTES) view = await draw(MAX_EDGE, 0.6);
    if (view.blob.size > TARGET_BYTES) view = await draw(SMALL_EDGE, 0.7);
    // A 300 KB original whose JPEG takes 350 KB comes back itself, with its full width and height
    // even beyond 2048.
    const seen = view.blob.size < original.size ? undefined : await seenByModels(original);
    return seen ? { blob: seen, width, height } : view;
  } finally {
    bitmap.close();
  }
}
