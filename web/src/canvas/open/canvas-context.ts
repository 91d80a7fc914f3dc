import { createContext, use, useSyncExternalStore } from "react";
import { useShallow } from "zustand/react/shallow";
import { knownNode } from "../../project/model/node-fields.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import type { CanvasState } from "./board.ts";
import type { NodeView } from "./contract.ts";
import { referenceStateOf } from "./gestures/reference-selection.ts";
import type { OpenCanvas } from "./open-canvas.ts";

export const CanvasContext = createContext<OpenCanvas | null>(null);

/** The open canvas: its board, camera, history and gestures. Handlers read `board.getState()`. */
export function useCanvas(): OpenCanvas {
  const canvas = use(CanvasContext);
  if (!canvas) throw new Error("no canvas is open here");
  return canvas;
}

/** Renders again only when the selected value changes; select the least, and lists or objects with `useShallow`. */
export function useCanvasState<T>(select: (state: CanvasState) => T): T {
  const { board } = useCanvas();
  return useSyncExternalStore(board.subscribe, () => select(board.getState()));
}

const sameFace = (a: CanvasNode | undefined, b: CanvasNode | undefined) =>
  a === b ||
  (a !== undefined &&
    b !== undefined &&
    a.metadata === b.metadata &&
    a.title === b.title &&
    a.type === b.type &&
    a.width === b.width &&
    a.height === b.height);

/**
 * The node's record, renewed when anything but its place changes: a drag renders no face.
 * Whoever needs the place, or what plug-ins keep in their own way, reads `board.node(id)`.
 */
export function useNode(id: string): CanvasNode | undefined {
  const { board, faces } = useCanvas();
  const face = useSyncExternalStore(board.subscribe, () => {
    const node = board.node(id);
    const face = faces.get(id);
    if (sameFace(face, node)) return face;
    if (node) faces.set(id, node);
    else faces.delete(id);
    return node;
  });
  return face && knownNode(face);
}

/** What a frame shows of the canvas around it. */
export function useNodeView(id: string): NodeView {
  const { board, derived } = useCanvas();
  return useCanvasState(
    useShallow((state): NodeView => {
      const related = derived.related(state);
      return {
        isSelected: state.selectedNodeIds.has(id),
        isRelated: related.nodes.has(id),
        isFocus: related.focusId === id,
        isHovered: state.hoveredNodeId === id,
        isConnectionTarget: state.connectionTargetId === id,
        isConnecting: state.connecting !== null,
        isGroupDropTarget: state.groupDropTargetId === id,
        isBatchExpanded: state.expandedBatchNodeIds.has(id),
        isEdited: state.editedTextId === id,
        isPanelOpen: state.dialogNodeId === id && !state.resizingNode && !state.boxSelection,
        reference: state.referenceTargetId ? referenceStateOf(board, derived, id) : null,
      };
    }),
  );
}

/** Renders again only when the value taken from the zoom changes: `useZoom((k) => k < 0.75)`. */
export function useZoom<T>(select: (k: number) => T): T {
  const { camera } = useCanvas();
  return useSyncExternalStore(camera.subscribe, () => select(camera.get().k));
}
