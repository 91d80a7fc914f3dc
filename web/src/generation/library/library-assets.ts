/*
 * Talks to the desktop host's asset library and turns its records into entries for the page's
 * list. Reading, saving and removing go through `library()`, which throws without the bridge, and
 * `unwrap()`, which turns a refused reply into an exception, so callers see a rejected promise in
 * both cases. `entryOfRecord` is the one place where a record becomes an entry, for a full listing
 * as for a fresh save. `nodeMediaBlob` stands apart: it finds the bytes of a canvas node and needs
 * no library.
 */
import { extForMimeType, withExtension } from "../../lib/assets/names.ts";
import type { AssetReply, LibraryAssetRecord, LibraryAssetWriteInput } from "../../lib/assets/records.ts";
import { getImageBlob } from "../../project/media/image-store.ts";
import { libraryFileRef } from "../../project/media/library-files.ts";
import { downloadRemoteMedia, getMediaBlob } from "../../project/media/media-store.ts";
import { contentForHost, getCanvasAssetBlob } from "../../project/media/project-assets.ts";
import type { AssetRef } from "../../types/media.ts";
import type { AssetLibraryEntry } from "./asset-entry.ts";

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

/** An entry for the page's list, without a look at the file; nothing for kinds that the page doesn't show. */
export function entryOfRecord(record: LibraryAssetRecord): AssetLibraryEntry | undefined {
  const { assetId: id, kind, title, tags, source, note, createdAt, updatedAt, bytes, mimeType } = record;
  const assetRef = libraryFileRef(record);
  const metadata = { storageRef: assetRef };
  // Cover, content and addresses stay empty and sizes 0, because the file isn't opened here;
  // `assetRef` is what leads to it later.
  const base = { id, title, tags: tags ?? [], source, note, createdAt, updatedAt, metadata, coverUrl: "" };
  const file = { assetRef, width: 0, height: 0, bytes, mimeType };
  if (kind === "text") return { ...base, kind, data: { content: "", assetRef } };
  if (kind === "image") return { ...base, kind, data: { dataUrl: "", ...file } };
  return kind === "video" ? { ...base, kind, data: { url: "", ...file } } : undefined;
}

export type SaveToLibraryOptions = Pick<
  LibraryAssetWriteInput,
  "title" | "tags" | "source" | "note" | "assetId" | "createdAt"
>;

export async function saveToLibraryAsset(blob: Blob, options: SaveToLibraryOptions): Promise<AssetLibraryEntry> {
  const bridge = library();
  const mimeType = blob.type || "application/octet-stream";
  const bytes = await contentForHost(blob);
  // Options that are undefined are dropped, so the host gets no key for them at all.
  const given = Object.fromEntries(Object.entries(options).filter(([, value]) => value !== undefined));
  const { record } = await unwrap(
    bridge.write({
      ...(given as SaveToLibraryOptions),
      name: blob instanceof File ? blob.name : withExtension(options.title || "asset", extForMimeType(mimeType)),
      mimeType,
      bytes,
    }),
  );
  // The kind is decided by the host and known from its record alone, so this check has to come
  // after the write.
  const entry = entryOfRecord(record);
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
  // Sources are tried in order: the file reference, the page's own store, then the address in
  // `content`. An empty result falls through to the next.
  const referenced = assetRef && (await getCanvasAssetBlob(assetRef));
  if (referenced) return referenced;
  // The prefix picks the store: "image:7" gives "image" and is read by `getImageBlob`, "video:7"
  // by `getMediaBlob`. Without a known prefix `kind` is undefined and the stores are skipped.
  const [, kind] = /^(image|video|audio|file):/.exec(storageKey) ?? [];
  const stored = kind && (await (kind === "image" ? getImageBlob : getMediaBlob)(storageKey));
  if (stored) return stored;
  if (!content || content.startsWith("blob:")) return undefined;
  return downloadRemoteMedia(content).catch(() => undefined);
}

/** The whole library, newest first. */
export async function listLibraryAssets(): Promise<AssetLibraryEntry[]> {
  const { assets } = await unwrap(library().list());
  // Dates are compared as strings, so "2021" comes before "2020"; equal ones keep the host's
  // order. Records of a kind that the page doesn't show drop out in `flatMap`.
  return assets
    .toSorted((a, b) => (a.createdAt < b.createdAt ? 1 : a.createdAt > b.createdAt ? -1 : 0))
    .flatMap((record) => entryOfRecord(record) ?? []);
}

export async function removeLibraryAsset(assetId: string): Promise<void> {
  await unwrap(library().remove(assetId));
}
