/*
 * Turns a canvas node into an entry of the asset library. The node's type picks a kind, its
 * content is checked, and a title is worked out before the path splits. Without
 * `window.lumavane.libraryAssets` the entry is built from the node's metadata; with it, the
 * content is gathered into a blob and `saveToLibraryAsset` gives the entry. Both paths end in the
 * same store's `addAsset` and the same success notice.
 */
import type { NewAssetLibraryEntry } from "../../../generation/library/asset-entry.ts";
import { useAssetLibraryStore } from "../../../generation/library/asset-library-store.ts";
import { nodeMediaBlob, saveToLibraryAsset } from "../../../generation/library/library-assets.ts";
import { getDataUrlByteSize } from "../../../generation/shared/files.ts";
import { MENTION_PATTERN } from "../../../project/graph/mention-tokens.ts";
import { typedPromptOf } from "../../../project/model/node-metadata.ts";
import type { CanvasNode } from "../../../types/canvas.ts";
import { notify } from "../../../ui/controls/notify.tsx";
import { type MessageKey, translate } from "../../../ui/i18n/runtime.ts";
import { firstCharacters } from "../../../ui/shared/format.ts";

const SOURCE = "Canvas";
const TITLE_LENGTH = 24;

/**
 * `untitled` is the last resort for a title, `empty` the error shown when the node has nothing to
 * save.
 */
interface Kind {
  kind: "text" | "video" | "image";
  untitled: MessageKey;
  empty: MessageKey;
}
const TEXT: Kind = {
  kind: "text",
  untitled: "canvas.projectPage.canvasText",
  empty: "canvas.projectPage.noTextToSave",
};
const VIDEO: Kind = {
  kind: "video",
  untitled: "canvas.projectPage.canvasVideo",
  empty: "canvas.projectPage.noVideoToSave",
};
const IMAGE: Kind = {
  kind: "image",
  untitled: "canvas.projectPage.canvasImage",
  empty: "canvas.projectPage.noImageToSave",
};
/**
 * Every type but text and video counts as an image. The constants themselves are returned, so
 * callers can compare with `=== TEXT`.
 */
const kindOf = ({ type }: CanvasNode): Kind => (type === "text" ? TEXT : type === "video" ? VIDEO : IMAGE);

/** The node's entry for a library that the page keeps itself. */
function entryOf(node: CanvasNode, { kind }: Kind, title: string, content: string): NewAssetLibraryEntry {
  const { storageKey, assetRef, prompt, naturalWidth, naturalHeight, bytes, mimeType } = node.metadata;
  const base = { title, tags: [], source: SOURCE };
  if (kind === "text") {
    return { ...base, kind, coverUrl: "", data: { content }, metadata: { source: "canvas", nodeId: node.id } };
  }
  const metadata = { source: "canvas", nodeId: node.id, prompt };
  // Without an `assetRef` the key is left out altogether rather than set to undefined.
  const place = { storageKey, ...(assetRef && { assetRef }) };
  if (kind === "video") {
    const { width, height } = node;
    // A video takes the node's size on the canvas, where an image prefers its natural size.
    const data = { url: content, ...place, width, height, bytes: bytes ?? 0, mimeType: mimeType || "video/mp4" };
    return { ...base, kind, coverUrl: "", data, metadata };
  }
  // With a storage key `dataUrl` stays empty, though the content still serves as the cover. Zero
  // counts as missing here: a natural width of 0 gives way to the node's width.
  const data = {
    dataUrl: storageKey ? "" : content,
    ...place,
    width: naturalWidth || node.width,
    height: naturalHeight || node.height,
    bytes: bytes || getDataUrlByteSize(content),
    mimeType: mimeType || "image/png",
  };
  return { ...base, kind, coverUrl: content, data, metadata };
}

/** Adds what the node shows to the user's assets. */
export async function saveNodeToLibrary(node: CanvasNode): Promise<void> {
  const kind = kindOf(node);
  // Text of nothing but spaces counts as empty.
  const content = kind === TEXT ? (node.metadata.content ?? "").trim() : (node.metadata.content ?? "");
  if (!content) {
    notify("error", translate(kind.empty));
    return;
  }
  const { addAsset } = useAssetLibraryStore.getState();
  // Mentions go before the title is cut, so they use up none of its length. A prompt made only of
  // mentions leaves "", and the node's own title is tried next.
  const words = typedPromptOf(node.metadata).replace(MENTION_PATTERN, "").trim();
  const title = firstCharacters(words, TITLE_LENGTH) || node.title.trim() || translate(kind.untitled);
  if (!window.lumavane?.libraryAssets) addAsset(entryOf(node, kind, title, content));
  else {
    const blob = kind === TEXT ? new Blob([content], { type: "text/markdown" }) : await nodeMediaBlob(node.metadata);
    if (!blob) {
      notify("error", translate(kind.empty));
      return;
    }
    // A failed save returns from the catch, so the success notice below is not shown.
    try {
      addAsset(await saveToLibraryAsset(blob, { title, source: SOURCE }));
    } catch (error) {
      console.error("[library-assets] save failed:", error);
      notify("error", translate("canvas.sidePanel.addFailed"));
      return;
    }
  }
  notify("success", translate("common.addedToAssets"));
}
