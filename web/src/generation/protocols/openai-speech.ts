/*
 * Turns text into speech through the OpenAI audio interface. requestOpenAISpeech checks the source
 * and the settings, posts the text, reads the answer as sound and passes its bytes through
 * playableSound. The checks lie in the same try as the sending, so a missing key leaves through
 * toRequestError just as a failed request does.
 */
import type { AiConfig } from "../../types/ai-config.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { usesPlan } from "../config/model-config.ts";
import { RequestError, toRequestError } from "../shared/errors.ts";
import { readAudioAnswer } from "../shared/media-answer.ts";
import { sendCommon } from "../shared/send-common.ts";
import { assertAiSourceAvailable } from "../sources/ai-source-store.ts";
import { playableSound } from "./gemini-speech.ts";

export interface SpeechRequest {
  input: string;
  voice: string;
  format: string;
  speed: number;
  instructions: string;
  signal?: AbortSignal;
}

export function assertAudioConfig(config: AiConfig): void {
  const { model, baseUrl, apiKey, apiFormat } = config;
  if (!model.trim()) throw new RequestError(translate("apiErrors.audioModelRequired"));
  // A plan needs a model but no address or key from the settings, so the remaining checks are
  // skipped.
  if (usesPlan(config, "audio")) return;
  if (!baseUrl.trim()) throw new RequestError(translate("apiErrors.baseUrlRequired"));
  if (!apiKey.trim()) throw new RequestError(translate("apiErrors.apiKeyRequired"));
  if (apiFormat === "gemini") throw new RequestError(translate("apiErrors.geminiAudioUnsupported"));
}

/** Speech through the audio interface of the common format. */
export async function requestOpenAISpeech(config: AiConfig, request: SpeechRequest): Promise<Blob> {
  const { input, voice, format, speed, instructions, signal } = request;
  try {
    if (!usesPlan(config, "audio")) await assertAiSourceAvailable("audio");
    assertAudioConfig(config);
    // Empty instructions are left out of the body altogether.
    const blob = await sendCommon(config, "audio", {
      path: "/audio/speech",
      data: {
        model: config.model,
        input,
        voice,
        response_format: format,
        speed,
        ...(instructions && { instructions }),
      },
      responseType: "blob",
      signal,
    });
    const sound = await readAudioAnswer(blob as Blob, format);
    // The type goes along separately because the bare bytes no longer carry it.
    return playableSound(new Uint8Array(await sound.arrayBuffer()), sound.type);
  } catch (error) {
    throw toRequestError(error, translate("apiErrors.audioGenerationFailed"), signal);
  }
}
