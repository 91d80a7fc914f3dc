import type { CanvasNode, CanvasSnapshot, Point, Rect, Size, Viewport } from "../../types/canvas.ts";

/** The distance kept from the anchor, and the step from one ring of spots to the next. */
export const NODE_PLACEMENT_GAP = 48;
const RINGS = 8;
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

/** The spots right of, left of, below and above a node, in line with it. */
export const spotsBeside = ({ position: { x, y }, ...node }: CanvasNode, { width, height }: Size): Point[] => [
  { x: x + node.width + NODE_PLACEMENT_GAP, y },
  { x: x - NODE_PLACEMENT_GAP - width, y },
  { x, y: y + node.height + NODE_PLACEMENT_GAP },
  { x, y: y - NODE_PLACEMENT_GAP - height },
];

export const byDistanceTo =
  ({ x, y }: Point) =>
  (a: Point, b: Point): number =>
    Math.hypot(a.x - x, a.y - y) - Math.hypot(b.x - x, b.y - y);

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
  const centre = anchor
    ? { x: anchor.x + anchor.width / 2 - width / 2, y: anchor.y + anchor.height / 2 - height / 2 }
    : viewportCenterPosition(state.viewport, state.viewportSize, size);
  if (!anchor && isFree(centre)) return centre;
  const near = placeBesideBounds(anchor ?? { ...centre, width, height }, size, isFree);
  if (near) return near;
  // All is full close by. The node may lie on a group now, but hides nothing.
  const last = anchor ? { x: anchor.x + anchor.width + RINGS * NODE_PLACEMENT_GAP, y: centre.y } : centre;
  const place = { ...last, width, height };
  if (!state.nodes.some((node) => node.type !== "group" && rectsOverlap(place, rectOf(node)))) return last;
  const beside = state.nodes.flatMap((node) => spotsBeside(node, size));
  return beside.sort(byDistanceTo(centre)).find(isFree) ?? last;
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
