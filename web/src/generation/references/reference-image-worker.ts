/*
 * Takes a picture by message, encodes it for its purpose and posts back the result or a fixed
 * error code.
 */
import { normalizeReferenceImage } from "./normalize-reference.ts";
import { toViewImage, type ViewImage } from "./view-image.ts";

export type ReferenceImageRequest = { blob: Blob; purpose: "reference" | "view" };
export type ReferenceImageReply = { result: Blob | ViewImage } | { error: "reference_image_encoding_failed" };

addEventListener("message", ({ data: { blob, purpose } }: MessageEvent<ReferenceImageRequest>) => {
  const encode: (blob: Blob) => Promise<Blob | ViewImage> = purpose === "view" ? toViewImage : normalizeReferenceImage;
  // A failure becomes a reply too: a rejected promise wouldn't fire the page's onerror, and its
  // wait would never end.
  encode(blob)
    .then(
      (result): ReferenceImageReply => ({ result }),
      (): ReferenceImageReply => ({ error: "reference_image_encoding_failed" }),
    )
    .then((reply) => postMessage(reply))
    .catch(console.error);
});
