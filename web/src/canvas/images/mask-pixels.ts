import type { Point, Size } from "../../types/canvas.ts";
import type { MaskStroke } from "./contract.ts";

const KEPT = 255;
const PAINTED = 0;

/** The part of a row in which `low <= slope * x + start <= high`. */
function spanWhere(slope: number, start: number, low: number, high: number): [number, number] {
  if (Math.abs(slope) < 1e-9) {
    return start >= low && start <= high ? [Number.NEGATIVE_INFINITY, Number.POSITIVE_INFINITY] : [1, 0];
  }
  const [a, b] = [(low - start) / slope, (high - start) / slope];
  return [Math.min(a, b), Math.max(a, b)];
}

/** What a round brush covers of one row on its way from a to b: always one piece. */
function rowSpan(y: number, a: Point, b: Point, radius: number): [number, number] {
  let [left, right] = [Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY];
  const add = (from: number, to: number) => {
    if (from <= to) [left, right] = [Math.min(left, from), Math.max(right, to)];
  };
  for (const end of [a, b]) {
    const half = Math.sqrt(radius ** 2 - (y - end.y) ** 2);
    if (half >= 0) add(end.x - half, end.x + half);
  }
  const [dx, dy] = [b.x - a.x, b.y - a.y];
  const length = Math.hypot(dx, dy);
  if (length > 0) {
    const [ux, uy] = [dx / length, dy / length];
    const along = spanWhere(ux, (y - a.y) * uy - a.x * ux, 0, length);
    const across = spanWhere(uy, -(y - a.y) * ux - a.x * uy, -radius, radius);
    add(Math.max(along[0], across[0]), Math.min(along[1], across[1]));
  }
  return [left, right];
}

/**
 * How opaque each pixel of a mask is: wholly where the picture stays, not at all where it was painted. Nothing when no
 * paint is left. A pixel is painted or not: with soft edges, a dot that was erased in place would leave a ring.
 */
export function maskPixels({ width, height }: Size, strokes: readonly MaskStroke[]): Uint8Array | null {
  const pixels = new Uint8Array(width * height).fill(KEPT);
  for (const { mode, size, points } of strokes) {
    const radius = size / 2;
    points.forEach((to, i) => {
      const from = points[i - 1] ?? to;
      const top = Math.max(0, Math.floor(Math.min(from.y, to.y) - radius));
      const bottom = Math.min(height, Math.ceil(Math.max(from.y, to.y) + radius));
      for (let row = top; row < bottom; row += 1) {
        const [left, right] = rowSpan(row + 0.5, from, to, radius);
        const start = Math.max(0, Math.ceil(left - 0.5));
        const end = Math.min(width, Math.floor(right - 0.5) + 1);
        if (start < end) pixels.fill(mode === "paint" ? PAINTED : KEPT, row * width + start, row * width + end);
      }
    });
  }
  return pixels.includes(PAINTED) ? pixels : null;
}
