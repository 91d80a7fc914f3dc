import type { CanvasNode, ImageItem, NodeMetadata, NodeStatus, Size, TextItem } from "../../types/canvas.ts";
import type { StoredMedia } from "../../types/media.ts";
import { buildAudioMetadata, buildImageMetadata, buildVideoMetadata } from "./node-metadata.ts";
import { fitSizeInBox, resizeAboutCentre } from "./node-size.ts";
import { NODE_TYPE_DEFAULTS } from "./node-types.ts";

/** A new film is no wider and no higher, whoever brings it. */
export const FILM_BOX = 420;
/** A new medium has a place of its own: nothing of the former one's may stay beside it. */
const NO_PLACE: NodeMetadata = { storageKey: undefined, assetRef: undefined, errorDetails: undefined };

const equal = (a: unknown, b: unknown): boolean => a === b || JSON.stringify(a) === JSON.stringify(b);

/** The same record when nothing would change; a field without a value is taken away. */
export function patched<T extends object>(before: T, patch: Partial<T>): T {
  const fields = Object.keys(patch) as (keyof T)[];
  if (fields.every((field) => equal(before[field], patch[field]))) return before;
  const after = { ...before, ...patch };
  for (const field of fields) if (after[field] === undefined) delete after[field];
  return after;
}

export const withMetadata = (node: CanvasNode, patch: NodeMetadata): CanvasNode => {
  const metadata = patched(node.metadata, patch);
  return metadata === node.metadata ? node : { ...node, metadata };
};

/** A node at rest, unless something else is still being made for it. What it held before stays. */
export function settleNode(node: CanvasNode, errorDetails?: string): CanvasNode {
  const { images, content } = node.metadata;
  const isWaiting = images?.some(({ status }) => status === "loading");
  const status: NodeStatus = isWaiting ? "loading" : content ? "success" : "error";
  return withMetadata(node, { status, errorDetails: status === "error" ? errorDetails : undefined });
}

const failLoading = <T extends ImageItem | TextItem>(items: T[], errorDetails: string): T[] =>
  items.map((item) => (item.status === "loading" ? { ...item, status: "error", errorDetails } : item));

/** Marks the pictures and texts that nobody works on any more as failed. */
export function closeItems(metadata: NodeMetadata, errorDetails: string): NodeMetadata {
  return {
    ...metadata,
    ...(metadata.images && { images: failLoading(metadata.images, errorDetails) }),
    ...(metadata.texts && { texts: failLoading(metadata.texts, errorDetails) }),
  };
}

/** Ends a node whose whole generation failed. */
export const failNode = (node: CanvasNode, errorDetails: string): CanvasNode =>
  settleNode({ ...node, metadata: closeItems(node.metadata, errorDetails) }, errorDetails);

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

/** Marks one picture as failed; the node stays as it is. */
export const failPicture = (node: CanvasNode, itemId: string, errorDetails: string): CanvasNode =>
  withMetadata(node, {
    images: node.metadata.images?.map((item) =>
      item.id === itemId ? { ...item, status: "error", errorDetails } : item,
    ),
  });

/** Puts a picture into its place; as the `face` of its node it is also what that shows. */
function putPicture(node: CanvasNode, itemId: string, stored: StoredMedia, isFace: boolean): CanvasNode {
  const { images = [] } = node.metadata;
  const item = finishedPicture(itemId, stored);
  const isThere = images.some(({ id }) => id === itemId);
  return withMetadata(node, {
    images: isThere ? images.map((one) => (one.id === itemId ? item : one)) : [...images, item],
    ...(isFace && { ...NO_PLACE, ...buildImageMetadata(stored), primaryImageId: itemId }),
  });
}

/** The picture was taken out of its stack, or the user has put a file into the node, which has no stack any more. */
const isPlaceDeleted = ({ id: nodeId, metadata: { images = [], content } }: CanvasNode, itemId: string): boolean =>
  images.length > 0 ? images.every(({ id }) => id !== itemId) : Boolean(content) && itemId !== nodeId;

