import type { ComponentType, PointerEvent } from "react";

/** The corner that a resize takes hold of. */
export type Corner = "top-left" | "top-right" | "bottom-left" | "bottom-right";

/**
 * The surface owns the element of a node: it carries `data-node-id`, stands at the node's place, has its size,
 * moves with a drag, and takes presses (selection, drag, pan), hovers and context menus.
 * The frame fills that element: title above it, body, handles, the open panel below it. It asks for what it needs
 * by id, with the hooks of `canvas-context.ts`, and stops the pointer-down of anything that must
 * neither select, drag nor pan (a React `stopPropagation` is enough).
 */
export type NodeFrameComponent = ComponentType<{ nodeId: string }>;

/** What a frame shows of the canvas around it. */
export interface NodeView {
  isSelected: boolean;
  /** Joined to the node in focus, or a member of a group that is. */
  isRelated: boolean;
  isFocus: boolean;
  isHovered: boolean;
  isConnectionTarget: boolean;
  /** Some connection is being drawn: the handles show. */
  isConnecting: boolean;
  isGroupDropTarget: boolean;
  isBatchExpanded: boolean;
  /** Its own text is open for writing. */
  isEdited: boolean;
  /** The panel below the node is open, and nothing that hides it is going on. */
  isPanelOpen: boolean;
  /** Set while some node chooses its references on the canvas. */
  reference: ReferenceSelectionState | null;
}
export type ReferenceSelectionState = "target" | "disabled" | "available";

/** Gestures that begin on a frame's handles and go on over the whole page. */
export interface FrameGestures {
  /** Begins a connection: "target" from the left handle, "source" from the right one. */
  connect(event: PointerEvent, nodeId: string, handleType: "source" | "target"): void;
  resize(event: PointerEvent, nodeId: string, corner: Corner): void;
}
