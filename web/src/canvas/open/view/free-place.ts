import { rectOf, rectsOverlap, roomAt, spotsBeside } from "../../../project/ops/node-placement.ts";
import type { CanvasNode, Point, Rect, Size } from "../../../types/canvas.ts";
import type { CanvasContent } from "../board.ts";
import type { OpenCanvas } from "../open-canvas.ts";
import { nodeRect } from "./node-extent.ts";
import { revealNodes } from "./reveal-panel.ts";
import { contains } from "./spatial-index.ts";

/** How far a node steps aside that would hide another one of its size completely. */
const STEP_ASIDE = 24;

export function besideCovered(node: CanvasNode, nodes: readonly CanvasNode[]): CanvasNode {
  const isCovered = ({ position, width, height }: CanvasNode) =>
    position.x === node.position.x && position.y === node.position.y && width === node.width && height === node.height;
  if (!nodes.some(isCovered)) return node;
  const { x, y } = node.position;
  return besideCovered({ ...node, position: { x: x + STEP_ASIDE, y: y + STEP_ASIDE } }, nodes);
}

/** How often the search may look twice as far: no board is wider. */
const WIDENINGS = 12;

/**
 * The place around that point, or the free one nearest to it beside a node, in line with that; in sight if there is one.
 */
function findFreePlace({ board, camera, frames }: OpenCanvas, { width, height }: Size, centre: Point): Point {
  // From within, a group looks like the bare canvas.
  const nodesIn = (area: Rect) =>
    [...frames.find(area)].flatMap((id) => board.node(id) ?? []).filter(({ type }) => type !== "group");
  const areaAt = (spot: Point): Rect => ({ ...spot, width, height });
  const isFree = (spot: Point) => {
    const room = roomAt(spot, { width, height });
    return !nodesIn(room).some((other) => rectsOverlap(rectOf(other), room));
  };
  const middle = { x: centre.x - width / 2, y: centre.y - height / 2 };
  if (isFree(middle)) return middle;
  const view = camera.visible();
  let area = { ...view, x: centre.x - view.width / 2, y: centre.y - view.height / 2 };
  for (let times = 0; times <= WIDENINGS; times += 1) {
    const beside = spotsBeside(nodesIn(area), { width, height }, middle);
    let outside: Point | undefined;
    for (const spot of beside) {
      if (!isFree(spot)) continue;
      if (contains(view, areaAt(spot))) return spot;
      outside ??= spot;
    }
    if (outside) return outside;
    const { x, y, width: across, height: down } = area;
    area = { x: x - across / 2, y: y - down / 2, width: across * 2, height: down * 2 };
  }
  return middle;
}

export type ContentUpdate = (update: (now: CanvasContent) => Partial<CanvasContent>) => void;

interface FreePlaceOptions {
  /** What the node is to be near; by default the middle of the view. */
  near?: Point;
  /** Whether the view moves so far that the node is seen whole. */
  isRevealed?: boolean;
  change?: ContentUpdate;
}

/** Adds a node whose place nobody chose where it hides nothing. */
export function addInFreePlace(
  canvas: OpenCanvas,
  made: CanvasNode,
  { near = canvas.camera.centre(), isRevealed = true, change = canvas.board.edit }: FreePlaceOptions = {},
): CanvasNode {
  const { board } = canvas;
  const node = besideCovered({ ...made, position: findFreePlace(canvas, made, near) }, board.getState().nodes);
  change(({ nodes }) => ({ nodes: [...nodes, node] }));
  if (isRevealed) revealNodes(canvas, nodeRect(node));
  return node;
}
