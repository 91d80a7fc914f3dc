import type { GridSplitSpec } from "../../images/contract.ts";

export const MAX_GRID_COUNT = 12;
const HISTORY_LIMIT = 50;
/** Between two lines, and between a line and the edge. */
const LEAST_GAP = 0.01;

export type Axis = "horizontal" | "vertical";
export interface CutLine {
  axis: Axis;
  index: number;
}

/** The lines that cut a picture, with the way back. */
export interface SplitState {
  spec: GridSplitSpec;
  selected: CutLine | null;
  done: readonly GridSplitSpec[];
  undone: readonly GridSplitSpec[];
}

export const START: SplitState = {
  spec: { horizontalLines: [0.5], verticalLines: [0.5] },
  selected: null,
  done: [],
  undone: [],
};

const keyOf = (axis: Axis): keyof GridSplitSpec => `${axis}Lines`;
export const linesOf = ({ spec }: SplitState, axis: Axis): readonly number[] => spec[keyOf(axis)];
const withLines = (spec: GridSplitSpec, axis: Axis, lines: readonly number[]): GridSplitSpec => ({
  ...spec,
  [keyOf(axis)]: lines,
});

const step = (state: SplitState, spec: GridSplitSpec, selected: CutLine | null = null): SplitState => ({
  spec,
  selected,
  done: [...state.done, state.spec].slice(-HISTORY_LIMIT),
  undone: [],
});

const equalLines = (count: number): number[] => Array.from({ length: count - 1 }, (_, i) => (i + 1) / count);

/** That many rows (horizontal lines) or columns, all of one size. */
export function setCount(state: SplitState, axis: Axis, wanted: number): SplitState {
  const count = Math.min(MAX_GRID_COUNT, Math.max(1, Math.round(wanted)));
  return step(state, withLines(state.spec, axis, equalLines(count)));
}

/** A new line in the middle of the widest gap. */
export function addLine(state: SplitState, axis: Axis): SplitState {
  const lines = linesOf(state, axis);
  const gaps = [...lines, 1].map((end, i) => ({ end, width: end - (lines[i - 1] ?? 0) }));
  // Equal gaps differ by a hair: the first of them is meant.
  const widest = gaps.reduce((best, gap) => (gap.width > best.width + 1e-9 ? gap : best));
  const line = widest.end - widest.width / 2;
  const next = [...lines, line].toSorted((a, b) => a - b);
  return step(state, withLines(state.spec, axis, next), { axis, index: next.indexOf(line) });
}

export function removeSelected(state: SplitState): SplitState {
  const { selected, spec } = state;
  if (!selected) return state;
  const rest = linesOf(state, selected.axis).filter((_, i) => i !== selected.index);
  return step(state, withLines(spec, selected.axis, rest));
}

export const resetLines = (state: SplitState): SplitState =>
  step(state, {
    horizontalLines: equalLines(state.spec.horizontalLines.length + 1),
    verticalLines: equalLines(state.spec.verticalLines.length + 1),
  });

/** A line is taken hold of: what follows until it is let go is one step. */
export const takeLine = (state: SplitState, line: CutLine): SplitState => step(state, state.spec, line);

/** Lines never cross. */
export function moveLine(state: SplitState, { axis, index }: CutLine, to: number): SplitState {
  const lines = linesOf(state, axis);
  const low = (lines[index - 1] ?? 0) + LEAST_GAP;
  const high = (lines[index + 1] ?? 1) - LEAST_GAP;
  const line = Math.max(low, Math.min(high, to));
  return { ...state, spec: withLines(state.spec, axis, lines.with(index, line)) };
}

export function undo({ spec, done, undone }: SplitState): SplitState | undefined {
  const last = done.at(-1);
  return last && { spec: last, selected: null, done: done.slice(0, -1), undone: [...undone, spec] };
}
export function redo({ spec, done, undone }: SplitState): SplitState | undefined {
  const next = undone.at(-1);
  return next && { spec: next, selected: null, done: [...done, spec], undone: undone.slice(0, -1) };
}
