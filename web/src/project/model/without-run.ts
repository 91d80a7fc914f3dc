/*
 * Strips a node's metadata of everything that belongs to a running generation: task handles, the
 * submitting flag, entries still loading and the loading status.
 */
import type { ImageItem, NodeMetadata, TextItem } from "../../types/canvas.ts";

const finished = <T extends ImageItem | TextItem>(items: readonly T[]): T[] =>
  items
    .filter(({ status }) => status !== "loading")
    .map((item) => {
      const { remoteTask: _, ...rest } = item as ImageItem;
      return rest as T;
    });
/**
 * Keeps the primary entry if it survived, else takes the first one left: with "a" removed from a
 * and b, "b" takes over; an empty list gives undefined.
 */
const primaryOf = (id: string | undefined, items: readonly { id: string }[]) =>
  items.some((item) => item.id === id) ? id : items[0]?.id;

/** What a node holds when nothing will ever be delivered into it. Its script has a state of its own. */
export function withoutRun({ remoteTask: _, isSubmitting: __, ...metadata }: NodeMetadata): NodeMetadata {
  // The rest pattern made a new object, so these assignments don't touch the caller's metadata.
  if (metadata.status === "loading") metadata.status = "idle";
  if (metadata.images) {
    metadata.images = finished(metadata.images);
    if (metadata.primaryImageId) metadata.primaryImageId = primaryOf(metadata.primaryImageId, metadata.images);
  }
  if (metadata.texts) {
    metadata.texts = finished(metadata.texts);
    if (metadata.primaryTextId) metadata.primaryTextId = primaryOf(metadata.primaryTextId, metadata.texts);
  }
  return metadata;
}
