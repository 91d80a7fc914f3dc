/*
 * Fits the bounds of all nodes, plus a margin, into a box of fixed size and converts between world
 * and map coordinates. One mapping serves both directions, so what is drawn and what is pressed
 * agree as long as the same mapping is used for both.
 */
import { nodesBounds } from "../../project/graph/groups.ts";
import type { CanvasNode, Point, Rect, Size } from "../../types/canvas.ts";

export const MINIMAP: Size = { width: 240, height: 160 };
const MARGIN = 500;

export interface MinimapMapping {
  worldBounds: { x: number; y: number; w: number; h: number };
  scale: number;
  offset: Point;
}

export function minimapMapping(nodes: readonly CanvasNode[]): MinimapMapping {
  if (nodes.length === 0) {
    // The same fit worked out for an empty board: 160 / 1000 = 0.16, and (240 - 160) / 2 = 40
    // centres it.
    return { worldBounds: { x: -500, y: -500, w: 1000, h: 1000 }, scale: 0.16, offset: { x: 40, y: 0 } };
  }
  const { left, top, right, bottom } = nodesBounds(nodes);
  const worldBounds = {
    x: left - MARGIN,
    y: top - MARGIN,
    w: right - left + 2 * MARGIN,
    h: bottom - top + 2 * MARGIN,
  };
  // The smaller ratio keeps both sides inside. A world of 2000 by 2000 gives min(0.12, 0.08) =
  // 0.08.
  const scale = Math.min(MINIMAP.width / worldBounds.w, MINIMAP.height / worldBounds.h);
  const offset = {
    x: (MINIMAP.width - worldBounds.w * scale) / 2,
    y: (MINIMAP.height - worldBounds.h * scale) / 2,
  };
  return { worldBounds, scale, offset };
}

export const toMinimap = ({ worldBounds, scale, offset }: MinimapMapping, { x, y, width, height }: Rect): Rect => ({
  x: (x - worldBounds.x) * scale + offset.x,
  y: (y - worldBounds.y) * scale + offset.y,
  width: width * scale,
  height: height * scale,
});
export const fromMinimap = ({ worldBounds, scale, offset }: MinimapMapping, { x, y }: Point): Point => ({
  x: (x - offset.x) / scale + worldBounds.x,
  y: (y - offset.y) / scale + worldBounds.y,
});
