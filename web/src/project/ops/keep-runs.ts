import type { ImageItem, NodeField, NodeMetadata } from "../../types/canvas.ts";
import { isOwnNodeType } from "../model/node-fields.ts";

/** What runs write. How an order goes also stands in the last two, with the way to its result. */
const WRITTEN = ["remoteTask", "isSubmitting", "images", "status", "errorDetails"] as const satisfies NodeField[];

const isOpen = ({ remoteTask }: Pick<ImageItem, "remoteTask">): boolean =>
  remoteTask !== undefined && remoteTask.status !== "succeeded";

function withPictures(before: readonly ImageItem[], after: readonly ImageItem[]): ImageItem[] {
  const fresh = after.filter(({ id }) => before.every((item) => item.id !== id));
  return [...before, ...fresh.map(({ remoteTask: _, ...item }) => item)];
}

/**
 * What runs have written into a node may be paid for, and nobody else takes it away: without a trace of an order, its
 * node would be made once more.
 */
export function keepRuns(type: string, before: NodeMetadata, after: NodeMetadata): NodeMetadata {
  if (!isOwnNodeType(type)) return after;
  const { remoteTask, isSubmitting, images = [], status, errorDetails } = before;
  const { remoteTask: _, isSubmitting: __, ...given } = after;
  return {
    ...given,
    ...(remoteTask && { remoteTask }),
    ...(isSubmitting && { isSubmitting }),
    ...(after.images !== before.images && { images: withPictures(images, after.images ?? []) }),
    ...((isSubmitting || [before, ...images].some(isOpen)) && { status, errorDetails }),
  };
}

/** Which of the given fields were kept from taking effect. */
export const keptFields = (given: NodeMetadata, now: NodeMetadata): string[] =>
  WRITTEN.filter((field) => field in given && JSON.stringify(given[field] ?? undefined) !== JSON.stringify(now[field]));
