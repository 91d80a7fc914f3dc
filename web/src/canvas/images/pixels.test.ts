/*
 * Checks the arithmetic behind cropping, splitting, upscaling and masks on plain numbers, with no
 * canvas or worker. Many cases sit where rounding could go wrong: products just off a whole or
 * half pixel, cuts that coincide, a doubling that meets the target exactly. Painted strokes are
 * compared pixel by pixel with a separate, simpler distance test.
 */
import { expect, test } from "vitest";
import type { MaskStroke } from "./contract.ts";
import { maskPixels } from "./mask-pixels.ts";
import { cropBox, gridBoxes, upscaleSteps, upscaleTargetSize } from "./pixels.ts";

test("a crop keeps the pixels that it shows, never one beyond the edge", () => {
  const wide = { width: 1000, height: 500 };
  expect(cropBox({ x: 0.31, y: 0.12, width: 0.38, height: 0.76 }, wide)).toEqual({
    x: 310,
    y: 60,
    width: 380,
    height: 380,
  });
  // 0.07 * 100 gives 7.000000000000001, so rounding up would take an eighth pixel.
  expect(cropBox({ x: 0.93, y: 0, width: 0.07, height: 1 }, { width: 100, height: 1 })).toEqual({
    x: 93,
    y: 0,
    width: 7,
    height: 1,
  });
  // The width, 0.18 of a pixel, is raised to 1; the start, 2.82 rounded to 3, is held back to 2 so
  // that this pixel lies inside.
  expect(cropBox({ x: 0.94, y: 0.94, width: 0.06, height: 0.06 }, { width: 3, height: 3 })).toEqual({
    x: 2,
    y: 2,
    width: 1,
    height: 1,
  });
  // 190.5 pixels, once as 1000 * 0.1905 and once as 500 * 0.381: still a square.
  const half = cropBox({ x: 0, y: 0, width: 190.5 / 1000 + 1e-16, height: 190.5 / 500 - 1e-16 }, wide);
  expect(half.width).toBe(half.height);
});

test("a grid covers the picture without a gap, and lines on one pixel cut once", () => {
  const boxes = gridBoxes({ horizontalLines: [0.5], verticalLines: [1 / 3, 2 / 3] }, { width: 1001, height: 600 });
  expect(boxes.map(({ box }) => [box.x, box.width, box.y])).toEqual([
    [0, 334, 0],
    [334, 333, 0],
    [667, 334, 0],
    [0, 334, 300],
    [334, 333, 300],
    [667, 334, 300],
  ]);
  // On 400 pixels the lines fall at 300, 0, 100, 100.04 and 400: the cuts at the edges and the
  // double go, and the rest is sorted.
  const unsorted = gridBoxes(
    { horizontalLines: [], verticalLines: [0.75, 0, 0.25, 0.2501, 1] },
    { width: 400, height: 9 },
  );
  expect(unsorted.map(({ box }) => box.x)).toEqual([0, 100, 300]);
});

test("a picture grows to the wanted edge, 4096 at most, and in high quality by doubling", () => {
  const size = (width: number, height: number) => ({ width, height });
  expect(upscaleTargetSize(size(1000, 500), 2048)).toEqual(size(2048, 1024));
  expect(upscaleTargetSize(size(500, 1000), 8000)).toEqual(size(2048, 4096));
  expect(upscaleSteps(size(500, 250), size(2048, 1024), "high")).toEqual([
    size(1000, 500),
    size(2000, 1000),
    size(2048, 1024),
  ]);
  // Doubling 2048 would equal the target, not stay below it, so the loop stops and the target
  // comes once.
  expect(upscaleSteps(size(1024, 1024), size(4096, 4096), "high")).toEqual([size(2048, 2048), size(4096, 4096)]);
  expect(upscaleSteps(size(500, 250), size(2048, 1024), "bilinear")).toHaveLength(1);
});

test("a mask holds what the brush went over, and nothing of what was erased in place", () => {
  const size = { width: 60, height: 40 };
  const stroke = (mode: MaskStroke["mode"], brush: number, ...points: [number, number][]): MaskStroke => ({
    mode,
    size: brush,
    points: points.map(([x, y]) => ({ x, y })),
  });
  const painted = (...strokes: MaskStroke[]) => {
    const pixels = maskPixels(size, strokes);
    return pixels ? [...pixels.keys()].filter((i) => pixels[i] === 0) : [];
  };
  // Measures from a point to the nearest one on the stretch from a to b, with t held between its
  // ends. For a dot the divisor would be 0, hence the 1.
  const near = (x: number, y: number, a: [number, number], b: [number, number], radius: number) => {
    const [dx, dy] = [b[0] - a[0], b[1] - a[1]];
    const t = Math.min(1, Math.max(0, ((x - a[0]) * dx + (y - a[1]) * dy) / (dx ** 2 + dy ** 2 || 1)));
    return Math.hypot(x - a[0] - t * dx, y - a[1] - t * dy) <= radius;
  };
  const lines: [[number, number], [number, number]][] = [
    [
      [20.3, 20.1],
      [20.3, 20.1],
    ],
    [
      [10, 8],
      [50, 31],
    ],
    [
      [50, 8],
      [10, 9],
    ],
    [
      [30, -20],
      [30, 60],
    ],
    [
      [-30, 20],
      [90, 20],
    ],
  ];
  for (const [a, b] of lines) {
    // Pixels count by their centre, hence the 0.5; 6.3 is half the brush of 12.6.
    const expected = Array.from({ length: size.width * size.height }, (_, i) => i).filter((i) =>
      near((i % size.width) + 0.5, Math.floor(i / size.width) + 0.5, a, b, 6.3),
    );
    expect(painted(stroke("paint", 12.6, a, b))).toEqual(expected);
  }
  const dot = [30.4, 20.7] as [number, number];
  expect(painted(stroke("paint", 20, dot), stroke("erase", 20, dot))).toEqual([]);
  // Radius 10 covers about 314 pixels and radius 5 about 79, so some 235 stay painted.
  expect(painted(stroke("paint", 20, dot), stroke("erase", 10, dot)).length).toBeGreaterThan(100);
});
