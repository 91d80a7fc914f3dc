import type { AssetLibraryEntry, VideoEntry } from "../../generation/library/asset-entry.ts";
import type { LibraryAssetRecord } from "../../lib/assets/records.ts";
import { type Fields, isFields, listOf, number, oneOf, text } from "../../lib/fields.ts";
import { isNestedTooDeep } from "../../project/model/nesting.ts";
import { collectMedia, type Medium } from "../travel.ts";
import { idOf } from "../versions.ts";

/** Kept in the library's folder, though no list of the page shows it. */
export type OtherAsset = Omit<VideoEntry, "kind"> & { kind: "audio" | "other" };
/** A saved asset as it travels. */
export type SavedAsset = AssetLibraryEntry | OtherAsset;

export const SHOWN_KINDS = ["image", "video", "text"] as const satisfies readonly AssetLibraryEntry["kind"][];
export const OTHER_KINDS = ["audio", "other"] as const satisfies readonly OtherAsset["kind"][];

function readFile(data: Fields, kind: SavedAsset["kind"]): Fields {
  const address = kind === "image" ? "dataUrl" : "url";
  return {
    ...data,
    [address]: text(data[address]) ?? "",
    storageKey: text(data.storageKey),
    width: number(data.width) ?? 0,
    height: number(data.height) ?? 0,
    bytes: number(data.bytes) ?? 0,
    mimeType: text(data.mimeType) ?? "",
  };
}

function readAsset(value: unknown, kinds: readonly SavedAsset["kind"][]): Fields | undefined {
  if (!isFields(value) || isNestedTooDeep(value)) return undefined;
  const [id, kind, data] = [text(value.id), oneOf(...kinds)(value.kind), value.data];
  if (!id || !kind || !isFields(data)) return undefined;
  return {
    ...value,
    title: text(value.title) ?? "",
    tags: listOf(text)(value.tags) ?? [],
    source: text(value.source),
    note: text(value.note),
    coverUrl: text(value.coverUrl) ?? "",
    metadata: isFields(value.metadata) ? value.metadata : undefined,
    createdAt: text(value.createdAt) ?? "",
    updatedAt: text(value.updatedAt) ?? "",
    data: kind === "text" ? { ...data, content: text(data.content) ?? "" } : readFile(data, kind),
  };
}

/** One list of a manifest. What isn't of these kinds, or damaged, goes back as it came. */
export function readAssets<K extends SavedAsset["kind"]>(list: unknown, kinds: readonly K[]) {
  const assets: Extract<SavedAsset, { kind: K }>[] = [];
  const unread: unknown[] = [];
  for (const value of Array.isArray(list) ? list : []) {
    const asset = readAsset(value, kinds);
    if (asset) assets.push(asset as unknown as (typeof assets)[number]);
    else unread.push(value);
  }
  return { assets, unread };
}

/** The file of an asset; nothing for texts, and for pictures that only have an address. */
export const fileMedium = ({ data }: SavedAsset): Medium | undefined => collectMedia(data)[0];

const PREFIXES = { image: "image", video: "video", audio: "audio", text: "file", other: "file" } as const;
/** As long as those of the page's own database. */
const KEY_LENGTH = 21;

/** Every machine gives the same file the same key, and a changed one another. */
const keyOfFile = ({ kind, assetId, sha256 }: LibraryAssetRecord): string =>
  `${PREFIXES[kind]}:${idOf("library", assetId, sha256).slice(0, KEY_LENGTH)}`;

/** A file of the library in the form that the web site reads. The content of a text stands in its record. */
export function assetOfRecord(record: LibraryAssetRecord, content?: string): SavedAsset {
  const { assetId: id, kind, title, tags, source, note, createdAt, updatedAt, bytes, mimeType, originalName } = record;
  const base = { id, title, tags: tags ?? [], source, note, createdAt, updatedAt, metadata: { originalName } };
  if (content !== undefined) return { ...base, kind: "text", coverUrl: "", data: { content } };
  const storageKey = keyOfFile(record);
  const file = { storageKey, width: 0, height: 0, bytes, mimeType };
  if (kind === "image") return { ...base, kind, coverUrl: storageKey, data: { dataUrl: storageKey, ...file } };
  return { ...base, kind: kind === "text" ? "other" : kind, coverUrl: "", data: { url: storageKey, ...file } };
}
