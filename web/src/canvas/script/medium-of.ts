import { pictureFileOf } from "../../lib/script/node-picture.ts";
import type { NodeMetadata } from "../../types/canvas.ts";
import type { Coverable } from "../open/view/covers.ts";

/** The picture of a node, or of a slot, as something of which a small copy can be shown. */
export function pictureOf(metadata: Pick<NodeMetadata, "assetRef" | "storageKey" | "content">): Coverable {
  const { assetRef, storageKey } = pictureFileOf({ status: "success", ...metadata }) ?? {};
  return {
    kind: "image",
    assetRef: assetRef ?? (storageKey ? { backend: "indexeddb", storageKey } : undefined),
    url: metadata.content,
  };
}

/** The film of a node, of which the first picture can be shown. */
export const filmOf = ({ assetRef, storageKey, content }: NodeMetadata): Coverable => ({
  kind: "video",
  assetRef: assetRef ?? (storageKey ? { backend: "indexeddb", storageKey } : undefined),
  url: content,
});