/** Puts one finished picture into its place. The first one is also what the node itself shows, in its shape. */
export function showPicture(
  node: CanvasNode,
  itemId: string,
  stored: StoredMedia,
  { width, height }: Size = NODE_TYPE_DEFAULTS.image,
): CanvasNode {
  if (isPlaceDeleted(node, itemId)) return node;
  const { status, primaryImageId, content } = node.metadata;
  const isFirst = !primaryImageId || !content;
  // Stopped meanwhile, the node is at rest, and what has arrived all the same stays.
  const now: NodeStatus = status === "loading" ? status : "success";
  const shown = withMetadata(putPicture(node, itemId, stored, isFirst), { status: now });
  const size = fitSizeInBox(stored.width || width, stored.height || height, width, height);
  return isFirst ? resizeAboutCentre(shown, size) : shown;
}

/** Puts a picture that was made anew in the place of a failed one. */
export function replacePicture(
  node: CanvasNode,
  itemId: string,
  stored: StoredMedia,
  isWholeNode: boolean,
): CanvasNode {
  if (isPlaceDeleted(node, itemId)) return node;
  const isFace = isWholeNode || !node.metadata.content;
  const settled = settleNode(putPicture(node, itemId, stored, isFace));
  if (!isFace) return settled;
  const shown = { ...settled, type: "image" };
  const [width, height] = [stored.width || node.width, stored.height || node.height];
  if (isWholeNode) {
    const box = NODE_TYPE_DEFAULTS.image;
    return { ...shown, ...fitSizeInBox(width, height, box.width, box.height) };
  }
  const side = Math.max(node.width, node.height);
  return node.metadata.freeResize ? shown : resizeAboutCentre(shown, fitSizeInBox(width, height, side, side));
}

/** Puts the picture of a long task into its place. Its node was there all the time and may have been given a size. */
export function deliverPicture(node: CanvasNode, itemId: string | undefined, stored: StoredMedia): CanvasNode {
  const { primaryImageId, content, freeResize } = node.metadata;
  const id = itemId ?? primaryImageId ?? node.id;
  // The one that it was to show may have been deleted, and the next in turn is still waited for.
  const shown = putPicture(node, id, stored, !content || !primaryImageId || primaryImageId === id);
  if (content || freeResize || !stored.width || !stored.height) return shown;
  return resizeAboutCentre(shown, fitSizeInBox(stored.width, stored.height, node.width, node.height));
}

/** The film of a long task leaves the node's size; one that the page waited for brings its own. */
export const deliverFilm = (node: CanvasNode, stored: StoredMedia): CanvasNode =>
  withMetadata(node, { ...NO_PLACE, ...buildVideoMetadata(stored) });

export const showFilm = (node: CanvasNode, stored: StoredMedia): CanvasNode =>
  resizeAboutCentre(
    deliverFilm(node, stored),
    fitSizeInBox(stored.width || node.width, stored.height || node.height, FILM_BOX, FILM_BOX),
  );

export const showSound = (node: CanvasNode, stored: StoredMedia): CanvasNode =>
  withMetadata(node, { ...NO_PLACE, ...buildAudioMetadata(stored) });

export const waitingText = (id: string): TextItem => ({ id, status: "loading", content: "" });

/** Changes one of the texts; the node itself shows its primary one. */
export function showText(node: CanvasNode, item: TextItem): CanvasNode {
  const { texts = [], primaryTextId, content } = node.metadata;
  return withMetadata(node, {
    content: primaryTextId === item.id ? item.content : content,
    texts: texts.map((one) => (one.id === item.id ? item : one)),
  });
}

/** What is written into a text node is also the text of the alternative that it shows. */
export function withText(metadata: NodeMetadata, content: string): NodeMetadata {
  const { texts, primaryTextId } = metadata;
  const shown = texts?.find((item) => item.id === primaryTextId) ?? texts?.[0];
  return {
    ...metadata,
    content,
    ...(texts && { texts: texts.map((item) => (item === shown ? { ...item, content } : item)) }),
  };
}

/** One text in the place of all that the node had. */
export const replaceText = (node: CanvasNode, content: string): CanvasNode =>
  withMetadata(node, { content, texts: undefined, primaryTextId: undefined });

/** Ends a node of texts, which keeps those that were written. */
export function closeTexts(node: CanvasNode, errorDetails: string): CanvasNode {
  const texts = (node.metadata.texts ?? []).filter(({ status }) => status === "success");
  const primary = texts.find(({ id }) => id === node.metadata.primaryTextId) ?? texts[0];
  return withMetadata(node, {
    texts,
    primaryTextId: primary?.id,
    content: primary?.content ?? "",
    status: primary ? "success" : "error",
    errorDetails: primary ? undefined : errorDetails,
  });
}
