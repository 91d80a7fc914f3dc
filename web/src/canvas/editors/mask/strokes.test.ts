/*
 * Pins down the history of strokes and the sizes of the brush, as plain values without a canvas.
 */
import { expect, test } from "vitest";
import { addStroke, brushPixels, NO_STROKES, normaliseBrushSize, redo, undo } from "./strokes.ts";

const stroke = (size: number) => ({ mode: "paint", size, points: [{ x: 1, y: 1 }] }) as const;

test("a new stroke ends what could be brought back", () => {
  const two = addStroke(addStroke(NO_STROKES, stroke(10)), stroke(20));
  expect(redo(undo(two))).toEqual(two);
  // The third undo finds nothing left and changes nothing; the stroke undone last stands at the
  // end, where redo takes it.
  expect(undo(undo(undo(two))).undone).toEqual([stroke(20), stroke(10)]);
  expect(addStroke(undo(two), stroke(30))).toEqual({ done: [stroke(10), stroke(30)], undone: [] });
});

test("a brush has even sizes within its bounds, and fits to pictures of any size", () => {
  expect([131, 3, 900].map(normaliseBrushSize)).toEqual([132, 8, 160]);
  const sizes = [
    { width: 1200, height: 800 },
    { width: 4096, height: 6144 },
    { width: 16, height: 16 },
  ];
  // 6144 / 2048 triples the size, 16 / 512 makes it 3.125.
  expect(sizes.map((size) => brushPixels(100, size))).toEqual([100, 300, 3.125]);
});
