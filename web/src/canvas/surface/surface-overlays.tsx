/*
 * Draws the passing shapes of a gesture, a connection being pulled and a selection box, from the
 * canvas state. Each component returns nothing while its gesture is not under way.
 */
import { useShallow } from "zustand/react/shallow";
import { useCanvas, useCanvasState } from "../open/canvas-context.ts";
import { curveBetween, curvePath, sourceAnchor, targetAnchor } from "./connection-curve.ts";

/** The dashed line from a handle to the pointer, or to the node that would take it. */
export function ConnectionDragPreview() {
  const { board } = useCanvas();
  // The selector builds a new object on each call; the shallow comparison keeps that from counting
  // as a change. An open connection menu pins the line's end to its position, ahead of the moving
  // pointer.
  const { connecting, target, pointer } = useCanvasState(
    useShallow((state) => ({
      connecting: state.connecting,
      target: state.connectionTargetId,
      pointer: state.connectionMenu?.position ?? state.pointerWorld,
    })),
  );
  const node = board.node(connecting?.nodeId);
  if (!connecting || !node) return null;
  const hovered = board.node(target);
  // The curve runs from source to target whichever handle was pulled, so a pull from a target
  // handle has its free end at the start.
  const [start, end] =
    connecting.handleType === "source"
      ? [sourceAnchor(node), hovered ? targetAnchor(hovered) : pointer]
      : [hovered ? sourceAnchor(hovered) : pointer, targetAnchor(node)];
  return (
    <svg className="canvas-lines" aria-hidden="true">
      <path className="canvas-line-preview" d={curvePath(curveBetween(start, end, 0))} />
    </svg>
  );
}

export function BoxSelection() {
  const box = useCanvasState((state) => state.boxSelection);
  if (!box) return null;
  return (
    <svg className="canvas-lines" aria-hidden="true">
      <rect className="canvas-box" {...box} />
    </svg>
  );
}
