import type { Size } from "../../../types/canvas.ts";
import type { MaskStroke } from "../../images/contract.ts";

export const BRUSH_SIZES = { min: 8, max: 160, step: 2 } as const;

export interface Brush {
  mode: MaskStroke["mode"];
  /** Its diameter, in pixels of a picture of usual size. */
  size: number;
}
export const NEW_BRUSH: Brush = { mode: "paint", size: 100 };

export function normaliseBrushSize(value: number): number {
  const { min, max, step } = BRUSH_SIZES;
  return Math.min(max, Math.max(min, Math.round(value / step) * step));
}

/** Between these the sizes of the brush are pixels. Elsewhere the largest one would be a hair, or the smallest a flood. */
const USUAL_EDGES = { min: 512, max: 2048 };
export function brushPixels(size: number, picture: Size): number {
  const edge = Math.max(picture.width, picture.height);
  return (size * edge) / Math.min(USUAL_EDGES.max, Math.max(USUAL_EDGES.min, edge));
}

/** What was painted, and what undo has taken back. */
export interface Strokes {
  done: readonly MaskStroke[];
  undone: readonly MaskStroke[];
}
export const NO_STROKES: Strokes = { done: [], undone: [] };

export const addStroke = ({ done }: Strokes, stroke: MaskStroke): Strokes => ({ done: [...done, stroke], undone: [] });

export function undo({ done, undone }: Strokes): Strokes {
  const last = done.at(-1);
  return last ? { done: done.slice(0, -1), undone: [...undone, last] } : { done, undone };
}

export function redo({ done, undone }: Strokes): Strokes {
  const last = undone.at(-1);
  return last ? { done: [...done, last], undone: undone.slice(0, -1) } : { done, undone };
}
