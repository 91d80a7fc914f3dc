import type { CanvasNode, CanvasSnapshot, Point, Rect, Size, Viewport } from "../../types/canvas.ts";

/** The distance kept from the anchor, and the step from one ring of spots to the next. */
export const NODE_PLACEMENT_GAP = 48;
const RINGS = 8;
/** The room above each node for its title, in the world. */
export const TITLE_HEIGHT = 28;
const DEFAULT_VIEWPORT_SIZE: Size = { width: 1200, height: 720 };

export const rectOf = ({ position, width, height }: CanvasNode): Rect => ({ ...position, width, height });

export const rectsOverlap = (a: Rect, b: Rect): boolean =>
  a.x < b.x + b.width && a.x + a.width > b.x && a.y < b.y + b.height && a.y + a.height > b.y;

export function boundingBoxOf(rects: readonly Rect[]): Rect | undefined {
  const finite = rects.filter((rect) => [rect.x, rect.y, rect.width, rect.height].every(Number.isFinite));
  if (finite.length === 0) return undefined;
  const x = Math.min(...finite.map((rect) => rect.x));
  const y = Math.min(...finite.map((rect) => rect.y));
  const right = Math.max(...finite.map((rect) => rect.x + rect.width));
  const bottom = Math.max(...finite.map((rect) => rect.y + rect.height));
  return { x, y, width: right - x, height: bottom - y };
}

/** Kept free at both sides of a node. */
const SIDE = 16;

/** What a node takes of the canvas: neither its own title nor that of the node below it is to be hidden. */
export const roomAt = ({ x, y }: Point, { width, height }: Size): Rect => ({
  x: x - SIDE,
  y: y - TITLE_HEIGHT,
  width: width + 2 * SIDE,
  height: height + 2 * TITLE_HEIGHT,
});

/** The spots beside all these nodes, in line with them, the nearest one first. */
export function spotsBeside(nodes: readonly CanvasNode[], { width, height }: Size, near: Point): Point[] {
  const distance = ({ x, y }: Point) => Math.hypot(x - near.x, y - near.y);
  const spots = nodes.flatMap(({ position: { x, y }, ...node }) => [
    { x: x + node.width + NODE_PLACEMENT_GAP, y },
    { x: x - NODE_PLACEMENT_GAP - width, y },
    { x, y: y + node.height + NODE_PLACEMENT_GAP },
    { x, y: y - NODE_PLACEMENT_GAP - height },
  ]);
  return spots.sort((a, b) => distance(a) - distance(b));
}

/** The first free spot right of, left of, below or above the box, in rings that grow. */
export function placeBesideBounds(bounds: Rect, size: Size, isFree: (spot: Point) => boolean): Point | undefined {
  const { width, height } = size;
  const x = bounds.x + bounds.width / 2 - width / 2;
  const y = bounds.y + bounds.height / 2 - height / 2;
  for (let ring = 1; ring <= RINGS; ring += 1) {
    const gap = ring * NODE_PLACEMENT_GAP;
    const spots = [
      { x: bounds.x + bounds.width + gap, y },
      { x: bounds.x - gap - width, y },
      { x, y: bounds.y + bounds.height + gap },
      { x, y: bounds.y - gap - height },
    ];
    const free = spots.find(isFree);
    if (free) return free;
  }
  return undefined;
}

/** Where a node of this size stands in the middle of what the user sees. */
export function viewportCenterPosition(viewport: Viewport, viewportSize: Partial<Size> | undefined, size: Size): Point {
  const k = Number.isFinite(viewport.k) && viewport.k > 0 ? viewport.k : 1;
  const width = viewportSize?.width || DEFAULT_VIEWPORT_SIZE.width;
  const height = viewportSize?.height || DEFAULT_VIEWPORT_SIZE.height;
  return { x: (-viewport.x + width / 2) / k - size.width / 2, y: (-viewport.y + height / 2) / k - size.height / 2 };
}

export type PlacementState = Pick<CanvasSnapshot, "nodes" | "selectedNodeIds" | "viewport"> & {
  viewportSize?: Partial<Size>;
};

/** A free spot for a new node: beside the nodes it belongs to, else in the middle of the view. */
export function findFreeNodePosition(
  state: PlacementState,
  size: Size,
  { referenceNodeIds = [] }: { referenceNodeIds?: readonly string[] } = {},
): Point {
  const obstacles = state.nodes.map(rectOf);
  // The size may be a type's whole preset, whose title is translated whenever it is copied.
  const { width, height } = size;
  const isFree = ({ x, y }: Point) => {
    const spot = { x, y, width, height };
    return !obstacles.some((rect) => rectsOverlap(spot, rect));
  };
  const named = new Set([...referenceNodeIds, ...state.selectedNodeIds]);
  const anchor = boundingBoxOf(state.nodes.filter(({ id }) => named.has(id)).map(rectOf));
  if (anchor) {
    const beside = {
      x: anchor.x + anchor.width + RINGS * NODE_PLACEMENT_GAP,
      y: anchor.y + anchor.height / 2 - size.height / 2,
    };
    return placeBesideBounds(anchor, size, isFree) ?? beside;
  }
  const centre = viewportCenterPosition(state.viewport, state.viewportSize, size);
  return isFree(centre) ? centre : (placeBesideBounds({ ...centre, ...size }, size, isFree) ?? centre);
}

/**
 * The spot itself or, where a node of this size would hide something there, the nearest one where it doesn't: one that
 * isn't hidden itself by what covers the canvas, if there is any.
 */
export function uncoveringSpot(nodes: readonly CanvasNode[], spot: Point, size: Size, cover?: Rect): Point {
  // From within, a group looks like the bare canvas.
  const shown = nodes.filter(({ type }) => type !== "group");
  // Once for all spots: on a full board of thousands there are as many to be tried.
  const rects = shown.map(rectOf);
  const hidesNothing = (place: Point) => {
    const room = roomAt(place, size);
    return !rects.some((rect) => rectsOverlap(room, rect));
  };
  if (hidesNothing(spot)) return spot;
  const isCovered = (place: Point) => cover !== undefined && rectsOverlap(roomAt(place, size), cover);
  const spots = spotsBeside(shown, size, spot);
  return spots.find((place) => !isCovered(place) && hidesNothing(place)) ?? spots.find(hidesNothing) ?? spot;
}

/** The area itself or, where it would cover something, the next free one below it or right of it. */
export function clearOf(nodes: readonly CanvasNode[], area: Rect, goes: "down" | "right"): Rect {
  const rects = nodes.map(rectOf);
  const coveredBy = (place: Rect) => boundingBoxOf(rects.filter((rect) => rectsOverlap(place, rect)));
  let free = area;
  for (let box = coveredBy(free); box; box = coveredBy(free)) {
    if (goes === "down") free = { ...free, y: box.y + box.height + NODE_PLACEMENT_GAP };
    else free = { ...free, x: box.x + box.width + NODE_PLACEMENT_GAP };
  }
  return free;
}
