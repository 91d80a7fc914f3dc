import { normalizeReferenceImage } from "./normalize-reference.ts";
import type { ReferenceImageReply, ReferenceImageRequest } from "./reference-image-worker.ts";
import { toViewImage, type ViewImage } from "./view-image.ts";

const hasWorkers = () => typeof Worker !== "undefined" && typeof OffscreenCanvas !== "undefined";

/** Beside the page's own thread, in a worker that ends with its answer. */
async function inWorker(request: ReferenceImageRequest): Promise<Blob | ViewImage> {
  const worker = new Worker(new URL("./reference-image-worker.ts", import.meta.url), { type: "module" });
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

/** One picture as services take it for a reference. */
export const encodeReferenceImage = async (blob: Blob): Promise<Blob> =>
  hasWorkers() ? ((await inWorker({ blob, purpose: "reference" })) as Blob) : normalizeReferenceImage(blob);

/** One picture as a model looks at it. */
export const encodeViewImage = async (blob: Blob): Promise<ViewImage> =>
  hasWorkers() ? ((await inWorker({ blob, purpose: "view" })) as ViewImage) : toViewImage(blob);
