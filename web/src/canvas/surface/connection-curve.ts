import type { CanvasNode, Point, Rect } from "../../types/canvas.ts";

/** The curve leaves and enters level, by at least this much for a stored connection. */
export const MIN_HANDLE = 50;

export interface Curve {
  start: Point;
  end: Point;
  handle: number;
}

const round = (value: number) => Math.round(value * 10) / 10;

export const curveBetween = (start: Point, end: Point, minHandle = MIN_HANDLE): Curve => ({
  start,
  end,
  handle: Math.max(0.5 * Math.abs(end.x - start.x), minHandle),
});

/** From the middle of the right edge, where connections leave. */
export const sourceAnchor = ({
  position,
  width,
  height,
}: Pick<CanvasNode, "position" | "width" | "height">): Point => ({
  x: position.x + width,
  y: position.y + height / 2,
});
export const targetAnchor = ({ position, height }: Pick<CanvasNode, "position" | "height">): Point => ({
  x: position.x,
  y: position.y + height / 2,
});

const rounded = ({ x, y }: Point): Point => ({ x: round(x), y: round(y) });

export function curvePath({ start, end, handle }: Curve): string {
  const [from, to] = [rounded(start), rounded(end)];
  // A curve that doesn't bend would be drawn brighter at its ends than between them.
  if (from.y === to.y && to.x - from.x >= handle) return `M${from.x} ${from.y}H${to.x}`;
  return `M${from.x} ${from.y}C${round(start.x + handle)} ${from.y} ${round(end.x - handle)} ${to.y} ${to.x} ${to.y}`;
}

/** Whether the curve can come into the area; it never leaves the box of its four points. */
export function curveReaches({ start, end, handle }: Curve, area: Rect): boolean {
  const left = Math.min(start.x, end.x - handle);
  const right = Math.max(start.x + handle, end.x);
  return (
    right >= area.x &&
    left <= area.x + area.width &&
    Math.max(start.y, end.y) >= area.y &&
    Math.min(start.y, end.y) <= area.y + area.height
  );
}
