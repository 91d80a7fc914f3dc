/*
 * Builds pairs of CSS clip-path strings, a start shape and an end shape around one origin, for an
 * animation to run between. The end size comes from the distance between the origin and the
 * farthest edges of the screen. Both strings of a pair use the same shape function and, for
 * polygons, the same number of points, because browsers can't blend polygons whose point counts
 * differ.
 */
import type { Point, Size } from "../../types/canvas.ts";

export type ThemeClipVariant = "circle" | "square" | "rectangle" | "triangle" | "diamond" | "hexagon" | "star";

const polygon = (points: readonly Point[]) => `polygon(${points.map(({ x, y }) => `${x}px ${y}px`).join(", ")})`;
/**
 * All corners lie on the origin, so the shape has no area yet but already has the corner count of
 * its end shape.
 */
const polygonClip = (origin: Point, corners: number) => polygon(Array.from({ length: corners }, () => origin));
/**
 * Screen y grows downwards: 0 degrees points right, 90 down and -90 up.
 */
const at = ({ x, y }: Point, radius: number, degrees: number): Point => ({
  x: x + radius * Math.cos((degrees * Math.PI) / 180),
  y: y + radius * Math.sin((degrees * Math.PI) / 180),
});
const box = ({ x, y }: Point, halfWidth: number, halfHeight: number) =>
  polygon([
    { x: x - halfWidth, y: y - halfHeight },
    { x: x + halfWidth, y: y - halfHeight },
    { x: x + halfWidth, y: y + halfHeight },
    { x: x - halfWidth, y: y + halfHeight },
  ]);
/**
 * Ten points, 36 degrees apart from the top, alternate between the outer radius and 0.42 of it,
 * which makes five tips.
 */
const star = (origin: Point, radius: number) =>
  polygon(Array.from({ length: 10 }, (_, i) => at(origin, i % 2 === 0 ? radius : 0.42 * radius, -90 + i * 36)));

/** The shape from which a new theme grows over the screen, and the one that covers it. */
export function themeClip(
  variant: ThemeClipVariant,
  origin: Point,
  { width, height }: Size,
): [from: string, to: string] {
  const { x, y } = origin;
  // The longer way to an edge on each axis. An origin of (900, 100) on 1000 by 800 reaches 900 and
  // 700, and the radius to the farthest corner is about 1140.
  const reachX = Math.max(x, width - x);
  const reachY = Math.max(y, height - y);
  const radius = Math.hypot(reachX, reachY);
  // A diamond's sides lie at its corner radius divided by √2 from the centre, so this factor makes
  // them touch the full circle.
  const wide = radius * Math.SQRT2;
  switch (variant) {
    case "square": {
      const half = 1.05 * Math.max(reachX, reachY);
      return [polygonClip(origin, 4), box(origin, half, half)];
    }
    case "rectangle":
      return [polygonClip(origin, 4), box(origin, reachX, reachY)];
    case "triangle": {
      // A triangle's sides lie at half its corner radius, so 2.2 puts them at 1.1 times the full
      // circle.
      const size = 2.2 * radius;
      return [polygonClip(origin, 3), polygon([-90, 30, 150].map((angle) => at(origin, size, angle)))];
    }
    case "diamond":
      return [polygonClip(origin, 4), polygon([-90, 0, 90, 180].map((angle) => at(origin, wide, angle)))];
    case "hexagon":
      return [polygonClip(origin, 6), polygon([0, 1, 2, 3, 4, 5].map((i) => at(origin, wide, -90 + i * 60)))];
    case "star": {
      const outer = 1.03 * wide;
      return [star(origin, Math.max(2, 0.025 * outer)), star(origin, outer)];
    }
    default:
      return [`circle(0px at ${x}px ${y}px)`, `circle(${radius}px at ${x}px ${y}px)`];
  }
}
