import { scaledSize } from "../../lib/pictures.ts";
import type { Rect, Size } from "../../types/canvas.ts";
import type { CropRect, GridSplitSpec, UpscaleAlgorithm } from "./contract.ts";

/** No enlargement makes a longer edge. */
export const MAX_UPSCALE_EDGE = 4096;

/** Sides of a square, each worked out on its own, can end a hair above and below half a pixel. */
const HAIR = 1e-6;
const wholePixels = (value: number): number => Math.round(value - HAIR);

/** The pixels that a crop keeps; always inside the picture. */
export function cropBox(rect: CropRect, picture: Size): Rect {
  const width = Math.min(picture.width, Math.max(1, wholePixels(rect.width * picture.width)));
  const height = Math.min(picture.height, Math.max(1, wholePixels(rect.height * picture.height)));
  return {
    x: Math.min(picture.width - width, Math.max(0, wholePixels(rect.x * picture.width))),
    y: Math.min(picture.height - height, Math.max(0, wholePixels(rect.y * picture.height))),
    width,
    height,
  };
}

/** Where the pieces of an edge begin and end, in pixels. Lines that fall on one pixel are one cut. */
export function cutPositions(lines: readonly number[], edge: number): number[] {
  const cuts = lines.map((line) => Math.round(line * edge)).filter((cut) => cut > 0 && cut < edge);
  return [...new Set([0, ...cuts, edge])].toSorted((a, b) => a - b);
}

/** Row by row, each from left to right. */
export function gridBoxes(spec: GridSplitSpec, picture: Size): { row: number; column: number; box: Rect }[] {
  const pieces = (lines: readonly number[], edge: number) => {
    const cuts = cutPositions(lines, edge);
    return cuts.slice(1).map((end, i) => ({ start: cuts[i] ?? 0, length: end - (cuts[i] ?? 0) }));
  };
  const columns = pieces(spec.verticalLines, picture.width);
  return pieces(spec.horizontalLines, picture.height).flatMap((tall, row) =>
    columns.map((wide, column) => ({
      row,
      column,
      box: { x: wide.start, y: tall.start, width: wide.length, height: tall.length },
    })),
  );
}

/** The size of a copy whose shorter side has that many pixels at most. */
export const coverSize = (size: Size, edge: number): Size =>
  scaledSize(size, Math.min(1, edge / Math.min(size.width, size.height)));

export function upscaleTargetSize(size: Size, targetLongEdge: number): Size {
  const longEdge = Math.min(MAX_UPSCALE_EDGE, Math.max(1, Math.round(targetLongEdge)));
  return scaledSize(size, longEdge / Math.max(1, size.width, size.height));
}

/** The sizes through which a picture grows: in one leap it would lose its fine edges. */
export function upscaleSteps(from: Size, to: Size, algorithm: UpscaleAlgorithm): Size[] {
  const steps: Size[] = [];
  let { width, height } = from;
  while (algorithm === "high" && width * 2 < to.width && height * 2 < to.height) {
    width *= 2;
    height *= 2;
    steps.push({ width, height });
  }
  return [...steps, to];
}
