import type { LibraryAssetRecord } from "../../lib/assets/records.ts";
import { fileBlob } from "../../project/media/file-url-cache.ts";
import { libraryFileRef } from "../../project/media/library-files.ts";
import { downloadRemoteMedia } from "../../project/media/remote-download.ts";
import type { Arrival, SyncDomain } from "../contract.ts";
import { mergeRecords, timeOf } from "../merge.ts";
import { collectMedia } from "../travel.ts";
import { inputOf, type LibraryBridge, openLibrary, unwrap } from "./library-place.ts";
import { assetOfRecord, fileMedium, OTHER_KINDS, readAssets, type SavedAsset, SHOWN_KINDS } from "./saved-assets.ts";

/** Longer ones travel as files: a manifest is read as a whole. */
const TEXT_LIMIT = 1024 * 1024;

/** What has no file on the server: a text stands in its record, and some pictures only have an address. */
async function contentOf(asset: SavedAsset, server: string): Promise<Blob | undefined> {
  if (asset.kind === "text") return new Blob([asset.data.content], { type: "text/markdown" });
  const address = asset.kind === "image" ? asset.data.dataUrl : asset.data.url;
  return /^(?:data:image\/|https?:)/.test(address)
    ? downloadRemoteMedia(address, undefined, server).catch(() => undefined)
    : undefined;
}

/** Installations that know `assets` alone drop the second list. It is full again once a desktop has written. */
function readManifest(arrival: Arrival | null) {
  const shown = readAssets(arrival?.data.assets, SHOWN_KINDS);
  const others = readAssets(arrival?.data.otherAssets, OTHER_KINDS);
  return { arrived: [...shown.assets, ...others.assets] as SavedAsset[], shown, others };
}

/** On the desktop, saved assets are files. They come and go in the form in which the web site keeps them. */
export function libraryAssets(bridge: LibraryBridge, server: string): SyncDomain {
  const library = openLibrary(bridge);

  async function travelling(record: LibraryAssetRecord): Promise<SavedAsset[]> {
    if (record.kind !== "text" || record.bytes > TEXT_LIMIT) return [assetOfRecord(record)];
    const reply = await bridge.read({ ref: libraryFileRef(record) });
    // Somebody may have deleted the file by hand.
    if (!reply.ok) return [];
    try {
      return [
        assetOfRecord(
          record,
          new TextDecoder("utf-8", { fatal: true }).decode(await fileBlob(reply.value).arrayBuffer()),
        ),
      ];
    } catch {
      // Of another encoding, it can only travel as the file that it is.
      return [assetOfRecord(record)];
    }
  }

  return {
    key: "assets",
    places: [library.place],

    async take(arrival, media, say) {
      const here = new Map((await library.look()).map((record) => [record.assetId, record]));
      const isOlder = ({ id, updatedAt }: SavedAsset) => timeOf(updatedAt) < timeOf(here.get(id)?.updatedAt);
      const wanted = readManifest(arrival).arrived.filter((asset) => !isOlder(asset));
      say("下载缺失媒体");
      await media.bring(library.name(wanted), arrival.files, say);
      say("写入本地合并结果");
      for (const asset of wanted) {
        if (fileMedium(asset) || (await library.fileOf(asset))) continue;
        const content = await contentOf(asset, server);
        if (!content) continue;
        const bytes = new Uint8Array(await content.arrayBuffer());
        await unwrap(bridge.write({ ...inputOf(asset, content.type), bytes }));
      }
    },

    async leave(arrival) {
      const { arrived, shown, others } = readManifest(arrival);
      const times = new Map(arrived.map(({ id, updatedAt }) => [id, timeOf(updatedAt)]));
      const own: SavedAsset[] = [];
      for (const record of await library.look()) {
        // The same version stays as it stands there, under the key that its file has on the server.
        const isThere = (times.get(record.assetId) ?? -1) >= timeOf(record.updatedAt);
        if (!isThere) own.push(...(await travelling(record)));
      }
      const merged = mergeRecords(arrived, own, "updatedAt");
      library.name(merged.filter(library.isHere));
      const assets = merged.filter(({ kind }) => SHOWN_KINDS.some((one) => one === kind));
      const otherAssets = merged.filter((asset) => !assets.includes(asset));
      const data = {
        ...arrival?.data,
        assets: [...shown.unread, ...assets],
        otherAssets: [...others.unread, ...otherAssets],
      };
      return { data, media: collectMedia(data), count: assets.length };
    },
  };
}
