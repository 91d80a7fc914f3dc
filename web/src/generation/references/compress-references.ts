import { decodeBase64 } from "../../lib/base64.ts";
import { typeSeenByModels } from "../../lib/pictures.ts";
import { raceAbort } from "../../lib/race-abort.ts";
import { sha256 } from "../../lib/sha256.ts";
import { imageToDataUrl } from "../../project/media/image-store.ts";
import { downloadRemoteMedia } from "../../project/media/remote-download.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { RequestError } from "../shared/errors.ts";
import { dataUrlType, readFileAsDataUrl, withJpegExtension } from "../shared/files.ts";
import { isMadeOfLines } from "./draw-lines.ts";
import { encodeReferenceImage } from "./encode-reference.ts";
import { createLimiter } from "./limiter.ts";
import { seenByModels } from "./seen-by-models.ts";
import { compressesReferences } from "./session.ts";

const REMEMBERED = 32;
const limit = createLimiter(2);
const results = new Map<string, string>();
const running = new Map<string, Promise<string>>();

export interface CompressOptions {
  signal?: AbortSignal;
  /** Sends the pictures as they are: a mask fits only the original. */
  preserveOriginal?: boolean;
  /** Draws only those anew in which a model would see something else than the user. */
  onlyUnseen?: boolean;
}

export async function sha256Hex(text: string): Promise<string> {
  if (!crypto.subtle) return sha256(text);
  const digest = await crypto.subtle.digest("SHA-256", new TextEncoder().encode(text));
  return Array.from(new Uint8Array(digest), (byte) => byte.toString(16).padStart(2, "0")).join("");
}

function remember(digest: string, result: string): void {
  results.delete(digest);
  results.set(digest, result);
  for (const oldest of results.keys()) {
    if (results.size <= REMEMBERED) return;
    results.delete(oldest);
  }
}

async function encode(digest: string, dataUrl: string): Promise<string> {
  const blob = await downloadRemoteMedia(dataUrl);
  const encoded = await encodeReferenceImage(blob);
  // The worker answers with a copy of the very picture when there was nothing to do.
  const unchanged = encoded.type === blob.type && encoded.size === blob.size;
  const result = unchanged
    ? dataUrl
    : await readFileAsDataUrl(new File([encoded], "reference.jpg", { type: "image/jpeg" }));
  remember(digest, result);
  // A copy that comes back in, from a batch or a retry, is known too.
  remember(await sha256Hex(result), result);
  return result;
}

/** Reads a stored picture, an address or a data URL into a data URL. */
async function read(image: string): Promise<string> {
  const source = image.startsWith("image:") ? { storageKey: image } : { dataUrl: image };
  const dataUrl = await imageToDataUrl(source);
  if (!dataUrl) throw new Error("reference_image_read_failed");
  return dataUrl;
}

async function compress(image: string): Promise<string> {
  const dataUrl = await read(image);
  const digest = await sha256Hex(dataUrl);
  const known = results.get(digest);
  if (known !== undefined) {
    remember(digest, known);
    return known;
  }
  const started = running.get(digest) ?? limit(() => encode(digest, dataUrl)).finally(() => running.delete(digest));
  running.set(digest, started);
  return started;
}

/** A picture as it is, under its real type. Only a drawing made of lines becomes pixels: no service knows any. */
async function original(image: string): Promise<string> {
  // Addresses are understood outside, the keys of stored pictures are not.
  const source = image && !image.startsWith("image:") ? image : await read(image);
  const type = dataUrlType(source);
  if (isMadeOfLines({ type })) return compress(source);
  const head = `data:${type};base64,`;
  if (!source.startsWith(head)) return source;
  const real = typeSeenByModels(decodeBase64(source.slice(head.length, head.length + 24))) ?? type;
  return real === type ? source : `data:${real};base64,${source.slice(head.length)}`;
}

async function compressUnseen(image: string): Promise<string> {
  const source = await read(image);
  return (await seenByModels(await downloadRemoteMedia(source))) ? original(source) : compress(source);
}

/** The copies of reference images that are sent; what is stored stays as it is. */
export async function compressReferenceImages(
  config: AiConfig,
  images: readonly string[],
  { signal, preserveOriginal = false, onlyUnseen = false }: CompressOptions = {},
): Promise<string[]> {
  signal?.throwIfAborted();
  const keep = preserveOriginal || !compressesReferences(config);
  const prepare = keep ? original : onlyUnseen ? compressUnseen : compress;
  try {
    return await Promise.all(images.map((image) => raceAbort(prepare(image), signal)));
  } catch (cause) {
    signal?.throwIfAborted();
    const text = keep ? "apiErrors.referenceImageReadFailed" : "apiErrors.referenceImageCompressionFailed";
    throw new RequestError(translate(text), { cause });
  }
}

interface ReferenceRecord {
  name: string;
  type: string;
  dataUrl?: string;
  storageKey?: string;
  url?: string;
}

/** The same for whole records, whose names and types follow the new content. */
export async function compressReferenceFiles<T extends ReferenceRecord>(
  config: AiConfig,
  records: readonly T[],
  options: CompressOptions = {},
): Promise<T[]> {
  const read = await Promise.all(records.map((record) => imageToDataUrl(record, { signal: options.signal })));
  const images = await compressReferenceImages(config, read, options);
  return records.map((record, index) => {
    const dataUrl = images[index] ?? "";
    const type = dataUrlType(dataUrl) || record.type;
    const name = type === "image/jpeg" ? withJpegExtension(record.name) : record.name;
    return { ...record, name, type, dataUrl, storageKey: undefined, url: undefined };
  });
}

/** Whether the parameters of a call hold a mask: a key "mask", or "mask" between underscores. */
export const hasMaskParam = (params: Record<string, unknown> = {}): boolean =>
  Object.entries(params).some(([key, value]) => Boolean(value) && key.toLowerCase().split("_").includes("mask"));
