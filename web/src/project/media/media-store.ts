/*
 * Keeps films, sounds, 3D files and other blobs in the page's database, under keys made of a kind
 * and a random id, and hands out addresses for them. User uploads and results of remote tasks end
 * in the same private function; only the latter carry a run context and ask for a lease, which is
 * later released or discarded. The remaining calls go to the one shared store, whose clean-up is
 * given the keys still referred to.
 */
import { randomId } from "../../lib/ids.ts";
import { pageStore } from "../../lib/storage/page-database.ts";
import type { StoredMedia } from "../../types/media.ts";
import type { RemoteTaskRunContext } from "../../types/remote-task.ts";
import { KeyedBlobStore } from "./keyed-blob-store.ts";
import { measurePlayable } from "./media-meta.ts";
import { downloadRemoteMedia } from "./remote-download.ts";
import { assertRunning, type RunContext } from "./run-context.ts";
import { collectEveryKey, collectReferencedKeys } from "./storage-references.ts";

export { loadAudioMeta, loadVideoMeta } from "./media-meta.ts";
export { downloadRemoteMedia } from "./remote-download.ts";
export { collectMediaStorageKeys } from "./storage-references.ts";

/** The first part of a key. Any other word would do as well; these are the ones in use. */
export type MediaKind = "video" | "audio" | "glb" | "file";

const media = new KeyedBlobStore(pageStore<Blob>("media_files"), "media");

async function storeMediaBlob(blob: Blob, kind: MediaKind, context: RunContext, leased: boolean): Promise<StoredMedia> {
  const { measured, ...stored } = await media.store(`${kind}:${randomId()}`, blob, {
    context,
    leased,
    // Passed as a function, so the store picks the moment to measure. The signal goes along and is
    // undefined for user uploads, whose context is empty.
    measure: () => measurePlayable(blob, context.signal),
  });
  // Size and type come last and from the blob itself, so they win over fields of the same name in
  // what was stored or measured.
  return { ...stored, ...measured, bytes: blob.size, mimeType: blob.type || "application/octet-stream" };
}

export async function uploadMedia(source: Blob | string, kind: MediaKind = "file"): Promise<StoredMedia> {
  return storeMediaBlob(source instanceof Blob ? source : await downloadRemoteMedia(source), kind, {}, false);
}

/** Stores the result of a remote task, leased until a canvas holds it. */
export async function uploadRemoteMedia(
  source: Blob | string,
  kind: MediaKind,
  context: RemoteTaskRunContext,
): Promise<StoredMedia> {
  assertRunning(context);
  await media.retryFailedCleanups(context);
  // Asked again after each wait: the run may have ended during the clean-up or the download, and
  // then nothing more should be stored for it.
  assertRunning(context);
  const blob = source instanceof Blob ? source : await downloadRemoteMedia(source, context.signal);
  assertRunning(context);
  return storeMediaBlob(blob, kind, context, true);
}

export function releaseRemoteMediaLease(stored: Pick<StoredMedia, "provisionalLease">): void {
  media.release(stored.provisionalLease);
}

export async function discardRemoteMedia(stored: Pick<StoredMedia, "provisionalLease" | "storageKey">): Promise<void> {
  // The lease goes first, even when a key is there too; without a lease the file is deleted by its
  // key, and with neither nothing happens.
  if (stored.provisionalLease) await media.discard(stored.provisionalLease);
  else if (stored.storageKey) await media.delete([stored.storageKey]);
}

export const resolveMediaUrl = (storageKey: string | undefined, fallback = ""): Promise<string> =>
  media.resolveUrl(storageKey, fallback);
export const getMediaBlob = (storageKey: string): Promise<Blob | null> => media.get(storageKey);
export const setMediaBlob = (storageKey: string, blob: Blob): Promise<string> => media.set(storageKey, blob);
export const keepMediaBlob = (storageKey: string, blob: Blob): Promise<void> => media.keep(storageKey, blob);
export const deleteStoredMediaFiles = (storageKeys: readonly string[]): Promise<void> => media.delete(storageKeys);
export const markMediaPlaced = (value: unknown): void => media.markPlaced(collectEveryKey(value));

/** Deletes the stored films, sounds and files that neither the value nor a generation log refers to. */
export const cleanupUnusedMedia = (root: unknown, getRoot: () => unknown = () => root): Promise<void> =>
  media.cleanup(() => collectReferencedKeys(() => [root, getRoot()]));
