/*
 * Has a film made in a single call and returns it as a `Blob` or an address. The model and its
 * settings are checked first, then all reference images are read, and only after that does
 * `generateMedia` run, so a missing model or an unreadable image ends the call before generation
 * starts.
 */
import { FILM_SETTINGS, settingsInRequest } from "../../lib/generation-settings.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import type { ReferenceImage } from "../../types/media.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { parseBooleanText, resolveModelConfig } from "../config/model-config.ts";
import {
  assertVideoConfig,
  clampVideoSeconds,
  videoResolutionName,
  videoSizeFromRatio,
} from "../protocols/video-settings.ts";
import { readReferenceImage } from "../references/reference-files.ts";
import type { VideoResult } from "../scripts/script-answers.ts";
import { RequestError } from "../shared/errors.ts";
import { generateMedia } from "./generate-media.ts";

/** A film made at once, which only a model's own script does; all services make theirs as long tasks. */
export async function requestVideoGeneration(
  config: AiConfig,
  prompt: string,
  references: readonly ReferenceImage[] = [],
  { signal }: { signal?: AbortSignal } = {},
): Promise<VideoResult> {
  const model = (config.model || config.videoModel).trim();
  if (!model) throw new RequestError(translate("apiErrors.videoModelRequired"));
  assertVideoConfig(resolveModelConfig(config, model));
  // The images keep the order of the references, and one failed read rejects them all.
  const images = await Promise.all(references.map((reference) => readReferenceImage(reference, signal)));
  // The trimmed model replaces `config.model`, so a choice taken from `videoModel` holds further
  // down too. The parameters named one by one override equal keys from `settingsInRequest`.
  const result = await generateMedia({
    config: { ...config, model },
    modality: "video",
    prompt,
    images,
    params: {
      ...settingsInRequest(config, FILM_SETTINGS),
      seconds: clampVideoSeconds(config.videoSeconds),
      size: videoSizeFromRatio(config.size),
      resolution: videoResolutionName(config.vquality),
      generateAudio: parseBooleanText(config.videoGenerateAudio, true),
      watermark: parseBooleanText(config.videoWatermark, false),
    },
    signal,
  });
  if (result.kind !== "video") throw new RequestError(translate("apiErrors.noPlayableVideo"));
  const { source, mimeType } = result;
  // Only an address gets a default type.
  return source instanceof Blob ? { blob: source, mimeType } : { url: source, mimeType: mimeType || "video/mp4" };
}
