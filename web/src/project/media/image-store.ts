/*
 * Keeps pictures as blobs in the page's database and hands out object URLs for them. Uploads
 * download a remote source first, then store the blob under a fresh random key and measure it from
 * its object URL. Results of remote tasks take the same path with a lease, which the caller must
 * end by releasing or discarding it. The other functions pass keys on to the one store, whose
 * queues and generations keep writes and deletions of a key in order.
 */
import { randomId } from "../../lib/ids.ts";
import { pageStore } from "../../lib/storage/page-database.ts";
import type { Size } from "../../types/canvas.ts";
import type { StoredMedia } from "../../types/media.ts";
import type { RemoteTaskRunContext } from "../../types/remote-task.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { KeyedBlobStore, RemoteMediaCleanupError } from "./keyed-blob-store.ts";
import { loadImageMeta } from "./media-meta.ts";
import { fetchImageBlob, IMAGE_TIMEOUT, ImageResponseError, ImageTimeoutError } from "./remote-download.ts";
import { assertRunning, type RunContext } from "./run-context.ts";
import { collectImageStorageKeys, collectReferencedKeys } from "./storage-references.ts";

export { loadImageMeta } from "./media-meta.ts";
export { collectGenerationLogStorageKeys, collectImageStorageKeys } from "./storage-references.ts";

const images = new KeyedBlobStore(pageStore<Blob>("image_files"), "image");

export interface UploadImageOptions extends RunContext {
  /** Never keep the remote address in place of a copy. The copy is leased until it is released or discarded. */
  strictLocal?: boolean;
  isStorageKeyReferenced?: (key: string) => boolean;
  /** Of a blob that was measured already. */
  size?: Size;
}

async function storeImageBlob(
  blob: Blob,
  { strictLocal = false, size: known, ...context }: UploadImageOptions,
): Promise<StoredMedia> {
  // A failure while measuring makes the store take the blob away again, so a picture that can't be
  // read leaves no entry behind.
  const { measured, ...stored } = await images.store(`image:${randomId()}`, blob, {
    context,
    leased: strictLocal,
    async measure(url) {
      // A known size spares loading the picture once more.
      const size = known ?? (await loadImageMeta(url, { signal: context.signal }));
      if (!size) throw new Error(translate("common.imageReadFailed"));
      return size;
    },
  });
  return { ...stored, ...measured, bytes: blob.size, mimeType: blob.type.startsWith("image/") ? blob.type : "" };
}

/** Stores a picture. A remote one that can be shown but not downloaded stays at its address. */
export async function uploadImage(source: Blob | string, options: UploadImageOptions = {}): Promise<StoredMedia> {
  if (source instanceof Blob) return storeImageBlob(source, options);
  let blob: Blob;
  try {
    blob = await fetchImageBlob(source, options);
  } catch (error) {
    // In these cases the download's failure stands: a copy is demanded, the run has ended, the
    // download failed with one of its own two errors, or the source is no web address.
    const final =
      options.strictLocal ||
      options.signal?.aborted ||
      error instanceof ImageResponseError ||
      error instanceof ImageTimeoutError ||
      !/^https?:/i.test(source);
    // An image element can show pictures from servers that don't let a page read their bytes, so
    // this may succeed where the download failed.
    const size = final ? null : await loadImageMeta(source, options, IMAGE_TIMEOUT);
    // The download's error is passed on, as it tells more than a missing size.
    if (!size) throw error;
    return { url: source, ...size, bytes: 0, mimeType: "" };
  }
  // The run may have ended during the download; then nothing is stored.
  assertRunning(options);
  return storeImageBlob(blob, options);
}

/** Stores the result of a remote task: always a copy, and leased until a canvas holds it. */
export async function uploadRemoteImage(source: Blob | string, context: RemoteTaskRunContext): Promise<StoredMedia> {
  // Checked again after the retries, which wait for the database and may outlast the run.
  assertRunning(context);
  await images.retryFailedCleanups(context);
  assertRunning(context);
  const stored = await uploadImage(source, { ...context, strictLocal: true });
  try {
    // If the run ended meanwhile, nobody will receive the lease, so the copy has to be discarded
    // here.
    assertRunning(context);
    return stored;
  } catch (error) {
    // When that fails too, the error names both failures and keeps the first as its cause.
    await discardRemoteImage(stored).catch((failure: Error) => {
      throw new RemoteMediaCleanupError(`${(error as Error).message}; ${failure.message}`, { cause: error });
    });
    throw error;
  }
}

/**
 * From then on clean-up may delete the picture, once its time for being placed is over and nothing
 * refers to it.
 */
export function releaseRemoteImageLease(stored: Pick<StoredMedia, "provisionalLease">): void {
  images.release(stored.provisionalLease);
}

/**
 * With a lease, only the very blob that was leased goes, and nothing happens if it was released or
 * stored again. Without one, whatever the key holds now is deleted.
 */
export async function discardRemoteImage(stored: Pick<StoredMedia, "provisionalLease" | "storageKey">): Promise<void> {
  if (stored.provisionalLease) await images.discard(stored.provisionalLease);
  else if (stored.storageKey) await images.delete([stored.storageKey]);
}

export const resolveImageUrl = (storageKey: string | undefined, fallback = ""): Promise<string> =>
  images.resolveUrl(storageKey, fallback);
export const getImageBlob = (storageKey: string): Promise<Blob | null> => images.get(storageKey);
export const setImageBlob = (storageKey: string, blob: Blob): Promise<string> => images.set(storageKey, blob);
export const keepImageBlob = (storageKey: string, blob: Blob): Promise<void> => images.keep(storageKey, blob);
export const deleteStoredImages = (storageKeys: readonly string[]): Promise<void> => images.delete(storageKeys);
/**
 * Finds the keys anywhere in the value and ends their waiting time, so that clean-up may take them
 * as soon as nothing refers to them.
 */
export const markImagesPlaced = (value: unknown): void => images.markPlaced(collectImageStorageKeys(value));

/** Deletes the stored pictures that neither the value nor a generation log refers to. */
export const cleanupUnusedImages = (root: unknown, getRoot: () => unknown = () => root): Promise<void> =>
  images.cleanup(() => collectReferencedKeys(() => [root, getRoot()]));

function readAsDataUrl(blob: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(new Error(translate("common.imageReadFailed")));
    reader.readAsDataURL(blob);
  });
}

/**
 * Prefers data at hand, then the stored copy, then the plain address. With none of them the answer
 * is an empty string, not an error.
 */
export async function imageToDataUrl(
  image: { dataUrl?: string; storageKey?: string; url?: string },
  options: { signal?: AbortSignal } = {},
): Promise<string> {
  const source = image.dataUrl || (await resolveImageUrl(image.storageKey, image.url));
  if (!source || source.startsWith("data:")) return source;
  return readAsDataUrl(await fetchImageBlob(source, options));
}
