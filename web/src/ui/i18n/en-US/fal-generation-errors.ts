/*
 * Holds the English messages for failures of fal generations, from an invalid configuration or
 * unusable reference images to an unreachable service and a bad result.
 */
import type { Texts } from "../texts.ts";
import type { falGenerationErrors as zh } from "../zh-CN/fal-generation-errors.ts";

/**
 * Reference images have a text for each cause, so that the user learns whether reading, file size,
 * format, dimensions, aspect ratio or the slots are at fault. `mediaRead` mentions cross-origin
 * reads because a browser gives a page the bytes of another site's image only if that site permits
 * it. `http` is the one text with a placeholder: `status` 422 gives "fal returned HTTP 422."
 */
export const falGenerationErrors: Texts<typeof zh> = {
  mask: "This fal model does not support mask editing. Select one that does.",
  target: "fal queue generation cannot write back into a plugin node.",
  http: "fal returned HTTP {{status}}. Check the channel and model parameters.",
  transport: "The fal queue request configuration is invalid. Check the API endpoint.",
  model: "This fal model is unavailable for new generations. Refresh the model catalog.",
  options:
    "The saved fal parameters use an unsupported version or profile. Keep the node and check its model settings.",
  network: "fal cannot be reached. Check your connection and try again.",
  channel: "The fal provider is unavailable. Check it in Settings.",
  output: "fal returned an invalid or empty media result.",
  queue: "fal returned an invalid queue response.",
  request: "The fal request failed.",
  mediaRead:
    "Unable to read the exact reference image. Restore the local asset or use a public image URL that permits cross-origin reads.",
  mediaBytes: "A reference image exceeds this model’s file-size limit.",
  mediaType: "A reference image has a format this model does not support.",
  mediaDimensions: "A reference image is outside this model’s allowed dimensions.",
  mediaRatio: "A reference image is outside this model’s allowed aspect ratio.",
  unsupportedMedia: "This fal model takes no audio or video. Remove them, or choose another model.",
  references: "The reference images do not match this model’s required slots. Check their type, count, and order.",
  input: "The fal generation parameters are invalid. Check the model settings.",
};
