import type { AiConfig } from "../../types/ai-config.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { buildV1Url } from "../config/model-config.ts";
import { RequestError, toRequestError } from "../shared/errors.ts";
import { bearer, JSON_TYPE, sendRequest } from "../shared/http.ts";
import { readAudioAnswer } from "../shared/media-answer.ts";
import { assertOwnKey } from "../shared/own-key.ts";
import { assertAiSourceAvailable } from "../sources/ai-source-store.ts";

export interface SpeechRequest {
  input: string;
  voice: string;
  format: string;
  speed: number;
  instructions: string;
  signal?: AbortSignal;
}

export function assertAudioConfig({ model, baseUrl, apiKey, apiFormat }: AiConfig): void {
  if (!model.trim()) throw new RequestError(translate("apiErrors.audioModelRequired"));
  if (!baseUrl.trim()) throw new RequestError(translate("apiErrors.baseUrlRequired"));
  if (!apiKey.trim()) throw new RequestError(translate("apiErrors.apiKeyRequired"));
  if (apiFormat === "gemini") throw new RequestError(translate("apiErrors.geminiAudioUnsupported"));
}

/** Speech through the audio interface of the common format. */
export async function requestOpenAISpeech(config: AiConfig, request: SpeechRequest): Promise<Blob> {
  const { input, voice, format, speed, instructions, signal } = request;
  try {
    assertOwnKey(config, "audio");
    await assertAiSourceAvailable("audio");
    assertAudioConfig(config);
    const blob = await sendRequest<Blob>({
      method: "post",
      url: buildV1Url(config.baseUrl, "/audio/speech"),
      headers: { ...bearer(config.apiKey), ...JSON_TYPE },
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
    return await readAudioAnswer(blob, format);
  } catch (error) {
    throw toRequestError(error, translate("apiErrors.audioGenerationFailed"), signal);
  }
}
