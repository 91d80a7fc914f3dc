import type { CanvasNode, ImageItem, NodeMetadata } from "../../types/canvas.ts";
import { isActiveRemoteStatus } from "../../types/remote-task.ts";

export type PictureFile = Pick<ImageItem, "storageKey" | "assetRef">;

const fileOf = ({ storageKey, assetRef }: PictureFile): PictureFile | undefined =>
  storageKey || assetRef ? { ...(storageKey && { storageKey }), ...(assetRef && { assetRef }) } : undefined;

/** The file of the picture that a node shows, else of the first one that it holds. */
export function pictureFileOf(metadata: NodeMetadata): PictureFile | undefined {
  const { status, images = [] } = metadata;
  // A node that was stopped while it was made anew is idle, with its old picture.
  const shown = status === "success" || status === "idle" ? fileOf(metadata) : undefined;
  const finished = images.find((item) => item.status === "success" && fileOf(item));
  return shown ?? (finished && fileOf(finished));
}

/** Whether a service is making something for the node, which goes on without this page. */
export const hasActiveTask = ({ metadata }: Pick<CanvasNode, "metadata">): boolean =>
  [metadata, ...(metadata.images ?? [])].some(({ remoteTask }) => isActiveRemoteStatus(remoteTask?.status));

/** Whether a node waits for something that is still being made, as far as the node itself knows. */
export const isAtWork = (node: Pick<CanvasNode, "metadata">): boolean =>
  node.metadata.status === "loading" || hasActiveTask(node);
