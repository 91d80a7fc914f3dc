import { extForMimeType } from "../../lib/assets/names.ts";
import type { LibraryAssetRecord } from "../../lib/assets/records.ts";
import type { LumavaneBridge } from "../../lib/desktop/types.ts";
import { text } from "../../lib/fields.ts";
import { appState } from "../../lib/storage/page-database.ts";
import { getImageBlob } from "../../project/media/image-store.ts";
import { downloadRemoteMedia, getMediaBlob } from "../../project/media/media-store.ts";
import { contentForHost, getCanvasAssetBlob } from "../../project/media/project-assets.ts";
import { LIBRARY_STORE_KEY } from "../../project/media/storage-references.ts";
import type { AssetRef } from "../../types/media.ts";

/** As an older version left it: nothing in it is certain. */
interface OldEntry {
  id: string;
  kind: "text" | "image" | "video";
  title?: unknown;
  data?: {
    content?: unknown;
    storageKey?: string;
    assetRef?: AssetRef;
    dataUrl?: string;
    url?: string;
    mimeType?: unknown;
  };
  tags?: unknown;
  source?: unknown;
  note?: unknown;
  createdAt?: unknown;
}

const KINDS: readonly unknown[] = ["text", "image", "video"];
const isMovable = (entry: Partial<OldEntry> | null): entry is OldEntry =>
  typeof entry?.id === "string" && KINDS.includes(entry.kind);

async function readOldList(): Promise<OldEntry[]> {
  const text = await appState.get(LIBRARY_STORE_KEY);
  if (!text) return [];
  const assets: unknown = JSON.parse(text)?.state?.assets ?? [];
  if (!Array.isArray(assets)) throw new Error("invalid_asset_list");
  return assets.filter(isMovable);
}

/** The bytes of an old entry; nothing when there are none any more. Throws when they could not be read now. */
async function readOldEntry({ kind, data = {} }: OldEntry): Promise<Blob | undefined> {
  const { content, storageKey, assetRef } = data;
  if (kind === "text") {
    return typeof content === "string" ? new Blob([content], { type: "text/markdown" }) : undefined;
  }
  const read = storageKey?.startsWith("image:") ? getImageBlob : getMediaBlob;
  const stored = (storageKey && (await read(storageKey))) || (assetRef && (await getCanvasAssetBlob(assetRef)));
  if (stored) return stored;
  const address = (kind === "image" ? data.dataUrl : data.url) ?? "";
  if (!/^(?:data:image\/|https?:)/.test(address)) return undefined;
  // Some pictures could be shown but not downloaded, and stayed where they were.
  return downloadRemoteMedia(address).catch((error: unknown) => {
    if (!navigator.onLine) throw error;
    return undefined;
  });
}

function descriptionOf({ id, title, tags, source, note, createdAt }: OldEntry) {
  const given = { source: text(source), note: text(note), createdAt: text(createdAt) };
  return {
    title: text(title) || id,
    assetId: id,
    ...(Array.isArray(tags) && { tags: tags.filter((tag) => typeof tag === "string") }),
    ...Object.fromEntries(Object.entries(given).filter(([, value]) => value)),
  };
}

async function write(library: LumavaneBridge["libraryAssets"], entry: OldEntry, blob: Blob): Promise<void> {
  const mimeType = blob.type || text(entry.data?.mimeType) || "application/octet-stream";
  const description = descriptionOf(entry);
  const reply = await library.write({
    ...description,
    name: `${description.title}.${extForMimeType(mimeType)}`,
    mimeType,
    bytes: await contentForHost(blob),
  });
  if (!reply.ok) throw new Error(reply.error);
}

/**
 * Copies the list that the page once kept itself into the library's folder. It counts as moved when every entry was
 * either written or found to have no bytes; until then each start tries again with what is left.
 */
export async function moveOldLibrary(
  known: readonly LibraryAssetRecord[],
): Promise<{ migrated: number; missing: number; failed: number }> {
  const library = window.lumavane?.libraryAssets;
  const counts = { migrated: 0, missing: 0, failed: 0 };
  if (!library) return counts;
  const moved = new Set(known.map(({ assetId }) => assetId));
  for (const entry of await readOldList()) {
    if (moved.has(entry.id)) continue;
    moved.add(entry.id);
    try {
      const blob = await readOldEntry(entry);
      if (blob) await write(library, entry, blob);
      counts[blob ? "migrated" : "missing"] += 1;
    } catch (error) {
      // One film that has no room must not keep the others from moving.
      console.error("[library-assets] old asset not moved:", entry.id, error);
      counts.failed += 1;
    }
  }
  if (counts.failed === 0) {
    const reply = await library.markLegacyMigrated();
    if (!reply.ok) throw new Error(reply.error);
  }
  return counts;
}
