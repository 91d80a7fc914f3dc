import { decodeBase64 } from "../../lib/base64.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { assertGeminiPayload, RequestError } from "../shared/errors.ts";
import { textOf } from "../shared/json.ts";
import { geminiParts, inlineMedia } from "./gemini-content.ts";

export const GEMINI_VOICES: readonly string[] = [
  "Zephyr",
  "Puck",
  "Charon",
  "Kore",
  "Fenrir",
  "Leda",
  "Orus",
  "Aoede",
  "Callirrhoe",
  "Autonoe",
  "Enceladus",
  "Iapetus",
  "Umbriel",
  "Algieba",
  "Despina",
  "Erinome",
  "Algenib",
  "Rasalgethi",
  "Laomedeia",
  "Achernar",
  "Alnilam",
  "Schedar",
  "Gacrux",
  "Pulcherrima",
  "Achird",
  "Zubenelgenubi",
  "Vindemiatrix",
  "Sadachbia",
  "Sadaltager",
  "Sulafat",
];

/** The stored voice is mostly one of another service; those and unknown names are read by the same voice. */
export const normalizeGeminiVoice = (voice: unknown): string => {
  const wanted = textOf(voice).toLowerCase();
  return GEMINI_VOICES.find((name) => name.toLowerCase() === wanted) ?? "Kore";
};

const HEADER_BYTES = 44;

/** Puts the header of a mono 16-bit WAV file before raw samples. */
export function pcmToWav(pcm: Uint8Array<ArrayBuffer>, sampleRate: number): Blob {
  const header = new DataView(new ArrayBuffer(HEADER_BYTES));
  const write = (offset: number, text: string) => {
    for (let index = 0; index < text.length; index += 1) header.setUint8(offset + index, text.charCodeAt(index));
  };
  write(0, "RIFF");
  header.setUint32(4, 36 + pcm.byteLength, true);
  write(8, "WAVEfmt ");
  header.setUint32(16, 16, true);
  header.setUint16(20, 1, true);
  header.setUint16(22, 1, true);
  header.setUint32(24, sampleRate, true);
  header.setUint32(28, sampleRate * 2, true);
  header.setUint16(32, 2, true);
  header.setUint16(34, 16, true);
  write(36, "data");
  header.setUint32(40, pcm.byteLength, true);
  return new Blob([header, pcm], { type: "audio/wav" });
}

const DEFAULT_RATE = 24_000;

/** A sound that can be played: nothing plays bare samples. Their rate is mostly told by their type. */
export function playableSound(bytes: Uint8Array<ArrayBuffer>, mimeType: string, usualRate = DEFAULT_RATE): Blob {
  if (!/^audio\/(?:l16|pcm)(?:;|$)/i.test(mimeType)) return new Blob([bytes], { type: mimeType });
  const rate = Number(/(?:^|[;\s])rate\s*=\s*(\d+)/i.exec(mimeType)?.[1]);
  return pcmToWav(bytes, rate > 0 ? rate : usualRate);
}

export const decodeGeminiAudio = (data: string, mimeType: string): Blob => playableSound(decodeBase64(data), mimeType);

/** The first sound in an answer. */
export function readGeminiAudio(answer: unknown): Blob {
  assertGeminiPayload(answer);
  const audio = geminiParts(answer).map(inlineMedia).find(Boolean);
  if (!audio) throw new RequestError(translate("modelPlugin.templates.geminiNoAudio"));
  return decodeGeminiAudio(audio.data, audio.mimeType || `audio/L16;rate=${DEFAULT_RATE}`);
}
