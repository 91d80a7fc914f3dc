import { NODE_PLACEMENT_GAP, rectOf, rectsOverlap } from "../../../project/ops/node-placement.ts";
import type { CanvasNode, Point, Rect } from "../../../types/canvas.ts";
import type { OpenCanvas } from "../open-canvas.ts";

/** How far a node steps aside that would hide another one of its size completely. */
const STEP_ASIDE = 24;

export function besideCovered(node: CanvasNode, nodes: readonly CanvasNode[]): CanvasNode {
  const isCovered = ({ position, width, height }: CanvasNode) =>
    position.x === node.position.x && position.y === node.position.y && width === node.width && height === node.height;
  if (!nodes.some(isCovered)) return node;
  const { x, y } = node.position;
  return besideCovered({ ...node, position: { x: x + STEP_ASIDE, y: y + STEP_ASIDE } }, nodes);
}

/**
 * For a node whose place nobody chose: the middle of the view, or the nearest free place beside a node that is in
 * sight, in line with it.
 */
export function inFreePlace({ board, camera, frames }: OpenCanvas, node: CanvasNode): CanvasNode {
  const { width, height } = node;
  // From within, a group looks like the bare canvas.
  const nodesIn = (area: Rect) =>
    [...frames.find(area)].flatMap((id) => board.node(id) ?? []).filter(({ type }) => type !== "group");
  const isFree = (spot: Point) => {
    const area = { ...spot, width, height };
    return !nodesIn(area).some((other) => rectsOverlap(rectOf(other), area));
  };
  const centre = camera.centre();
  const middle = { x: centre.x - width / 2, y: centre.y - height / 2 };
  const beside = nodesIn(camera.visible()).flatMap(({ position: { x, y }, ...other }) => [
    { x: x + other.width + NODE_PLACEMENT_GAP, y },
    { x: x - NODE_PLACEMENT_GAP - width, y },
    { x, y: y + other.height + NODE_PLACEMENT_GAP },
    { x, y: y - NODE_PLACEMENT_GAP - height },
  ]);
  const distance = ({ x, y }: Point) => Math.hypot(x - middle.x, y - middle.y);
  const place = [middle, ...beside.sort((a, b) => distance(a) - distance(b))].find(isFree);
  return besideCovered({ ...node, position: place ?? middle }, board.getState().nodes);
}
