/*
 * Turns a reference picture into a string that can be sent, a data URL or an https address, and
 * measures it against the limits of the slot it fills. Reading comes first; the check then loads
 * that string again as a blob, so inline and remote pictures are judged alike. An abort signal is
 * looked at between the slow steps.
 */
import type { FalMediaConstraints } from "../../../lib/models/fal/profile.ts";
import { imageToDataUrl } from "../../../project/media/image-store.ts";
import { DownloadStatusError, downloadRemoteMedia } from "../../../project/media/remote-download.ts";
import type { ReferenceImage } from "../../../types/media.ts";
import { readFileAsDataUrl } from "../../shared/files.ts";
import { isPlainAddress } from "./output.ts";

export type FalReference = Partial<Pick<ReferenceImage, "dataUrl" | "url" | "storageKey">>;

const unreadable = () => new Error("fal_media_read_failed");

const readMedia = (url: string, signal?: AbortSignal): Promise<Blob> =>
  downloadRemoteMedia(url, signal).catch((error: unknown) => {
    // Only an answer with a bad status becomes the fal code; an abort or another failure keeps its
    // own error for the caller to tell apart.
    throw error instanceof DownloadStatusError ? unreadable() : error;
  });

/** The reference as the service takes it: its bytes, or an address that it can reach itself. */
export async function readFalReferenceMedia(reference: FalReference, signal?: AbortSignal): Promise<string> {
  signal?.throwIfAborted();
  let source = reference.dataUrl || reference.url || "";
  // The storage key wins over any address. A blob address means something only within this page,
  // so its bytes are read into a data URL.
  if (reference.storageKey) source = await imageToDataUrl(reference, { signal });
  else if (source.startsWith("blob:")) source = await readFileAsDataUrl(await readMedia(source, signal));
  signal?.throwIfAborted();
  const isPicture = /^data:image\/[^;,]+[;,]/i.test(source);
  if (!isPicture && !isPlainAddress(source, ["https:"])) throw unreadable();
  return source;
}

export async function readImageDimensions(
  blob: Blob,
  signal?: AbortSignal,
): Promise<{ width: number; height: number }> {
  const url = URL.createObjectURL(blob);
  try {
    const image = new Image();
    image.src = url;
    // A failed decode is swallowed so that an abort is reported first; a broken picture then shows
    // itself by its zero size.
    await image.decode().catch(() => undefined);
    signal?.throwIfAborted();
    const { naturalWidth: width, naturalHeight: height } = image;
    if (!width || !height) throw unreadable();
    return { width, height };
  } finally {
    URL.revokeObjectURL(url);
  }
}

/** Finds here what the service would refuse after the upload. */
export async function checkFalMediaLimits(
  url: string,
  constraints: FalMediaConstraints,
  signal?: AbortSignal,
): Promise<void> {
  const { maxBytes = Infinity, mimeTypes, ...shape } = constraints;
  const blob = await readMedia(url, signal);
  signal?.throwIfAborted();
  if (blob.size > maxBytes) throw new Error("fal_media_bytes");
  if (mimeTypes && !mimeTypes.includes(blob.type.toLowerCase())) throw new Error("fal_media_type");
  // Bytes and type are known from the blob alone, so the picture is decoded only if a limit on its
  // shape remains.
  if (Object.keys(shape).length === 0) return;
  const { minDimension = 0, maxDimension = Infinity, minAspectRatio = 0, maxAspectRatio = Infinity } = shape;
  const { width, height } = await readImageDimensions(blob, signal);
  // The shorter side has to reach the minimum and the longer one stay within the maximum; sizes
  // equal to a limit pass.
  if (Math.min(width, height) < minDimension || Math.max(width, height) > maxDimension) {
    throw new Error("fal_media_dimensions");
  }
  const ratio = width / height;
  if (ratio < minAspectRatio || ratio > maxAspectRatio) throw new Error("fal_media_ratio");
}
