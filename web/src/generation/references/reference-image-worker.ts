import { normalizeReferenceImage } from "./normalize-reference.ts";

export type ReferenceImageReply = { blob: Blob } | { error: "reference_image_encoding_failed" };

addEventListener("message", ({ data }: MessageEvent<Blob>) => {
  normalizeReferenceImage(data)
    .then(
      (blob): ReferenceImageReply => ({ blob }),
      (): ReferenceImageReply => ({ error: "reference_image_encoding_failed" }),
    )
    .then((reply) => postMessage(reply))
    .catch(console.error);
});
