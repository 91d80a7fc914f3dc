import { nodeId } from "../../../lib/ids.ts";
import { buildGenerationParams } from "../../../project/model/node-metadata.ts";
import { mediaOf, showItem, sizeFor, withPrimaryItem } from "../../../project/model/stack-face.ts";
import type { CanvasNode, ImageItem, NodeMetadata, NodeStatus } from "../../../types/canvas.ts";
import type { Board } from "../board.ts";
import type { OpenCanvas } from "../open-canvas.ts";
import { BATCH_GRID_MAX_COLUMNS, batchCount } from "../view/node-extent.ts";
import { addResults, RESULT_GAP } from "./add-node.ts";
import { changeNode } from "./change-node.ts";

const NO_MEDIA: NodeMetadata = {
  content: "",
  storageKey: undefined,
  assetRef: undefined,
  naturalWidth: undefined,
  naturalHeight: undefined,
  bytes: undefined,
  mimeType: undefined,
};

/** Makes one entry of a stack the one that the node shows. An entry without content changes nothing. */
export const setPrimaryItem = (board: Board, id: string, itemId: string): void =>
  changeNode(board, id, (node) => withPrimaryItem(node, itemId));

const statusOf = (items: readonly ImageItem[]): NodeStatus => {
  if (items.length === 0) return "idle";
  // Only a node that is at work can be stopped, and is looked after when the page ends.
  const left = new Set(items.map(({ status }) => status));
  return left.has("loading") ? "loading" : left.has("success") ? "success" : "error";
};

function withoutItem(node: CanvasNode, itemId: string): CanvasNode {
  const { images = [], primaryImageId } = node.metadata;
  const shown = images.find((item) => item.id === primaryImageId) ?? images[0];
  const left = images.filter((item) => item.id !== itemId);
  const status = statusOf(left);
  const rest: CanvasNode = {
    ...node,
    metadata: {
      ...node.metadata,
      images: left,
      count: left.length,
      status,
      errorDetails: status === "error" ? left[0]?.errorDetails : undefined,
    },
  };
  if (shown?.id !== itemId) return rest;
  // Without a picture the node would count as empty, and be filled anew with all that it still has.
  const next = left.find(({ content }) => content) ?? left[0];
  if (next?.content) return showItem(rest, next);
  return { ...rest, metadata: { ...rest.metadata, ...NO_MEDIA, primaryImageId: next?.id } };
}

export function deleteItem(board: Board, id: string, itemId: string): void {
  const node = board.node(id);
  if (!node?.metadata.images?.some((item) => item.id === itemId)) return;
  if (node.metadata.images.length <= 2) expandStack(board, id, false);
  changeNode(board, id, (one) => withoutItem(one, itemId));
}

/** Takes one picture of a stack into a node of its own, right of the open stack's last column. */
export function duplicateItem(canvas: OpenCanvas, id: string, itemId: string): void {
  const node = canvas.board.node(id);
  const item = node?.metadata.images?.find((one) => one.id === itemId);
  if (!node || !item?.content) return;
  const size = sizeFor(node, item);
  const columns = Math.min(Math.max(batchCount(node), 2), BATCH_GRID_MAX_COLUMNS);
  const copy: CanvasNode = {
    id: nodeId("image"),
    type: "image",
    title: node.title,
    ...size,
    position: {
      x: node.position.x + columns * node.width + RESULT_GAP,
      y: node.position.y + (node.height - size.height) / 2,
    },
    metadata: { ...buildGenerationParams(node.metadata), ...mediaOf(item), status: "success" },
  };
  addResults(canvas, [copy], []);
}

export function expandStack({ getState, set }: Board, id: string, isExpanded: boolean): void {
  const ids = new Set(getState().expandedBatchNodeIds);
  if (isExpanded) ids.add(id);
  else ids.delete(id);
  set({ expandedBatchNodeIds: ids });
}
export const toggleStack = (board: Board, id: string): void =>
  expandStack(board, id, !board.getState().expandedBatchNodeIds.has(id));
