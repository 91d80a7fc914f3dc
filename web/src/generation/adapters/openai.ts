/*
 * Makes pictures and speech through the OpenAI format, with one awaited call each. Parameters of
 * the order take precedence over the configuration and are brought into the service's terms before
 * they are sent. Pictures come back as data URLs, speech as a single sound with its type.
 */
import {
  audioMimeType,
  normalizeAudioFormat,
  normalizeAudioSpeed,
  normalizeAudioVoice,
} from "../config/audio-options.ts";
import { requestOpenAIImages } from "../protocols/openai-images.ts";
import { requestOpenAISpeech } from "../protocols/openai-speech.ts";
import { adapterReference } from "../references/reference-files.ts";
import { clampImageCount, textParam, withSystemPrompt } from "./context.ts";
import type { DirectMediaAdapter } from "./contract.ts";

export const openaiImage: DirectMediaAdapter = {
  id: "openai.image",
  version: 1,
  modality: "image",
  execution: "direct",
  async generate(context) {
    const { config, prompt, images, imageNames = [], signal } = context;
    // The clamped count is used twice, as text in the settings and as a number in the request;
    // taking either from the raw parameters could make them disagree.
    const count = clampImageCount(context);
    const settings = {
      ...config,
      count: String(count),
      size: textParam(context, "size", config.size),
      quality: textParam(context, "quality", config.quality),
      background: textParam(context, "background", config.background),
    };
    const mask = textParam(context, "mask", "");
    // Names are matched to pictures by position, and a missing or empty one leaves the name from
    // `adapterReference`. The mask's name is always replaced by "mask.png", and without a mask the
    // field is undefined.
    const made = await requestOpenAIImages(settings, {
      prompt: withSystemPrompt(config, prompt),
      references: images.map((image, i) => ({
        ...adapterReference(image, i),
        ...(imageNames[i] && { name: imageNames[i] }),
      })),
      count,
      mask: mask ? { ...adapterReference(mask, -1), name: "mask.png" } : undefined,
      signal,
    });
    return { kind: "image", sources: made.map(({ dataUrl }) => dataUrl) };
  },
};

export const openaiSpeech: DirectMediaAdapter = {
  id: "openai.speech",
  version: 1,
  modality: "speech",
  execution: "direct",
  async generate(context) {
    const { config, prompt, params, signal } = context;
    const format = normalizeAudioFormat(textParam(context, "format", config.audioFormat));
    const source = await requestOpenAISpeech(config, {
      input: prompt,
      voice: normalizeAudioVoice(textParam(context, "voice", config.audioVoice)),
      format,
      speed: Number(normalizeAudioSpeed(params.speed ?? config.audioSpeed)),
      instructions: textParam(context, "instructions", config.audioInstructions).trim(),
      signal,
    });
    // The sound's own type wins; the type of the requested format only fills in when the answer
    // carried none.
    return { kind: "audio", source, mimeType: source.type || audioMimeType(format) };
  },
};
