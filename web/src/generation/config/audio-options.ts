/**
 * Lists the voices and formats for speech and turns whatever value is stored into a usable one.
 * The normalizing and label functions share one lookup, so a value and its label always belong to
 * the same option.
 */
interface Option {
  value: string;
  label: string;
}

const VOICES = "Alloy Ash Ballad Coral Echo Fable Nova Onyx Sage Shimmer Verse Marin Cedar";
export const AUDIO_VOICES: readonly Option[] = VOICES.split(" ").map((label) => ({
  value: label.toLowerCase(),
  label,
}));

const FORMATS = "MP3 WAV Opus AAC FLAC PCM";
export const AUDIO_FORMATS: readonly Option[] = FORMATS.split(" ").map((label) => ({
  value: label.toLowerCase(),
  label,
}));

/**
 * The match is exact, and whatever isn't found becomes the first option: "WAV" in capitals gives
 * "mp3".
 */
const pick = (options: readonly Option[], value: unknown): Option =>
  options.find((option) => option.value === value) ?? (options[0] as Option);

export const normalizeAudioVoice = (value: unknown): string => pick(AUDIO_VOICES, value).value;
export const normalizeAudioFormat = (value: unknown): string => pick(AUDIO_FORMATS, value).value;
export const audioVoiceLabel = (value: unknown): string => pick(AUDIO_VOICES, value).label;
export const audioFormatLabel = (value: unknown): string => pick(AUDIO_FORMATS, value).label;

export function normalizeAudioSpeed(value: unknown): string {
  const speed = Number(value);
  if (!Number.isFinite(speed)) return "1";
  // Rounds to hundredths, then holds the speed between 0.25 and 4: "1.256" becomes "1.26" and 9
  // becomes "4".
  return String(Math.min(4, Math.max(0.25, Math.round(speed * 100) / 100)));
}
export const audioSpeedLabel = (value: unknown): string => `${normalizeAudioSpeed(value)}x`;

const MIME_TYPES = new Map([
  ["wav", "audio/wav"],
  ["opus", "audio/opus"],
  ["aac", "audio/aac"],
  ["flac", "audio/flac"],
  ["pcm", "audio/pcm"],
]);
/**
 * MP3 has no entry of its own and gets its type from the fallback, as does an unknown format.
 */
export const audioMimeType = (format: string): string => MIME_TYPES.get(format) ?? "audio/mpeg";
