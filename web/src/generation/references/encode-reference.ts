import { normalizeReferenceImage } from "./normalize-reference.ts";
import type { ReferenceImageReply } from "./reference-image-worker.ts";

/** Encodes one picture beside the page's own thread, in a worker that ends with its answer. */
export async function encodeReferenceImage(blob: Blob): Promise<Blob> {
  if (typeof Worker === "undefined" || typeof OffscreenCanvas === "undefined") return normalizeReferenceImage(blob);
  const worker = new Worker(new URL("./reference-image-worker.ts", import.meta.url), { type: "module" });
  try {
    return await new Promise((resolve, reject) => {
      const fail = () => reject(new Error("reference_image_encoding_failed"));
      worker.onerror = fail;
      worker.onmessageerror = fail;
      worker.onmessage = ({ data }: MessageEvent<ReferenceImageReply>) =>
        "blob" in data ? resolve(data.blob) : fail();
      worker.postMessage(blob);
    });
  } finally {
    worker.terminate();
  }
}
