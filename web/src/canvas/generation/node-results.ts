import { buildAudioMetadata, buildImageMetadata, buildVideoMetadata } from "../../project/model/node-metadata.ts";
import { fitSizeInBox, resizeAboutCentre } from "../../project/model/node-size.ts";
import { NODE_TYPE_DEFAULTS } from "../../project/model/node-types.ts";
import type { CanvasNode, ImageItem, NodeMetadata, NodeStatus } from "../../types/canvas.ts";
import type { StoredMedia } from "../../types/media.ts";
import { closeItems } from "../open/unfinished-runs.ts";

const FILM_BOX = 420;
/** A new medium has a place of its own: nothing of the former one's may stay beside it. */
const NO_PLACE: NodeMetadata = { storageKey: undefined, assetRef: undefined, errorDetails: undefined };

export const waitingPicture = (id: string): ImageItem => ({
  id,
  status: "loading",
  content: "",
  naturalWidth: 0,
  naturalHeight: 0,
  bytes: 0,
  mimeType: "",
});

const finishedPicture = (id: string, stored: StoredMedia): ImageItem => {
  const { content = "", storageKey, assetRef } = buildImageMetadata(stored);
  return {
    id,
    status: "success",
    content,
    ...(storageKey && { storageKey }),
    ...(assetRef && { assetRef }),
    naturalWidth: stored.width ?? 0,
    naturalHeight: stored.height ?? 0,
    bytes: stored.bytes,
    mimeType: stored.mimeType,
  };
};

/** The picture in its place; nothing when that place was deleted meanwhile. */
function withItem({ images = [] }: NodeMetadata, item: ImageItem): ImageItem[] | undefined {
  if (images.length === 0) return [item];
  const isThere = images.some(({ id }) => id === item.id);
  return isThere ? images.map((one) => (one.id === item.id ? item : one)) : undefined;
}

/** A node at rest, unless something else is still being made for it. What it held before stays. */
export function settleNode(node: CanvasNode, errorDetails?: string): CanvasNode {
  const { images, content } = node.metadata;
  const isWaiting = images?.some(({ status }) => status === "loading");
  const status: NodeStatus = isWaiting ? "loading" : content ? "success" : "error";
  return {
    ...node,
    metadata: { ...node.metadata, status, errorDetails: status === "error" ? errorDetails : undefined },
  };
}

/** Puts one finished picture into its place. The first one is also what the node itself shows, in its shape. */
export function showPicture(node: CanvasNode, itemId: string, stored: StoredMedia): CanvasNode {
  const images = withItem(node.metadata, finishedPicture(itemId, stored));
  if (!images) return node;
  const { status, primaryImageId, content } = node.metadata;
  // Stopped meanwhile, the node is at rest, and what has arrived all the same stays.
  const now: NodeStatus = status === "loading" ? status : "success";
  if (primaryImageId && content) return { ...node, metadata: { ...node.metadata, images, status: now } };
  const { width, height } = NODE_TYPE_DEFAULTS.image;
  const shown = { ...NO_PLACE, ...buildImageMetadata(stored), images, primaryImageId: itemId, status: now };
  const size = fitSizeInBox(stored.width || width, stored.height || height, width, height);
  return resizeAboutCentre({ ...node, metadata: { ...node.metadata, ...shown } }, size);
}

/** Puts a picture that was made anew in the place of a failed one. */
export function replacePicture(
  node: CanvasNode,
  itemId: string,
  stored: StoredMedia,
  isWholeNode: boolean,
): CanvasNode {
  const images = withItem(node.metadata, finishedPicture(itemId, stored));
  if (!images) return node;
  if (!isWholeNode && node.metadata.content) return settleNode({ ...node, metadata: { ...node.metadata, images } });
  const own = { ...NO_PLACE, ...buildImageMetadata(stored), images, primaryImageId: itemId };
  const shown = settleNode({ ...node, type: "image", metadata: { ...node.metadata, ...own } });
  const [width, height] = [stored.width || node.width, stored.height || node.height];
  if (isWholeNode) {
    const box = NODE_TYPE_DEFAULTS.image;
    return { ...shown, ...fitSizeInBox(width, height, box.width, box.height) };
  }
  const side = Math.max(node.width, node.height);
  return node.metadata.freeResize ? shown : resizeAboutCentre(shown, fitSizeInBox(width, height, side, side));
}

export function showFilm(node: CanvasNode, stored: StoredMedia): CanvasNode {
  const size = fitSizeInBox(stored.width || node.width, stored.height || node.height, FILM_BOX, FILM_BOX);
  const metadata = { ...node.metadata, ...NO_PLACE, ...buildVideoMetadata(stored) };
  return resizeAboutCentre({ ...node, metadata }, size);
}

export const showSound = (node: CanvasNode, stored: StoredMedia): CanvasNode => ({
  ...node,
  metadata: { ...node.metadata, ...NO_PLACE, ...buildAudioMetadata(stored) },
});

/** Marks one picture as failed; the node stays as it is. */
export const failPicture = (node: CanvasNode, itemId: string, errorDetails: string): CanvasNode => ({
  ...node,
  metadata: {
    ...node.metadata,
    images: node.metadata.images?.map((item) =>
      item.id === itemId ? { ...item, status: "error", errorDetails } : item,
    ),
  },
});

/** Ends a node whose whole generation failed. */
export const failNode = (node: CanvasNode, errorDetails: string): CanvasNode =>
  settleNode({ ...node, metadata: closeItems(node.metadata, errorDetails) }, errorDetails);
