/*
 * Both adapters finish within generate: they turn the context into one call's arguments, wait for
 * the answer and return the finished media, with no task to query afterwards. Pictures go through
 * a shared protocol helper, while speech builds its own request here and hands the raw answer to a
 * reader. The abort signal is passed on in both, and errors from the helpers reach the caller
 * unchanged.
 */
import { translate } from "../../ui/i18n/runtime.ts";
import { requestGeminiImages } from "../protocols/gemini-images.ts";
import { normalizeGeminiVoice, readGeminiAudio } from "../protocols/gemini-speech.ts";
import { geminiHeaders, geminiModelUrl } from "../protocols/service-urls.ts";
import { adapterReference } from "../references/reference-files.ts";
import { RequestError } from "../shared/errors.ts";
import { sendRequest } from "../shared/http.ts";
import { clampImageCount } from "./context.ts";
import type { DirectMediaAdapter } from "./contract.ts";

export const geminiImage: DirectMediaAdapter = {
  id: "gemini.image",
  version: 1,
  modality: "image",
  execution: "direct",
  async generate(context) {
    const { config, prompt, images, params, signal } = context;
    // Checked before the request, so a mask is refused instead of being silently ignored.
    if (params.mask) throw new RequestError(translate("apiErrors.geminiMaskUnsupported"));
    const references = images.map(adapterReference);
    const made = await requestGeminiImages(config, { prompt, references, count: clampImageCount(context), signal });
    return { kind: "image", sources: made.map(({ dataUrl }) => dataUrl) };
  },
};

export const geminiSpeech: DirectMediaAdapter = {
  id: "gemini.speech",
  version: 1,
  modality: "speech",
  execution: "direct",
  async generate({ config, prompt, params, signal }) {
    // An empty voice in the parameters also falls back to the configured one, because of || rather
    // than ??.
    const voiceName = normalizeGeminiVoice(params.voice || config.audioVoice);
    const answer = await sendRequest({
      method: "post",
      url: geminiModelUrl(config.baseUrl, config.model, "generateContent"),
      headers: geminiHeaders(config.apiKey),
      data: {
        contents: [{ role: "user", parts: [{ text: prompt }] }],
        generationConfig: {
          responseModalities: ["AUDIO"],
          speechConfig: { voiceConfig: { prebuiltVoiceConfig: { voiceName } } },
        },
      },
      signal,
    });
    const source = readGeminiAudio(answer);
    // The type is read from the audio itself, so the two can't disagree.
    return { kind: "audio", source, mimeType: source.type };
  },
};
