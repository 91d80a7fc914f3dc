import type { Point, Rect, Size } from "../../types/canvas.ts";

/** Fractions of a picture: x and width of its width, y and height of its height. */
export type CropRect = Rect;

/** Where a picture is cut, in fractions of its height and its width, ascending. */
export interface GridSplitSpec {
  horizontalLines: readonly number[];
  verticalLines: readonly number[];
}

export const UPSCALE_ALGORITHMS = ["high", "bilinear", "nearest"] as const;
export type UpscaleAlgorithm = (typeof UPSCALE_ALGORITHMS)[number];
export interface UpscaleSpec {
  targetLongEdge: number;
  algorithm: UpscaleAlgorithm;
}

/** One movement of the brush, in pixels of the picture. */
export interface MaskStroke {
  mode: "paint" | "erase";
  /** The diameter of the brush. */
  size: number;
  points: readonly Point[];
}

/** A picture that was made, as a PNG. */
export interface MadePicture extends Size {
  blob: Blob;
}
/** Counted from 0 at the upper left; the place in pixels of the original. */
export interface GridTile extends MadePicture {
  row: number;
  column: number;
  box: Rect;
}

/** What the worker does, by the kind of the task: what it is told, and what it answers. */
export interface ImageTasks {
  measure: { told: object; answer: Size };
  upright: { told: { type: "image/jpeg" | "image/png" }; answer: Blob };
  shrink: { told: Size; answer: Blob };
  cover: { told: { edge: number }; answer: Blob };
  crop: { told: { rect: CropRect }; answer: MadePicture };
  split: { told: GridSplitSpec; answer: GridTile[] };
  upscale: { told: UpscaleSpec; answer: MadePicture };
  mask: { told: Size & { strokes: readonly MaskStroke[] }; answer: Blob | null };
}
export type ImageTaskKind = keyof ImageTasks;
export type ImageTask<K extends ImageTaskKind = ImageTaskKind> = {
  [Kind in K]: { kind: Kind } & ImageTasks[Kind]["told"];
}[K];

/** What only the page can draw comes as a bitmap; a mask needs no picture. */
export type ImageSource = Blob | ImageBitmap | null;
export interface ImageRequest {
  id: number;
  /** Or the address of a file. */
  source: ImageSource | string;
  task: ImageTask;
}
export type ImageReply = { id: number; answer: ImageTasks[ImageTaskKind]["answer"] } | { id: number; failed: true };
