import type { ImageItem, NodeField, NodeMetadata } from "../../types/canvas.ts";
import { isOwnNodeType } from "../model/node-fields.ts";

const WRITTEN = ["remoteTask", "isSubmitting", "images", "status", "errorDetails"] as const satisfies NodeField[];
const MEDIA: readonly string[] = ["image", "video", "audio"];

const isOpen = ({ remoteTask }: Pick<ImageItem, "remoteTask">): boolean =>
  remoteTask !== undefined && remoteTask.status !== "succeeded";

/** A node that is being made, or has failed, shows that in place of what it holds. */
const wouldHide = (type: string, { status, content }: NodeMetadata): boolean =>
  (status === "loading" || status === "error") && (!MEDIA.includes(type) || Boolean(content));

function withPictures(before: readonly ImageItem[], after: readonly ImageItem[]): ImageItem[] {
  const fresh = after.filter(({ id }) => before.every((item) => item.id !== id));
  return [...before, ...fresh.map(({ remoteTask: _, ...item }) => item)];
}

/**
 * What runs have written into a node may be paid for, and nobody else takes it away: without a trace of an order, its
 * node would be made once more. The state of a node tells how its order goes, and how to get the result.
 */
export function keepRuns(type: string, before: NodeMetadata, after: NodeMetadata): NodeMetadata {
  if (!isOwnNodeType(type)) return after;
  const { remoteTask, isSubmitting, images = [], status, errorDetails } = before;
  const { remoteTask: _, isSubmitting: __, ...given } = after;
  // The flag stays when the order is over.
  const isOrdered = (isSubmitting && status === "loading") || [before, ...images].some(isOpen);
  return {
    ...given,
    ...(remoteTask && { remoteTask }),
    ...(isSubmitting && { isSubmitting }),
    ...(after.images !== before.images && { images: withPictures(images, after.images ?? []) }),
    ...((isOrdered || wouldHide(type, after)) && { status, errorDetails }),
  };
}

/** Which of the given fields were kept from taking effect. */
export const keptFields = (given: NodeMetadata, now: NodeMetadata): string[] =>
  WRITTEN.filter((field) => field in given && JSON.stringify(given[field] ?? undefined) !== JSON.stringify(now[field]));
