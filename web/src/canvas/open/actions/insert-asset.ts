/*
 * Puts an asset from the library on the canvas as a new node. An empty node is made first, because
 * its id is needed when the file is stored; then the content is read according to the asset's
 * kind, and the finished node is added in a free place. Media that already have a storage key are
 * reused under that key, while others are read as bytes and stored anew. The board is touched only
 * once the content is there, so a failed read leaves no half-made node behind.
 */
import type { AssetLibraryEntry, ImageEntry, VideoEntry } from "../../../generation/library/asset-entry.ts";
import { plainFileName } from "../../../lib/assets/names.ts";
import type { ProjectAssetSourceType } from "../../../lib/assets/records.ts";
import { loadImageMeta, resolveImageUrl } from "../../../project/media/image-store.ts";
import { getCanvasAssetBlob, storeCanvasImage, storeCanvasMedia } from "../../../project/media/project-assets.ts";
import { downloadRemoteMedia } from "../../../project/media/remote-download.ts";
import { createCanvasNode } from "../../../project/model/node-factory.ts";
import { buildImageMetadata, buildVideoMetadata } from "../../../project/model/node-metadata.ts";
import { fitSizeInBox } from "../../../project/model/node-size.ts";
import type { CanvasNode, NodeMetadata, Size } from "../../../types/canvas.ts";
import type { StoredMedia } from "../../../types/media.ts";
import { notify } from "../../../ui/controls/notify.tsx";
import { translate } from "../../../ui/i18n/runtime.ts";
import { firstCharacters } from "../../../ui/shared/format.ts";
import { measureImage } from "../../images/image-work.ts";
import { assetTarget } from "../gestures/asset-target.ts";
import { MEDIA_NODE_MAX_HEIGHT, MEDIA_NODE_MAX_WIDTH } from "../gestures/import-files.ts";
import { awaitArrival } from "../gestures/in-hand.ts";
import { selectOnly } from "../gestures/selection.ts";
import type { OpenCanvas } from "../open-canvas.ts";
import { addInFreePlace } from "../view/free-place.ts";

const TITLE_LENGTH = 32;

/** The bytes of an asset that lies outside the canvas's own media. */
async function readAsset({ data }: ImageEntry | VideoEntry): Promise<Blob> {
  // The stored copy goes first; the download is for assets without a reference or whose reference
  // yields no bytes.
  const kept = data.assetRef && (await getCanvasAssetBlob(data.assetRef));
  const blob = kept || (await downloadRemoteMedia("dataUrl" in data ? data.dataUrl : data.url));
  return blob;
}

const targetOf = (
  canvas: OpenCanvas,
  type: ProjectAssetSourceType,
  nodeId: string,
  { title, data: { assetRef } }: AssetLibraryEntry,
  blob: Blob,
) => {
  // Most titles have no extension, by which other programs know the file.
  const name = assetRef?.backend === "library-file" ? plainFileName(assetRef.relativePath) : title;
  // An empty title is passed on as no name at all.
  return assetTarget(canvas, { type, nodeId }, { name: name || undefined, mimeType: blob.type });
};

/** A medium of the page's own database is shared by all that name its key. */
async function storedPicture({ data }: ImageEntry): Promise<StoredMedia> {
  const { storageKey, assetRef, dataUrl, width, height, bytes, mimeType } = data;
  const url = await resolveImageUrl(storageKey, dataUrl);
  // A missing or zero side makes the recorded size useless, so the picture itself is measured
  // then.
  const size = width && height ? { width, height } : await loadImageMeta(url);
  return { url, storageKey, assetRef, bytes, mimeType, ...size };
}

/**
 * Gives the metadata for the node and, where one is known, its size. Text has no size of its own,
 * and neither has a video whose width or height is missing; the caller then keeps the size that
 * the node was made with. Whatever can't be read throws.
 */
async function contentOf(canvas: OpenCanvas, asset: AssetLibraryEntry, nodeId: string): Promise<[NodeMetadata, Size?]> {
  if (asset.kind === "text") {
    const { content, assetRef } = asset.data;
    // Empty content falls through to the stored file. Without a reference the result is undefined
    // and the insert fails, whereas a stored file that is itself empty still counts as text.
    const text = content || (assetRef && (await (await getCanvasAssetBlob(assetRef))?.text()));
    if (text === undefined) throw new Error("the text can't be read");
    return [{ content: text, status: "success" }];
  }
  if (asset.kind === "video") {
    const { storageKey, assetRef, url, width, height, bytes, mimeType } = asset.data;
    let stored: StoredMedia = { url, storageKey, assetRef, bytes, mimeType, width, height };
    // Only a video without a key is read and stored; with one, the recorded data are used as they
    // stand.
    if (!storageKey) {
      const film = await readAsset(asset);
      stored = await storeCanvasMedia(film, targetOf(canvas, "derived", nodeId, asset, film));
    }
    const isSized = stored.width && stored.height;
    const size =
      isSized && fitSizeInBox(stored.width ?? 0, stored.height ?? 0, MEDIA_NODE_MAX_WIDTH, MEDIA_NODE_MAX_HEIGHT);
    return [buildVideoMetadata(stored), size || undefined];
  }
  let stored: StoredMedia;
  if (asset.data.storageKey) stored = await storedPicture(asset);
  else {
    const picture = await readAsset(asset);
    // A picture that can't be measured here is still stored, just without a size handed along.
    const size = await measureImage(picture).catch(() => undefined);
    stored = await storeCanvasImage(picture, targetOf(canvas, "generated", nodeId, asset, picture), size);
  }
  return [buildImageMetadata(stored), fitSizeInBox(stored.width ?? 0, stored.height ?? 0)];
}

/**
 * A text keeps its full title and borrows up to 32 characters of its content only if the title is
 * empty. Titles of other kinds are cut to that length, and the name of the kind stands in when
 * nothing is left.
 */
const titleOf = ({ title, kind }: AssetLibraryEntry, { content = "" }: NodeMetadata): string =>
  (kind === "text" ? title || firstCharacters(content, TITLE_LENGTH) : firstCharacters(title, TITLE_LENGTH)) ||
  translate(`assets.kinds.${kind}`);

/** Makes a node of a saved asset in the middle of the view. Its file is read now, and copied to the canvas's media. */
export async function insertAsset(canvas: OpenCanvas, asset: AssetLibraryEntry): Promise<void> {
  const { board, camera } = canvas;
  const made = createCanvasNode(asset.kind, camera.centre());
  const arrival = awaitArrival(board);
  let content: [NodeMetadata, Size?];
  try {
    content = await contentOf(canvas, asset, made.id);
  } catch (error) {
    console.error("[library-assets] insert failed:", error);
    notify("error", translate("canvas.sidePanel.addFailed"));
    return;
  }
  // The default takes effect when the content came without a size, and leaves the new node's own
  // width and height.
  const [metadata, { width, height } = made] = content;
  const node: CanvasNode = {
    ...made,
    width,
    height,
    title: titleOf(asset, metadata),
    metadata: { ...made.metadata, ...metadata },
  };
  // Asked once, before the node is added, so that revealing and selecting follow the same answer.
  // A node that nobody waits for any more is still added, but view and selection stay as they are.
  const isAwaited = arrival.isAwaited();
  const placed = addInFreePlace(canvas, node, { isRevealed: isAwaited });
  if (!isAwaited) return;
  // Only a picture opens its panel at once; texts and videos are just selected.
  selectOnly(board, [placed.id], asset.kind === "image" ? placed.id : null);
  arrival.taken();
}
