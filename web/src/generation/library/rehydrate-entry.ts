/*
 * Gives stored entries addresses that work in the current page. `rehydrateAssetEntry` picks the
 * way by kind and catches what goes wrong, so one bad entry can't spoil a whole list. Entries are
 * copied, not changed in place, and text passes through untouched.
 */
import { resolveImageUrl, uploadImage } from "../../project/media/image-store.ts";
import { resolveMediaUrl } from "../../project/media/media-store.ts";
import { resolveCanvasAssetUrl } from "../../project/media/project-assets.ts";
import type { AssetLibraryEntry, ImageEntry, VideoEntry } from "./asset-entry.ts";

async function rehydrateVideo(entry: VideoEntry): Promise<VideoEntry> {
  const { storageKey, assetRef, url } = entry.data;
  // With neither a key nor a reference there is nothing to make a new address from, so the stored
  // one stays.
  if (!storageKey && !assetRef) return entry;
  const fresh = storageKey ? await resolveMediaUrl(storageKey, url) : await resolveCanvasAssetUrl(assetRef, url);
  return fresh ? { ...entry, data: { ...entry.data, url: fresh } } : entry;
}

const withPicture = (entry: ImageEntry, data: Partial<ImageEntry["data"]>, coverUrl: string): ImageEntry => ({
  ...entry,
  coverUrl,
  data: { ...entry.data, ...data },
});

async function rehydrateImage(entry: ImageEntry): Promise<ImageEntry> {
  const { coverUrl, data } = entry;
  // Only a cover that was an object URL needs replacing; any other address is still good and is
  // kept.
  const hasDeadCover = coverUrl?.startsWith("blob:");
  if (data.storageKey) {
    const dataUrl = await resolveImageUrl(data.storageKey, data.dataUrl);
    return withPicture(entry, { dataUrl }, hasDeadCover ? await resolveImageUrl(data.storageKey, coverUrl) : coverUrl);
  }
  if (data.assetRef) {
    const dataUrl = await resolveCanvasAssetUrl(data.assetRef);
    return dataUrl ? withPicture(entry, { dataUrl }, hasDeadCover ? dataUrl : coverUrl) : entry;
  }
  if (!data.dataUrl?.startsWith("data:image/")) return entry;
  // Lists of older versions carry their pictures inside.
  const { url, storageKey, bytes, mimeType } = await uploadImage(data.dataUrl);
  // The picture now lies in the image store under `storageKey`, and the entry no longer carries
  // it. An embedded cover is replaced by the address of the picture itself.
  return withPicture(
    entry,
    { dataUrl: url, storageKey, bytes, mimeType },
    coverUrl?.startsWith("data:image/") ? url : coverUrl,
  );
}

/** Object URLs die with the page: gives an entry new ones. An entry that can't be restored stays as it was stored. */
export async function rehydrateAssetEntry(entry: AssetLibraryEntry): Promise<AssetLibraryEntry> {
  try {
    // The `await` matters: without it a rejection would pass by the `catch` below.
    if (entry.kind === "video") return await rehydrateVideo(entry);
    return entry.kind === "image" ? await rehydrateImage(entry) : entry;
  } catch (error) {
    console.error("[library-assets] entry not restored:", entry.id, error);
    return entry;
  }
}
