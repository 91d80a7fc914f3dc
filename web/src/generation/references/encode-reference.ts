import { scaledSize } from "../../lib/pictures.ts";
import type { Size } from "../../types/canvas.ts";
import { drawLines, isMadeOfLines } from "./draw-lines.ts";
import { MAX_EDGE, normalizeReferenceImage } from "./normalize-reference.ts";
import type { ReferenceImageReply, ReferenceImageRequest } from "./reference-image-worker.ts";
// Its code comes with the page's own: on a web site that was updated since, no older file is left.
import ReferenceImageWorker from "./reference-image-worker.ts?worker&inline";
import { toViewImage, type ViewImage } from "./view-image.ts";

const hasWorkers = () => typeof Worker !== "undefined" && typeof OffscreenCanvas !== "undefined";

/** Beside the page's own thread, in a worker that ends with its answer. */
async function inWorker(request: ReferenceImageRequest): Promise<Blob | ViewImage> {
  const worker = new ReferenceImageWorker();
  try {
    return await new Promise((resolve, reject) => {
      const fail = () => reject(new Error("reference_image_encoding_failed"));
      worker.onerror = fail;
      worker.onmessageerror = fail;
      worker.onmessage = ({ data }: MessageEvent<ReferenceImageReply>) =>
        "result" in data ? resolve(data.result) : fail();
      worker.postMessage(request);
    });
  } finally {
    worker.terminate();
  }
}

/** A drawing may say any size: a logo would come blurred, a poster needn't be larger than what is sent. */
function sharpSize(size: Size): Size {
  const edge = Math.max(size.width, size.height);
  return scaledSize(size, Math.min(Math.max(edge, 1024), MAX_EDGE) / edge);
}
const pixelsOf = async (file: Blob): Promise<Blob> =>
  isMadeOfLines(file) ? (await drawLines(file, sharpSize)).convertToBlob() : file;

/** One picture as services take it for a reference. */
export async function encodeReferenceImage(file: Blob): Promise<Blob> {
  const blob = await pixelsOf(file);
  return hasWorkers() ? ((await inWorker({ blob, purpose: "reference" })) as Blob) : normalizeReferenceImage(blob);
}

/** One picture as a model looks at it. */
export async function encodeViewImage(file: Blob): Promise<ViewImage> {
  const blob = await pixelsOf(file);
  return hasWorkers() ? ((await inWorker({ blob, purpose: "view" })) as ViewImage) : toViewImage(blob);
}
