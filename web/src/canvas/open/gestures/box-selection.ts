/*
 * Turns a drag over empty canvas into a selection. Each move builds the rectangle in world
 * coordinates, asks the frames for nearby nodes and checks their exact extent; ending and
 * cancelling both just remove the rectangle.
 */
import type { Point, Rect } from "../../../types/canvas.ts";
import type { OpenCanvas } from "../open-canvas.ts";
import { nodeRect } from "../view/node-extent.ts";
import { overlaps } from "../view/spatial-index.ts";
import type { Gesture } from "./follow-pointer.ts";
import { sameSet } from "./selection.ts";

/**
 * Works for a drag in any direction: (10, 5) and (4, 9) give x 4, y 5, width 6, height 4.
 */
const spanOf = (a: Point, b: Point): Rect => ({
  x: Math.min(a.x, b.x),
  y: Math.min(a.y, b.y),
  width: Math.abs(a.x - b.x),
  height: Math.abs(a.y - b.y),
});

/** Selects what a rectangle touches; with Shift, in addition to what was selected. */
export function boxSelection({ board, camera, frames }: OpenCanvas, client: Point, additive: boolean): Gesture {
  const start = camera.toWorld(client);
  const before = additive ? board.getState().selectedNodeIds : new Set<string>();
  board.set({ selectedNodeIds: before, selectedConnectionId: null });
  const close = () => board.set({ boxSelection: null });
  return {
    move({ client: pointer }) {
      const box = spanOf(start, camera.toWorld(pointer));
      const inside = [...frames.find(box)].filter((id) => {
        const node = board.node(id);
        return node && overlaps(nodeRect(node), box);
      });
      // Built anew from the starting selection, so nodes that the box leaves are dropped again.
      const selected = new Set([...before, ...inside]);
      const { selectedNodeIds } = board.getState();
      board.set({
        boxSelection: box,
        selectedNodeIds: sameSet(selected, selectedNodeIds) ? selectedNodeIds : selected,
      });
    },
    end: close,
    cancel: close,
  };
}
