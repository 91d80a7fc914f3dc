import { getNodeTypeDefinition } from "../../../project/model/node-registry.ts";
import type { CanvasNode, Point, Rect } from "../../../types/canvas.ts";
import type { Corner } from "../contract.ts";
import type { OpenCanvas } from "../open-canvas.ts";
import { nodeRect } from "../view/node-extent.ts";
import { type Gesture, travelInWorld } from "./follow-pointer.ts";

export const NODE_RESIZE_MIN_WIDTH = 220;
export const NODE_RESIZE_MIN_HEIGHT = 160;

const keepsRatio = (node: CanvasNode) =>
  node.type === "video" ||
  (node.type === "image" && !node.metadata.freeResize) ||
  (getNodeTypeDefinition(node.type)?.keepAspectRatio?.(node) ?? false);

/** The ratio that a resize of the node keeps, if it keeps one. */
export function resizeRatio(node: CanvasNode): number | null {
  if (!keepsRatio(node)) return null;
  const { naturalWidth, naturalHeight } = node.metadata;
  return (naturalWidth || node.width) / (naturalHeight || node.height || 1);
}

/** Pulls one corner by a distance in the world; the opposite corner stays. */
export function resizeRect(start: Rect, corner: Corner, dx: number, dy: number, ratio: number | null): Rect {
  const fromLeft = corner.endsWith("left");
  const fromTop = corner.startsWith("top");
  let width = Math.max(NODE_RESIZE_MIN_WIDTH, start.width + (fromLeft ? -dx : dx));
  let height = Math.max(NODE_RESIZE_MIN_HEIGHT, start.height + (fromTop ? -dy : dy));
  if (ratio) {
    if (Math.abs(dx) >= Math.abs(dy)) height = width / ratio;
    else width = height * ratio;
    if (height < NODE_RESIZE_MIN_HEIGHT) {
      height = NODE_RESIZE_MIN_HEIGHT;
      width = height * ratio;
    }
    if (width < NODE_RESIZE_MIN_WIDTH) {
      width = NODE_RESIZE_MIN_WIDTH;
      height = width / ratio;
    }
  }
  return {
    x: fromLeft ? start.x + start.width - width : start.x,
    y: fromTop ? start.y + start.height - height : start.y,
    width,
    height,
  };
}

export function resizeGesture({ board, camera }: OpenCanvas, press: Point, node: CanvasNode, corner: Corner): Gesture {
  const inWorld = travelInWorld(camera, press);
  const ratio = resizeRatio(node);
  const start = nodeRect(node);
  const finish = () => board.set({ resizingNode: false });
  board.set({ resizingNode: true });
  return {
    move(travel) {
      if (!travel.moved) return;
      const by = inWorld(travel);
      const { x, y, width, height } = resizeRect(start, corner, by.x, by.y, ratio);
      board.edit(({ nodes }) => ({
        nodes: nodes.map((one) => (one.id === node.id ? { ...one, position: { x, y }, width, height } : one)),
      }));
    },
    end: finish,
    cancel: finish,
  };
}
