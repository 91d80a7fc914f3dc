/*
 * Orders pictures, speech and music from MiniMax, each with one request whose answer already holds
 * the result, so there is no task to follow. Each `generate` settles the parameters first, posts
 * its body through `postMinimax`, and then turns the answer into picture sources or a sound. Sound
 * comes as hex text inside the JSON and is decoded here, except for music that was asked for as an
 * address.
 */
import { translate } from "../../ui/i18n/runtime.ts";
import { AUDIO_VOICES, audioMimeType } from "../config/audio-options.ts";
import { playableSound } from "../protocols/gemini-speech.ts";
import { parsePixelSize } from "../protocols/image-sizes.ts";
import { hexToBlob, MINIMAX_PATHS, postMinimax } from "../protocols/minimax.ts";
import { RequestError } from "../shared/errors.ts";
import { list, textOf } from "../shared/json.ts";
import { clampCount, textParam, withSystemPrompt } from "./context.ts";
import type { AdapterContext, DirectMediaAdapter } from "./contract.ts";

const MAX_IMAGES = 9;
const IMAGE_RATIOS = ["1:1", "16:9", "4:3", "3:2", "2:3", "3:4", "9:16", "21:9"];
const DEFAULT_VOICE = "male-qn-qingse";
const SAMPLE_RATE = 32_000;

/**
 * A known ratio such as "16:9" is sent as `aspect_ratio`; anything else is read as a pixel size.
 * If that reading gives nothing, the spread adds no field and no shape is sent.
 */
function imageShape(size: string): Record<string, unknown> {
  return IMAGE_RATIOS.includes(size) ? { aspect_ratio: size } : { ...parsePixelSize(size) };
}

const texts = (value: unknown) => list(value).map(textOf).filter(Boolean);

export const minimaxImage: DirectMediaAdapter = {
  id: "minimax.image",
  version: 1,
  modality: "image",
  execution: "direct",
  async generate(context) {
    const { config, prompt, images, params, signal } = context;
    // Refused before the request, because the body has no place for a mask and the picture would
    // be made as if none had been given.
    if (params.mask) throw new RequestError(translate("apiErrors.maskModelUnsupported"));
    const body = {
      model: config.model,
      prompt: withSystemPrompt(config, prompt),
      response_format: "base64",
      n: clampCount(params.count ?? config.count, MAX_IMAGES),
      ...imageShape(textParam(context, "size", config.size).trim()),
      ...(images.length > 0 && {
        subject_reference: images.map((image_file) => ({ type: "character", image_file })),
      }),
    };
    const data = await postMinimax(config, MINIMAX_PATHS.image, body, signal);
    const inline = texts(data.image_base64).map((encoded) => `data:image/jpeg;base64,${encoded}`);
    // Inline pictures come first, then addresses. Blank entries were dropped by `texts`, so an
    // answer holding nothing but blanks ends in the error below.
    const sources = [...inline, ...texts(data.image_urls)];
    if (sources.length === 0) throw new RequestError("MiniMax did not return an image");
    return { kind: "image", sources };
  },
};

/** The settings hold the voices of another service; those mean nothing here. */
function voiceOf(context: AdapterContext): string {
  const voice = textParam(context, "voice", context.config.audioVoice).trim();
  // A voice from the shared list is replaced by the default, while any other name is passed on
  // unchanged. That is how MiniMax's own voice names get through.
  return !voice || AUDIO_VOICES.some(({ value }) => value === voice) ? DEFAULT_VOICE : voice;
}

function speedOf({ params, config }: AdapterContext): number {
  const speed = Number(params.speed ?? config.audioSpeed);
  // A speed of 3 becomes 2 and 0.1 becomes 0.5; text that is no number gives the normal speed 1.
  return Number.isFinite(speed) ? Math.min(2, Math.max(0.5, speed)) : 1;
}

export const minimaxSpeech: DirectMediaAdapter = {
  id: "minimax.speech",
  version: 1,
  modality: "speech",
  execution: "direct",
  async generate(context) {
    const { config, prompt, signal } = context;
    const wanted = textParam(context, "format", config.audioFormat);
    // The same value goes into the request and into the MIME type, so an unknown format has to be
    // replaced before either is built.
    const format = ["mp3", "wav", "flac", "pcm"].includes(wanted) ? wanted : "mp3";
    const body = {
      model: config.model,
      text: prompt,
      stream: false,
      output_format: "hex",
      voice_setting: { voice_id: voiceOf(context), speed: speedOf(context), vol: 1, pitch: 0 },
      audio_setting: { sample_rate: SAMPLE_RATE, bitrate: 128_000, format, channel: 1 },
    };
    const { audio } = await postMinimax(config, MINIMAX_PATHS.speech, body, signal);
    const sound = hexToBlob(textOf(audio), audioMimeType(format), "MiniMax did not return valid audio data");
    // Raw pcm doesn't say its own sample rate, so the rate given here must equal the one requested
    // in `audio_setting`. The type is taken from the resulting sound, not from the format asked
    // for.
    const source = playableSound(new Uint8Array(await sound.arrayBuffer()), sound.type, SAMPLE_RATE);
    return { kind: "audio", source, mimeType: source.type };
  },
};

export const minimaxMusic: DirectMediaAdapter = {
  id: "minimax.music",
  version: 1,
  modality: "music",
  execution: "direct",
  async generate({ config, prompt, params, signal }) {
    const lyrics = textOf(params.lyrics);
    const output_format = params.output_format === "url" ? "url" : "hex";
    // Either the user's lyrics are sent or the service is told to see to them; the two fields
    // never go together.
    const words = lyrics ? { lyrics } : { lyrics_optimizer: true };
    const body = { model: config.model, prompt, ...words, stream: false, output_format };
    const data = await postMinimax(config, MINIMAX_PATHS.music, body, signal);
    const audio = textOf(data.audio);
    const mimeType = "audio/mpeg";
    if (output_format === "hex") {
      const source = hexToBlob(audio, mimeType, "MiniMax did not return valid music data");
      return { kind: "audio", source, mimeType };
    }
    // Anything but a web address is stopped here, since the caller would otherwise receive it as a
    // playable source.
    if (!/^https?:\/\//i.test(audio)) throw new RequestError("MiniMax did not return a music download URL");
    return { kind: "audio", source: audio, mimeType };
  },
};
