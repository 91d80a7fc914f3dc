import type { CanvasNode, ImageItem, NodeMetadata } from "../../types/canvas.ts";
import { fitSizeInBox, resizeAboutCentre } from "./node-size.ts";

export const mediaOf = (item: ImageItem): NodeMetadata => ({
  content: item.content,
  storageKey: item.storageKey,
  assetRef: item.assetRef,
  naturalWidth: item.naturalWidth,
  naturalHeight: item.naturalHeight,
  bytes: item.bytes,
  mimeType: item.mimeType,
});

/** The size of a node that shows the picture where another one was. */
export function sizeFor({ width, height }: CanvasNode, { naturalWidth, naturalHeight }: ImageItem) {
  const side = Math.max(width, height);
  return naturalWidth && naturalHeight ? fitSizeInBox(naturalWidth, naturalHeight, side, side) : { width, height };
}

export function showItem(node: CanvasNode, item: ImageItem): CanvasNode {
  const shown = { ...node, metadata: { ...node.metadata, ...mediaOf(item), primaryImageId: item.id } };
  return shown.metadata.freeResize ? shown : resizeAboutCentre(shown, sizeFor(node, item));
}

/** The node with another entry of its stack as its face. An entry without content changes nothing. */
export function withPrimaryItem(node: CanvasNode, itemId: string): CanvasNode {
  const { texts, images } = node.metadata;
  const text = texts?.find((item) => item.id === itemId);
  if (text?.content) {
    return { ...node, metadata: { ...node.metadata, content: text.content, primaryTextId: itemId } };
  }
  const image = images?.find((item) => item.id === itemId);
  return image?.content ? showItem(node, image) : node;
}
