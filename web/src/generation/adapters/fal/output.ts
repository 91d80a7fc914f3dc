/*
 * Turns the finished answer of a fal endpoint into a generation result, one video or a list of
 * images by the profile's modality. Each file passes the same check of address and type, and a
 * single bad one makes the whole answer invalid.
 */
import type { FalModality, FalProfile } from "../../../lib/models/fal/profile.ts";
import { isPlainRecord } from "../../../lib/models/fal/provider-options.ts";
import type { GenerationResult } from "../contract.ts";

const invalid = () => new Error("fal_output_invalid");

/** True for an address without blanks, control characters or a name and password in it. */
export function isPlainAddress(value: unknown, protocols: readonly string[]): value is string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: those are what is looked for.
  if (typeof value !== "string" || /[\u0000-\u0020\u007f]/.test(value)) return false;
  // URL.parse gives null for a malformed address instead of throwing, which the next line turns
  // into false.
  const url = URL.parse(value);
  return Boolean(url && protocols.includes(url.protocol) && url.hostname && !url.username && !url.password);
}

function readFile(file: unknown, modality: FalModality): { url: string; type?: string } {
  if (!isPlainRecord(file) || !isPlainAddress(file.url, ["http:", "https:"])) throw invalid();
  const { url, content_type: type } = file;
  if (type === undefined || type === null) return { url };
  // The type has to belong to the modality and carry no parameters: for a video, "video/mp4"
  // passes, but "image/png" and "video/mp4; codecs=x" don't.
  if (typeof type !== "string" || !new RegExp(`^${modality}/[\\w.+-]+$`).test(type)) throw invalid();
  return { url, type };
}

export function readFalOutput({ modality }: Pick<FalProfile, "modality">, data: unknown): GenerationResult {
  if (!isPlainRecord(data)) throw invalid();
  if (modality === "video") {
    const { url: source, type: mimeType = "video/mp4" } = readFile(data.video, modality);
    return { kind: "video", source, mimeType };
  }
  if (!Array.isArray(data.images) || data.images.length === 0) throw invalid();
  return { kind: "image", sources: data.images.map((file) => readFile(file, modality).url) };
}
