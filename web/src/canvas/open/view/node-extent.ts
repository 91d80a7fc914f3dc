import type { CanvasNode, Rect } from "../../../types/canvas.ts";

export const BATCH_GRID_MAX_COLUMNS = 4;
export const BATCH_GRID_GAP = 18;
export const PANEL_WIDTH = 600;
/** The panel grows with its content; this is about the tallest. */
const PANEL_HEIGHT = 520;

export const nodeRect = ({ position, width, height }: CanvasNode): Rect => ({ ...position, width, height });

export const batchCount = ({ type, metadata }: CanvasNode): number =>
  (type === "image" ? metadata.images?.length : type === "text" ? metadata.texts?.length : 0) ?? 0;

/** All that a node shows on the canvas: an expanded stack's cards and an open panel belong to it. */
export function nodeExtent(node: CanvasNode, { expanded = false, panelOpen = false } = {}): Rect {
  const { x, y } = node.position;
  let [left, top, right, bottom] = [x, y, x + node.width, y + node.height];
  const count = expanded ? batchCount(node) : 0;
  if (count > 1) {
    const columns = Math.min(count, BATCH_GRID_MAX_COLUMNS);
    const rows = Math.ceil(count / columns);
    right = x + columns * node.width + (columns - 1) * BATCH_GRID_GAP;
    top = y - (rows - 1) * (node.height + BATCH_GRID_GAP);
  }
  if (panelOpen) {
    const middle = x + node.width / 2;
    left = Math.min(left, middle - PANEL_WIDTH / 2);
    right = Math.max(right, middle + PANEL_WIDTH / 2);
    bottom += PANEL_HEIGHT;
  }
  return { x: left, y: top, width: right - left, height: bottom - top };
}
