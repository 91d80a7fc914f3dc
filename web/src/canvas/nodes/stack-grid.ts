import type { Point, Size } from "../../types/canvas.ts";
import { BATCH_GRID_GAP, BATCH_GRID_MAX_COLUMNS } from "../open/view/node-extent.ts";

/** The entry that the node itself shows. */
export const primaryOf = <T extends { id: string }>(
  items: readonly T[],
  primaryId: string | undefined,
): T | undefined => items.find(({ id }) => id === primaryId) ?? items[0];

/**
 * Where the n-th of the other entries stands, from the node's corner. The node is the first cell of the last row,
 * and the rows above it fill first.
 */
export function stackCardPlace(n: number, count: number, { width, height }: Size): Point {
  const columns = Math.min(count, BATCH_GRID_MAX_COLUMNS);
  const rows = Math.ceil(count / columns);
  const slot = n < (rows - 1) * columns ? n : n + 1;
  return {
    x: (slot % columns) * (width + BATCH_GRID_GAP),
    y: (Math.floor(slot / columns) - rows + 1) * (height + BATCH_GRID_GAP),
  };
}
