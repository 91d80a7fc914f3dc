/*
 * Makes speech or music from a prompt and returns it as a Blob. `generateAudio` settles the model,
 * checks what a script needs, normalizes the settings and calls `generateMedia`.
 * `requestAudioGeneration` wraps it, so that failures leave as request errors with a text for
 * audio.
 */
import { SPEECH_SETTINGS, settingsInRequest } from "../../lib/generation-settings.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { normalizeAudioFormat, normalizeAudioSpeed, normalizeAudioVoice } from "../config/audio-options.ts";
import { getModelScript, resolveModelConfig, usesPlan } from "../config/model-config.ts";
import { RequestError, toRequestError } from "../shared/errors.ts";
import { resolveAudioBlob } from "../shared/media-answer.ts";
import { generateMedia, routeOfModel } from "./generate-media.ts";

async function generateAudio(config: AiConfig, prompt: string, signal: AbortSignal | undefined): Promise<Blob> {
  const ref = (config.model || config.audioModel).trim();
  const { model, baseUrl, apiKey } = resolveModelConfig(config, ref);
  if (!ref || !model.trim()) throw new RequestError(translate("apiErrors.audioModelRequired"));
  const isPlanned = usesPlan(config, "audio");
  // Follows the order of `generateMedia`, where the plan goes before a script. If the two
  // differed, an adapter would be handed values meant for a script.
  const scripted = !isPlanned && Boolean(getModelScript(config, ref));
  if (scripted && !baseUrl.trim()) throw new RequestError(translate("apiErrors.baseUrlRequired"));
  if (scripted && !apiKey.trim()) throw new RequestError(translate("apiErrors.apiKeyRequired"));

  const format = normalizeAudioFormat(config.audioFormat);
  // The trimmed ref becomes `config.model`, so `generateMedia` resolves the very model checked
  // above. On a plan no route is looked up and the request is for speech. In `params` the
  // normalized values stand after the spread settings and replace them.
  const result = await generateMedia({
    config: { ...config, model: ref },
    modality: !isPlanned && routeOfModel(config, ref).modality === "music" ? "music" : "speech",
    prompt,
    params: {
      ...settingsInRequest(config, SPEECH_SETTINGS),
      // An adapter knows the voices of its own service, a script is given one of the common list.
      ...(scripted && { voice: normalizeAudioVoice(config.audioVoice) }),
      format,
      speed: normalizeAudioSpeed(config.audioSpeed),
      instructions: config.audioInstructions.trim(),
    },
    signal,
  });
  if (result.kind !== "audio") throw new RequestError(translate("apiErrors.scriptNoAudio"));
  // A source that isn't a Blob yet is fetched or decoded with the same format that was asked for.
  return result.source instanceof Blob ? result.source : resolveAudioBlob(result.source, format, signal);
}

/** Speech or music, by what the chosen model makes. */
export async function requestAudioGeneration(
  config: AiConfig,
  prompt: string,
  { signal }: { signal?: AbortSignal } = {},
): Promise<Blob> {
  try {
    return await generateAudio(config, prompt, signal);
  } catch (error) {
    throw toRequestError(error, translate("apiErrors.audioGenerationFailed"), signal);
  }
}
