/*
 * Checks how crop rectangles are fitted, resized and described, with fixed examples first and then
 * a sweep over pictures, ratios, handles and pulls.
 */
import { expect, test } from "vitest";
import { cropBox } from "../../images/pixels.ts";
import {
  CROP_HANDLES,
  cropRatioOf,
  DEFAULT_CROP_RECT,
  fitCropToRatio,
  pixelRatioOf,
  reducedRatioText,
  resizeCropRect,
} from "./crop-rect.ts";

/**
 * Twice as wide as high, so that equal fractions aren't equal pixels and a mix-up of the two would
 * show.
 */
const WIDE = { width: 1000, height: 500 };
const round = (rect: object) =>
  Object.fromEntries(Object.entries(rect).map(([key, value]) => [key, Math.round(value * 1e6) / 1e6]));

test("a ratio is one of pixels, and the crop keeps its middle", () => {
  // A square needs half the fraction in width: 0.76 * 0.5 = 0.38. The 0.38 left over is split
  // evenly, which puts x at 0.12 + 0.19 = 0.31.
  const square = fitCropToRatio(DEFAULT_CROP_RECT, 1, WIDE);
  expect(round(square)).toEqual({ x: 0.31, y: 0.12, width: 0.38, height: 0.76 });
  expect(reducedRatioText(cropBox(square, WIDE))).toBe("1:1");
  expect(round(fitCropToRatio(DEFAULT_CROP_RECT, cropRatioOf("original", WIDE, undefined) ?? 0, WIDE))).toEqual(
    round(DEFAULT_CROP_RECT),
  );
  expect(reducedRatioText({ width: 192, height: 108 })).toBe("16:9");
});

test("a corner pulled past the picture takes all of it, a side pulled past the other one leaves the least", () => {
  expect(resizeCropRect(DEFAULT_CROP_RECT, { x: 3, y: 3 }, "se", WIDE)).toEqual({ x: 0, y: 0, width: 1, height: 1 });
  // The width stops at 0.06, and the frame is pushed back inside, to 1 - 0.06.
  expect(resizeCropRect(DEFAULT_CROP_RECT, { x: 3, y: 0 }, "w", WIDE)).toMatchObject({ x: 0.94, width: 0.06 });
  // The height falls to 0.36 and the width follows. The bottom stays at 0.88, as only the top was
  // pulled.
  const flat = resizeCropRect(DEFAULT_CROP_RECT, { x: 0, y: 0.4 }, "n", WIDE, 16 / 9);
  expect(flat.y + flat.height).toBeCloseTo(0.88);
  expect(pixelRatioOf(flat, WIDE)).toBeCloseTo(16 / 9);
});

test("whatever is pulled how far, a locked crop keeps its ratio and stays inside the picture", () => {
  for (const picture of [WIDE, { width: 300, height: 4000 }, { width: 16, height: 16 }]) {
    // The last two can't have the shortest side: 0.02 on the wide picture gives a width of 0.01 at
    // full height. That is why only zero is the lower bound below.
    for (const ratio of [1, 16 / 9, 9 / 16, 0.02, 40]) {
      const start = fitCropToRatio(DEFAULT_CROP_RECT, ratio, picture);
      for (const handle of CROP_HANDLES) {
        for (const [x, y] of [
          [2, 0.1],
          [-2, 3],
          [0.05, -0.02],
          [-0.3, -0.3],
        ] as const) {
          const rect = resizeCropRect(start, { x, y }, handle, picture, ratio);
          expect(pixelRatioOf(rect, picture)).toBeCloseTo(ratio);
          expect(Math.min(rect.x, rect.y, rect.width, rect.height)).toBeGreaterThanOrEqual(0);
          // The margin allows for floating-point rounding in the sums.
          expect(Math.max(rect.x + rect.width, rect.y + rect.height)).toBeLessThanOrEqual(1 + 1e-9);
        }
      }
    }
  }
});
