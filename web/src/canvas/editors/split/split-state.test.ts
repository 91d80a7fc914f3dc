/*
 * Pins down how cut lines are set, added, moved and undone, on plain states without a dialog.
 * Lines are fractions of the picture, so rounding matters, and some results are compared only
 * closely.
 */
import { expect, test } from "vitest";
import {
  addLine,
  moveLine,
  redo,
  removeSelected,
  type SplitState,
  START,
  setCount,
  takeLine,
  undo,
} from "./split-state.ts";

/**
 * Starts with no selection and an empty history, so what a test finds there comes from its own
 * calls.
 */
const withLines = (horizontalLines: number[], verticalLines: number[]): SplitState => ({
  ...START,
  spec: { horizontalLines, verticalLines },
});

test("a count makes equal pieces of its own axis alone, within bounds", () => {
  const { spec } = setCount(withLines([0.2], [0.3]), "horizontal", 3);
  expect(spec).toEqual({ horizontalLines: [1 / 3, 2 / 3], verticalLines: [0.3] });
  const rows = (count: number) => setCount(START, "horizontal", count).spec.horizontalLines.length + 1;
  // 0 is raised to 1, 13 cut to 12 and 2.6 rounded to 3.
  expect([0, 13, 2.6].map(rows)).toEqual([1, 12, 3]);
});

test("a new line halves the widest gap, the first of equal ones, and is the selected one", () => {
  const added = addLine(withLines([0.2, 0.3], [0.25, 0.5, 0.75]), "horizontal");
  // The gaps are 0.2, 0.1 and 0.7, so the new line lies at 0.3 + 0.35.
  expect(added.spec.horizontalLines[2]).toBeCloseTo(0.65);
  expect(added.selected).toEqual({ axis: "horizontal", index: 2 });
  expect(addLine(added, "vertical").spec.verticalLines[0]).toBe(0.125);
  // Computed thirds may differ in their last digits; the first gap has to win all the same.
  const thirds = setCount(START, "vertical", 3);
  expect(addLine(thirds, "vertical").spec.verticalLines[0]).toBeCloseTo(1 / 6);
  expect(removeSelected(added).spec.horizontalLines).toEqual([0.2, 0.3]);
});

test("a line stops before its neighbours and the edges", () => {
  const state = withLines([], [0.4, 0.6]);
  const move = (index: number, to: number) =>
    moveLine(state, { axis: "vertical", index }, to).spec.verticalLines[index];
  // The first line stops 0.01 short of its neighbour at 0.6, the others as far from the edges.
  expect([move(0, 0.9), move(0, -1), move(1, 2)]).toEqual([0.59, 0.01, 0.99]);
});

test("the way back is 50 steps long, a press on a line is one, and a new change ends the way forward", () => {
  let state = START;
  for (let i = 0; i < 60; i += 1) state = setCount(state, "vertical", (i % 11) + 2);
  let steps = 0;
  for (let past = undo(state); past; past = undo(past)) {
    steps += 1;
    state = past;
  }
  expect(steps).toBe(50);
  expect(redo(state)?.done).toHaveLength(1);
  const taken = takeLine(state, { axis: "vertical", index: 0 });
  // Taking a line leaves the lines as they were, yet adds a step and empties what redo could bring
  // back.
  expect([undo(taken)?.spec, redo(taken)]).toEqual([state.spec, undefined]);
});
