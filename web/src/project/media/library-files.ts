/*
 * Reads files of the desktop program's library through the window's bridge and keeps their
 * addresses in one cache by asset id. Changes that the bridge reports go to that cache and then to
 * the page's listeners. Without a bridge, reads find nothing and addresses fall back to what the
 * caller gave.
 */
import type { LibraryAssetChange, LibraryAssetRecord } from "../../lib/assets/records.ts";
import type { LibraryFileAssetRef } from "../../types/media.ts";
import { FileUrlCache, fileBlob } from "./file-url-cache.ts";

type LibraryBridge = NonNullable<Window["lumavane"]>["libraryAssets"];

const files = new FileUrlCache<LibraryAssetRecord>();
const listeners = new Set<(event: LibraryAssetChange) => void>();
/**
 * The bridge that is already listened to; without this each subscription would add one more
 * handler and listeners would hear a change several times.
 */
let followed: LibraryBridge | undefined;

const bridge = () => window.lumavane?.libraryAssets;

/** Lasts for the page's life: an address must never outlive the content that it was made from. */
function followChanges(): void {
  const current = bridge();
  if (!current || current === followed) return;
  followed = current;
  // The cache is told first, so that a listener which reads again at once meets a cache that knows
  // of the change.
  current.onChanged((event) => {
    if (event.type === "missing") files.gone(event.ref.assetId);
    else files.changed(event.record.assetId);
    // Goes through a copy, so that listeners added during the round wait for the next change.
    for (const listener of [...listeners]) listener(event);
  });
}

export function subscribeLibraryAssets(listener: (event: LibraryAssetChange) => void): () => void {
  followChanges();
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** The listener hears of this file only. */
export const onLibraryAssetChanged = (assetId: string, listener: (event: LibraryAssetChange) => void): (() => void) =>
  subscribeLibraryAssets((event) => {
    if ((event.type === "missing" ? event.ref : event.record).assetId === assetId) listener(event);
  });

export const libraryFileRef = ({ assetId, relativePath, revision }: LibraryAssetRecord): LibraryFileAssetRef => ({
  backend: "library-file",
  assetId,
  relativePath,
  revision,
});

/**
 * A missing bridge, a failed call and a refusal all come out as null.
 */
const readFile = (ref: LibraryFileAssetRef) =>
  files.read(ref.assetId, async () => {
    const reply = await bridge()
      ?.read({ ref })
      .catch(() => undefined);
    return reply?.ok ? reply.value : null;
  });

export async function readLibraryAssetUrl(ref: LibraryFileAssetRef, fallback = ""): Promise<string> {
  // Begins before the read, so that a change during it is heard.
  followChanges();
  return files.resolve(ref.assetId, fallback, () => readFile(ref));
}

export async function readLibraryAssetBlob(ref: LibraryFileAssetRef): Promise<Blob | null> {
  const content = await readFile(ref);
  return content && fileBlob(content);
}
