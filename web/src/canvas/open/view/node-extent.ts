/*
 * Works out the rectangle that a node takes up, be it a single box or an expanded stack, whose
 * grid of cards grows upwards and to the right from the node's own box.
 */
import type { CanvasNode, Rect } from "../../../types/canvas.ts";

export const BATCH_GRID_MAX_COLUMNS = 4;
export const BATCH_GRID_GAP = 18;

export const nodeRect = ({ position, width, height }: CanvasNode): Rect => ({ ...position, width, height });

export const batchCount = ({ type, metadata }: CanvasNode): number =>
  (type === "image" ? metadata.images?.length : type === "text" ? metadata.texts?.length : 0) ?? 0;

/** All that a node shows on the canvas: an expanded stack's cards belong to it. */
export function nodeExtent(node: CanvasNode, isExpanded = false): Rect {
  const box = nodeRect(node);
  const count = isExpanded ? batchCount(node) : 0;
  if (count < 2) return box;
  const columns = Math.min(count, BATCH_GRID_MAX_COLUMNS);
  // The lowest row is level with the node, so only the rows over it add height: 6 cards of height
  // 100 fill 4 columns and 2 rows, which makes 118.
  const above = (Math.ceil(count / columns) - 1) * (node.height + BATCH_GRID_GAP);
  return {
    x: box.x,
    y: box.y - above,
    width: columns * node.width + (columns - 1) * BATCH_GRID_GAP,
    height: node.height + above,
  };
}
