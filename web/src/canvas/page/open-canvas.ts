/*
 * Builds the parts of an open canvas and ties them into one object that the actions and gestures
 * are handed. Document and camera come first, because the history is built on the document and the
 * frame layer on both. The frame gestures select the pressed node and then leave the rest of the
 * movement to followPointer. Whoever opens a canvas must call dispose when it closes.
 */
import type { CanvasNode, Viewport } from "../../types/canvas.ts";
import type { GenerationAborts } from "../generation/canvas-host.ts";
import type { FrameGestures } from "../nodes/contract.ts";
import { type Camera, createCamera } from "../surface/camera.ts";
import { createFrameLayer, type FrameLayer } from "../surface/frame-layer.ts";
import { type CanvasContent, type CanvasDocument, createCanvasDocument } from "./canvas-document.ts";
import { type CanvasHistory, createCanvasHistory, type HistoryOptions } from "./canvas-history.ts";
import { createDerived, type Derived } from "./derived.ts";
import { generationAbortsOf } from "./generation-aborts.ts";
import { connectionDrag } from "./interaction/connection-drag.ts";
import { followPointer } from "./interaction/follow-pointer.ts";
import { createHeldKeys, type HeldKeys } from "./interaction/held-keys.ts";
import { resizeGesture } from "./interaction/resize-node.ts";
import { selectNode } from "./interaction/selection.ts";

/** Everything that belongs to one open canvas. It is made when the canvas opens and goes with it. */
export interface OpenCanvas {
  readonly projectId: string;
  readonly canvasId: string;
  readonly document: CanvasDocument;
  readonly camera: Camera;
  readonly history: CanvasHistory;
  readonly derived: Derived;
  readonly frames: FrameLayer;
  readonly held: HeldKeys;
  readonly gestures: FrameGestures;
  /**
   * Looked up by canvas id, and left alone by dispose, unlike history, frames and camera.
   */
  readonly aborts: GenerationAborts;
  /** The record that each frame has drawn last. */
  readonly faces: Map<string, CanvasNode>;
  dispose(): void;
}

export interface CanvasToOpen {
  projectId: string;
  canvasId: string;
  content: CanvasContent;
  viewport: Viewport;
  history?: HistoryOptions;
}

export function openCanvas({ projectId, canvasId, content, viewport, history: options }: CanvasToOpen): OpenCanvas {
  const document = createCanvasDocument(content);
  const camera = createCamera(viewport);
  const history = createCanvasHistory(document, options);
  const frames = createFrameLayer(document, camera);
  const canvas: OpenCanvas = {
    projectId,
    canvasId,
    document,
    camera,
    history,
    frames,
    derived: createDerived(),
    held: createHeldKeys(),
    aborts: generationAbortsOf(canvasId),
    faces: new Map(),
    gestures: {
      // Stopping the event keeps the press from handlers further up, which would otherwise act on
      // it as well. The closure may use canvas before its declaration is complete, as it runs only
      // on a later press.
      connect(event, nodeId, handleType) {
        event.stopPropagation();
        event.preventDefault();
        selectNode(document, event, nodeId);
        const client = { x: event.clientX, y: event.clientY };
        followPointer(event.nativeEvent, connectionDrag(canvas, client, { nodeId, handleType }));
      },
      resize(event, nodeId, corner) {
        event.stopPropagation();
        event.preventDefault();
        selectNode(document, event, nodeId);
        const node = document.node(nodeId);
        // The node is read after the selection; if it is gone, no resize begins.
        if (node) followPointer(event.nativeEvent, resizeGesture(canvas, node, corner));
      },
    },
    // The frame layer was built on the camera, so it is disposed of before it.
    dispose() {
      history.dispose();
      frames.dispose();
      camera.dispose();
    },
  };
  return canvas;
}
