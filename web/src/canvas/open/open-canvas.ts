import type { CanvasNode, Viewport } from "../../types/canvas.ts";
import { type Board, type CanvasContent, createBoard } from "./board.ts";
import type { FrameGestures } from "./contract.ts";
import { createDerived, type Derived } from "./derived.ts";
import { generationAbortsOf } from "./generation-aborts.ts";
import { connectionDrag } from "./gestures/connection-drag.ts";
import { followPointer } from "./gestures/follow-pointer.ts";
import { createHeldKeys, type HeldKeys } from "./gestures/held-keys.ts";
import { takeFocusFrom } from "./gestures/press.ts";
import { resizeGesture } from "./gestures/resize-node.ts";
import { clickNode, holdNode } from "./gestures/selection.ts";
import { chosenTool } from "./gestures/tool.ts";
import { type CanvasHistory, createCanvasHistory, type HistoryOptions } from "./history.ts";
import type { GenerationAborts } from "./host-contract.ts";
import type { CanvasSteps } from "./left-steps.ts";
import { type MediaRenewal, renewMedia } from "./renew-media.ts";
import { followTyping, type Typing } from "./typing.ts";
import { type Camera, createCamera } from "./view/camera.ts";
import { createFrameLayer, type FrameLayer } from "./view/frame-layer.ts";

/** Everything that belongs to one open canvas. It is made when the canvas opens and goes with it. */
export interface OpenCanvas {
  readonly projectId: string;
  readonly canvasId: string;
  readonly board: Board;
  readonly camera: Camera;
  readonly history: CanvasHistory;
  readonly derived: Derived;
  readonly frames: FrameLayer;
  /** Whoever uses the media of nodes beyond the view waits for `media.ready` first. */
  readonly media: MediaRenewal;
  readonly held: HeldKeys;
  readonly gestures: FrameGestures;
  readonly aborts: GenerationAborts;
  /** What the user is writing now, and what he has written since that time. */
  typing(since?: number): Typing[];
  /** The record that each frame has drawn last. */
  readonly faces: Map<string, CanvasNode>;
  /** Ends it, and gives what the next visit can still take back. */
  dispose(): CanvasSteps;
}

export interface CanvasToOpen {
  projectId: string;
  canvasId: string;
  content: CanvasContent;
  viewport: Viewport;
  history?: HistoryOptions;
}

export function openCanvas({ projectId, canvasId, content, viewport, history: options }: CanvasToOpen): OpenCanvas {
  const board = createBoard(content);
  board.set({ tool: chosenTool() });
  const camera = createCamera(viewport);
  const history = createCanvasHistory(board, options);
  const frames = createFrameLayer(board, camera);
  const media = renewMedia({ board, frames });
  const canvas: OpenCanvas = {
    projectId,
    canvasId,
    board,
    camera,
    history,
    frames,
    media,
    derived: createDerived(),
    held: createHeldKeys(),
    aborts: generationAbortsOf(canvasId),
    typing: followTyping(board),
    faces: new Map(),
    gestures: {
      connect(event, nodeId, handleType) {
        event.stopPropagation();
        event.preventDefault();
        const wasSelected = board.getState().selectedNodeIds.has(nodeId);
        holdNode(board, event, nodeId);
        const client = { x: event.clientX, y: event.clientY };
        const dot = event.currentTarget;
        // Whoever draws a connection may be writing the prompt that it is for.
        const click = () => {
          takeFocusFrom(dot);
          clickNode(board, event, nodeId, wasSelected);
        };
        followPointer(event.nativeEvent, connectionDrag(canvas, client, { nodeId, handleType }, click));
      },
      resize(event, nodeId, corner) {
        event.stopPropagation();
        event.preventDefault();
        takeFocusFrom(event.currentTarget);
        holdNode(board, event, nodeId);
        const node = board.node(nodeId);
        const client = { x: event.clientX, y: event.clientY };
        if (node) followPointer(event.nativeEvent, resizeGesture(canvas, client, node, corner));
      },
    },
    dispose() {
      media.stop();
      frames.dispose();
      camera.dispose();
      return history.dispose();
    },
  };
  return canvas;
}
