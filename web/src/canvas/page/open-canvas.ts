import type { CanvasNode } from "../../types/canvas.ts";
import type { FrameGestures, ReferenceSelectionState } from "../nodes/contract.ts";
import type { Camera } from "../surface/camera.ts";
import type { CanvasDocument, CanvasState } from "./canvas-document.ts";
import type { CanvasHistory } from "./canvas-history.ts";
import type { Derived } from "./derived.ts";

/** Everything that belongs to one open canvas. It is made when the canvas opens and goes with it. */
export interface OpenCanvas {
  readonly projectId: string;
  readonly canvasId: string;
  readonly document: CanvasDocument;
  readonly camera: Camera;
  readonly history: CanvasHistory;
  readonly derived: Derived;
  readonly gestures: FrameGestures;
  /** The record that each frame has drawn last. */
  readonly faces: Map<string, CanvasNode>;
  referenceState(state: CanvasState, nodeId: string): ReferenceSelectionState;
}
