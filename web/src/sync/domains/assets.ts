/*
 * Syncs the user's saved assets: through the desktop's library where its bridge exists, otherwise
 * through the page's store. For the store, arriving records are merged once to learn which media
 * to fetch, and again when they are written.
 */
import { useAssetLibraryStore } from "../../generation/library/asset-library-store.ts";
import { rehydrateAssetEntry } from "../../generation/library/rehydrate-entry.ts";
import { withDeadUrls, withoutObjectUrls } from "../addresses.ts";
import type { SyncDomain } from "../contract.ts";
import { mergeRecords, timeOf } from "../merge.ts";
import { collectMedia } from "../travel.ts";
import { libraryAssets } from "./library-assets.ts";
import { readAssets, SHOWN_KINDS } from "./saved-assets.ts";

/** The web site's own list. */
const listedAssets = (store: Pick<typeof useAssetLibraryStore, "getState"> = useAssetLibraryStore): SyncDomain => ({
  key: "assets",

  async take({ data, files }, media, say) {
    const arrived = withDeadUrls(readAssets(data.assets, SHOWN_KINDS).assets);
    say("下载缺失媒体");
    // Only a forecast for the downloads; it is not stored, since the list may change while they
    // run.
    const expected = mergeRecords(store.getState().assets, arrived, "updatedAt");
    await media.bring(collectMedia(expected), files, say);
    say("写入本地合并结果");
    const times = new Map(store.getState().assets.map(({ id, updatedAt }) => [id, timeOf(updatedAt)]));
    // Strictly later ones only: with equal times the local asset stays, and an id unknown here
    // counts as -1.
    const later = arrived.filter(({ id, updatedAt }) => timeOf(updatedAt) > (times.get(id) ?? -1));
    const shown = await Promise.all(later.map(rehydrateAssetEntry));
    // Read once more, because rehydrating has waited too and the merge must start from the current
    // list.
    const { assets, replaceAssets } = store.getState();
    replaceAssets(mergeRecords(assets, shown, "updatedAt"));
  },

  async leave(arrival) {
    const { assets } = store.getState();
    const { unread } = readAssets(arrival?.data.assets, SHOWN_KINDS);
    // What only desktops keep goes back with the rest.
    const data = { ...arrival?.data, assets: [...unread, ...withoutObjectUrls(assets)] };
    // The count leaves out the unread records that are passed along.
    return { data, media: collectMedia(data), count: assets.length };
  },
});

/** The user's saved assets, wherever they are kept. */
export function assetsDomain(server: string): SyncDomain {
  const library = window.lumavane?.libraryAssets;
  return library ? libraryAssets(library, server) : listedAssets();
}
