/*
 * Holds the en-US messages for failed generations through fal, from transport and queue errors to
 * reference images that a model won't take. The keys follow the zh-CN table through its type.
 */
import type { Texts } from "../texts.ts";
import type { falGenerationErrors as zh } from "../zh-CN/fal-generation-errors.ts";

/**
 * The {{status}} in http is a placeholder for the HTTP status and must stay as spelled. The media
 * messages each name a separate limit: reading, file size, format, dimensions and ratio.
 */
export const falGenerationErrors: Texts<typeof zh> = {
  mask: "Mask",
  target: "Target",
  http: "fal returned HTTP {{status}}. Check the channel and model parameters.",
  transport: "Transport",
  model: "Model",
  options: "Options",
  network: "Network",
  channel: "Channel",
  output: "Output",
  queue: "Queue",
  request: "Request",
  mediaRead:
    "Unable to read the exact reference image. Restore the local asset or use a public image URL that permits cross-origin reads.",
  mediaBytes: "A reference image exceeds this model’s file-size limit.",
  mediaType: "A reference image has a format this model does not support.",
  mediaDimensions: "A reference image is outside this model’s allowed dimensions.",
  mediaRatio: "A reference image is outside this model’s allowed aspect ratio.",
  references: "The reference images do not match this model’s required slots. Check their type, count, and order.",
  input: "Input",
};
