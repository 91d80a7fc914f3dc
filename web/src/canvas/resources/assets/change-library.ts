/*
 * Adds files to the user's asset library and removes entries from it, telling the outcome through
 * notices. Where the host window offers a library, files are saved and removed there; otherwise
 * pictures and films go to the media stores of the project. In both cases the asset store is
 * changed last, after the slower step has succeeded, so that it doesn't list what failed to save.
 */
import type { AssetLibraryEntry, NewAssetLibraryEntry } from "../../../generation/library/asset-entry.ts";
import { useAssetLibraryStore } from "../../../generation/library/asset-library-store.ts";
import { refreshLibrary } from "../../../generation/library/follow-library.ts";
import { removeLibraryAsset, saveToLibraryAsset } from "../../../generation/library/library-assets.ts";
import { composed } from "../../../lib/composed.ts";
import { uploadImage } from "../../../project/media/image-store.ts";
import { uploadMedia } from "../../../project/media/media-store.ts";
import { confirm } from "../../../ui/controls/confirm.tsx";
import { dismissNotice, notify } from "../../../ui/controls/notify.tsx";
import { translate } from "../../../ui/i18n/runtime.ts";
import { measureImage } from "../../images/image-work.ts";
import { isPicture, tellNotShown } from "../../images/not-shown.ts";

const hasHostLibrary = () => window.lumavane?.libraryAssets !== undefined;

/**
 * Undefined means that the file is neither a picture nor a video and is to be passed over.
 */
const kindOf = (file: File): "image" | "video" | undefined =>
  isPicture(file) ? "image" : file.type.startsWith("video/") ? "video" : undefined;

/**
 * Stores the file and returns the entry for it, without adding that entry to the asset store; the
 * caller does so.
 */
async function entryOf(file: File, kind: "image" | "video"): Promise<NewAssetLibraryEntry> {
  const title = composed(file.name) || translate(`assets.kinds.${kind}`);
  // The host makes the whole entry, so the uploads below are not reached.
  if (hasHostLibrary()) return saveToLibraryAsset(file, { title, source: "Upload" });
  const base = { title, tags: [] };
  if (kind === "image") {
    // A size that the upload doesn't report is kept as 0.
    const { url, storageKey, width = 0, height = 0, bytes, mimeType } = await uploadImage(file);
    return { ...base, kind, coverUrl: url, data: { dataUrl: url, storageKey, width, height, bytes, mimeType } };
  }
  const { url, storageKey, width = 0, height = 0, bytes, mimeType } = await uploadMedia(file, "video");
  return { ...base, kind, coverUrl: "", data: { url, storageKey, width, height, bytes, mimeType } };
}

/** Saves pictures and films among the user's assets, one after the other. */
export async function addToLibrary(files: readonly File[]): Promise<void> {
  if (files.length === 0) return;
  // The shared key lets the final notice take the place of the loading one, which has no end of
  // its own.
  const notice = { key: "add-assets" };
  notify("loading", translate("canvas.sidePanel.addingAssets"), { ...notice, duration: 0 });
  const notShown: string[] = [];
  let count = 0;
  try {
    for (const file of files) {
      const kind = kindOf(file);
      if (!kind) continue;
      // Films are taken as they are. A picture must first be measured; a failure there counts as
      // not showable and doesn't stop the remaining files.
      const isShown = kind === "video" || (await measureImage(file).catch(() => undefined));
      if (isShown) {
        useAssetLibraryStore.getState().addAsset(await entryOf(file, kind));
        count += 1;
      } else notShown.push(composed(file.name));
    }
  } catch (error) {
    // Reached when storing a file fails. Files added before it stay in the library, and those
    // after it are not tried.
    console.error("[library-assets] add failed:", error);
    notify("error", translate("canvas.sidePanel.addFailed"), notice);
    return;
  }
  if (count > 0) notify("success", translate("canvas.sidePanel.addedAssets", { count }), notice);
  else dismissNotice(notice.key);
  tellNotShown(notShown);
  // Whatever is in neither count was passed over for its kind. With a good picture, a broken one
  // and a sound file that is 1 + 1 < 3, so the warning appears.
  if (count + notShown.length < files.length) notify("warning", translate("canvas.sidePanel.mediaOnly"));
}

export async function askAndRemoveAsset({ id, title }: AssetLibraryEntry): Promise<void> {
  // Nothing is touched until the user agrees.
  const isSure = await confirm({
    title: translate("canvas.sidePanel.removeAssetTitle"),
    description: title,
    confirmText: translate("canvas.sidePanel.remove"),
    danger: true,
  });
  if (!isSure) return;
  if (hasHostLibrary()) {
    try {
      // The host goes first: if it fails, the entry stays in the store and the list still shows
      // what exists.
      await removeLibraryAsset(id);
    } catch (error) {
      console.error("[library-assets] remove failed:", error);
      notify("error", translate("canvas.sidePanel.assetRemoveFailed"));
      return;
    }
    // A list that was asked for before would bring it back.
    void refreshLibrary().catch(() => undefined);
  }
  useAssetLibraryStore.getState().removeAsset(id);
  notify("success", translate("canvas.sidePanel.assetRemoved"));
}
