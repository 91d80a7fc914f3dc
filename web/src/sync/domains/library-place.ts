import { extForMimeType } from "../../lib/assets/names.ts";
import type { AssetReply, LibraryAssetRecord, LibraryAssetWriteInput } from "../../lib/assets/records.ts";
import type { LumavaneBridge } from "../../lib/desktop/types.ts";
import { text } from "../../lib/fields.ts";
import { libraryFileRef } from "../../project/media/library-files.ts";
import type { MediaPlace } from "../contract.ts";
import { timeOf } from "../merge.ts";
import type { Medium } from "../travel.ts";
import { fileMedium, type SavedAsset } from "./saved-assets.ts";

export type LibraryBridge = Pick<LumavaneBridge["libraryAssets"], "list" | "read" | "stat" | "write">;

export async function unwrap<T>(reply: Promise<AssetReply<T>>): Promise<T> {
  const answer = await reply;
  if (!answer.ok) throw new Error(answer.error);
  return answer.value;
}

/** The same id as elsewhere, and the same name, which gives the file the same path. */
export function inputOf(asset: SavedAsset, mimeType: string): Omit<LibraryAssetWriteInput, "bytes"> {
  const { id, title, tags, source, note, metadata, createdAt, updatedAt } = asset;
  const name = text(metadata?.originalName) || `${title || "asset"}.${extForMimeType(mimeType)}`;
  const given = { ...(source && { source }), ...(note && { note }) };
  return { name, mimeType, title, tags, ...given, assetId: id, createdAt, updatedAt };
}

/** The library's folder, for one sync. */
export function openLibrary(library: LibraryBridge) {
  let records = new Map<string, LibraryAssetRecord>();
  /** By the key under which a file travels. Assets that were saved twice share it. */
  const named = new Map<string, SavedAsset[]>();

  const isHere = ({ id, updatedAt }: SavedAsset): boolean => {
    const record = records.get(id);
    return record !== undefined && timeOf(record.updatedAt) >= timeOf(updatedAt);
  };
  /** The file of an asset; null when it is missing, or when another machine has a later one. */
  async function fileOf(asset: SavedAsset): Promise<LibraryAssetRecord | null> {
    const record = records.get(asset.id);
    if (!record || !isHere(asset)) return null;
    const reply = await library.stat({ ref: libraryFileRef(record) });
    return reply.ok && reply.value.status === "ready" ? reply.value.record : null;
  }
  const filesOf = (key: string) => Promise.all((named.get(key) ?? []).map(fileOf));

  const place: MediaPlace = {
    // What the page's own database holds belongs to none of these assets.
    keeps: () => true,
    async find({ key }) {
      const files = await filesOf(key);
      return files.includes(null) ? null : (files[0] ?? null);
    },
    async source({ key }) {
      const file = (await filesOf(key)).find((one) => one !== null);
      return file ? { kind: "library", ref: libraryFileRef(file) } : null;
    },
    async receive(client, { path, bytes, sha256, mimeType }, { key }) {
      for (const asset of named.get(key) ?? []) {
        if (await fileOf(asset)) continue;
        const type = (asset.kind !== "text" && asset.data.mimeType) || mimeType;
        const target = { kind: "library", asset: inputOf(asset, type) } as const;
        const { state } = await client.get(path, target, { bytes, sha256 });
        if (state !== "done") return state;
      }
      return "done";
    },
  };

  return {
    place,
    isHere,
    fileOf,
    /** Says whose files the media are that come or go next, and names them. */
    name(assets: readonly SavedAsset[]): Medium[] {
      named.clear();
      const media = new Map<string, Medium>();
      for (const asset of assets) {
        const medium = fileMedium(asset);
        if (!medium) continue;
        media.set(medium.key, medium);
        named.set(medium.key, [...(named.get(medium.key) ?? []), asset]);
      }
      return [...media.values()];
    },
    async look(): Promise<LibraryAssetRecord[]> {
      const { assets } = await unwrap(library.list());
      records = new Map(assets.map((record) => [record.assetId, record]));
      return assets;
    },
  };
}
