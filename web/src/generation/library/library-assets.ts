import { extForMimeType } from "../../lib/assets/names.ts";
import type { AssetReply, LibraryAssetRecord, LibraryAssetWriteInput } from "../../lib/assets/records.ts";
import { getImageBlob, loadImageMeta } from "../../project/media/image-store.ts";
import {
  cacheLibraryAssetBytes,
  libraryFileRef,
  readLibraryAssetBlob,
  readLibraryAssetUrl,
} from "../../project/media/library-files.ts";
import { downloadRemoteMedia, getMediaBlob, loadVideoMeta } from "../../project/media/media-store.ts";
import { getCanvasAssetBlob } from "../../project/media/project-assets.ts";
import type { AssetRef } from "../../types/media.ts";
import type { AssetLibraryEntry } from "./asset-entry.ts";
import { useAssetLibraryStore } from "./asset-library-store.ts";

export {
  cacheLibraryAssetBytes,
  libraryFileRef,
  readLibraryAssetBlob,
  readLibraryAssetUrl,
  subscribeLibraryAssets,
} from "../../project/media/library-files.ts";

const UNSIZED = { width: 0, height: 0 };
/** Each file is read whole; a large library must not be in memory twice. */
const READS_AT_ONCE = 8;

function library() {
  const bridge = window.lumavane?.libraryAssets;
  if (!bridge) throw new Error("素材库不可用");
  return bridge;
}

async function unwrap<T>(reply: Promise<AssetReply<T>>): Promise<T> {
  const answer = await reply;
  if (!answer.ok) throw new Error(answer.error);
  return answer.value;
}

/** An entry for the page's list; nothing for kinds that it doesn't show. */
export async function toPageAsset(record: LibraryAssetRecord, url?: string): Promise<AssetLibraryEntry | undefined> {
  const { assetId: id, title, tags, source, note, createdAt, updatedAt, bytes, mimeType } = record;
  const storageRef = libraryFileRef(record);
  const base = { id, title, tags: tags ?? [], source, note, createdAt, updatedAt, metadata: { storageRef } };
  if (record.kind === "text") {
    const content = (await (await readLibraryAssetBlob(storageRef))?.text()) ?? "";
    return { ...base, kind: "text", coverUrl: "", data: { content } };
  }
  if (record.kind === "video") {
    const address = url ?? (await readLibraryAssetUrl(storageRef));
    const { width, height } = address ? await loadVideoMeta(address).catch(() => UNSIZED) : UNSIZED;
    return { ...base, kind: "video", coverUrl: "", data: { url: address, width, height, bytes, mimeType } };
  }
  if (record.kind === "image") {
    const address = url ?? (await readLibraryAssetUrl(storageRef));
    const size = (address && (await loadImageMeta(address).catch(() => null))) || UNSIZED;
    return { ...base, kind: "image", coverUrl: address, data: { dataUrl: address, ...size, bytes, mimeType } };
  }
  return undefined;
}

export type SaveToLibraryOptions = Pick<
  LibraryAssetWriteInput,
  "title" | "tags" | "source" | "note" | "assetId" | "createdAt"
>;

export async function saveToLibraryAsset(blob: Blob, options: SaveToLibraryOptions): Promise<AssetLibraryEntry> {
  const bridge = library();
  const mimeType = blob.type || "application/octet-stream";
  const bytes = new Uint8Array(await blob.arrayBuffer());
  const given = Object.fromEntries(Object.entries(options).filter(([, value]) => value !== undefined));
  const { record } = await unwrap(
    bridge.write({
      ...(given as SaveToLibraryOptions),
      name: `${options.title || "asset"}.${extForMimeType(mimeType)}`,
      mimeType,
      bytes,
    }),
  );
  const entry = await toPageAsset(record, cacheLibraryAssetBytes(record, bytes));
  if (!entry) throw new Error("素材库不支持该素材类型");
  return entry;
}

/** The bytes of a node's medium, wherever they are kept. */
export async function nodeMediaBlob(media: {
  assetRef?: AssetRef;
  storageKey?: string;
  content?: string;
}): Promise<Blob | undefined> {
  const { assetRef, storageKey = "", content } = media;
  const referenced = assetRef && (await getCanvasAssetBlob(assetRef));
  if (referenced) return referenced;
  const [, kind] = /^(image|video|audio|file):/.exec(storageKey) ?? [];
  const stored = kind && (await (kind === "image" ? getImageBlob : getMediaBlob)(storageKey));
  if (stored) return stored;
  if (!content || content.startsWith("blob:")) return undefined;
  return downloadRemoteMedia(content).catch(() => undefined);
}

/** The whole library, newest first. */
export async function listLibraryAssets(): Promise<AssetLibraryEntry[]> {
  const bridge = window.lumavane?.libraryAssets;
  if (!bridge) return [];
  const { assets } = await unwrap(bridge.list());
  const records = assets.toSorted((a, b) => (a.createdAt < b.createdAt ? 1 : a.createdAt > b.createdAt ? -1 : 0));
  const entries: (AssetLibraryEntry | undefined)[] = new Array(records.length);
  const waiting = records.entries();
  const read = async () => {
    for (const [index, record] of waiting) entries[index] = await toPageAsset(record);
  };
  await Promise.all(Array.from({ length: READS_AT_ONCE }, read));
  return entries.filter((entry) => entry !== undefined);
}

export async function removeLibraryAsset(assetId: string): Promise<void> {
  await unwrap(library().remove(assetId));
}

/** Brings one entry of the page's list in step with the library. */
export async function resyncLibraryAsset(assetId: string): Promise<void> {
  const reply = await window.lumavane?.libraryAssets.list();
  if (!reply?.ok) return;
  const record = reply.value.assets.find((one) => one.assetId === assetId);
  const entry = record && (await toPageAsset(record));
  const { assets, addAsset, updateAsset, removeAsset } = useAssetLibraryStore.getState();
  const isShown = assets.some(({ id }) => id === assetId);
  if (!record) {
    if (isShown) removeAsset(assetId);
    return;
  }
  if (!entry) return;
  const { createdAt: _, ...fields } = entry;
  if (isShown) updateAsset(assetId, fields);
  else addAsset(entry);
}

/** Empties the addresses of an entry, so that its file is read again when it is next shown. */
export function clearLibraryAssetData(assetId: string): void {
  const { assets, updateAsset } = useAssetLibraryStore.getState();
  const entry = assets.find(({ id }) => id === assetId);
  if (entry?.kind === "image") updateAsset(assetId, { coverUrl: "", data: { ...entry.data, dataUrl: "" } });
  if (entry?.kind === "video") updateAsset(assetId, { data: { ...entry.data, url: "" } });
}
