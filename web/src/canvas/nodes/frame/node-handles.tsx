/*
 * Draws the spots on a node where a drag begins: corners to resize it and dots to connect it.
 * Nothing is moved here; each press is handed to the canvas's gestures with the node's id and the
 * corner or side.
 */
import { getNodeTypeDefinition } from "../../../project/model/node-registry.ts";
import type { CanvasNode } from "../../../types/canvas.ts";
import { useCanvas } from "../../open/canvas-context.ts";
import type { Corner } from "../../open/contract.ts";

const CORNERS: readonly Corner[] = ["top-left", "top-right", "bottom-left", "bottom-right"];

/** Corners that resize the node. */
export function ResizeHandles({ nodeId }: { nodeId: string }) {
  const { gestures } = useCanvas();
  // Only the main button starts a drag; other presses are left alone.
  return CORNERS.map((corner) => (
    <div
      key={corner}
      className="node-corner"
      data-corner={corner}
      onPointerDown={(event) => event.button === 0 && gestures.resize(event, nodeId, corner)}
    />
  ));
}

/** Dots at the edges that connections are drawn from: inputs left, outputs right. */
export function ConnectionHandles({ node }: { node: CanvasNode }) {
  const { gestures } = useCanvas();
  if (node.type === "group") return null;
  // Only an explicit false takes the output away: a type without a definition keeps its dot, and
  // config never has one.
  const hasOutput = node.type !== "config" && getNodeTypeDefinition(node.type)?.hasSourceHandle !== false;
  return (["target", "source"] as const).map(
    (type) =>
      (type === "target" || hasOutput) && (
        <div
          key={type}
          className="node-dot"
          data-handle={type}
          onPointerDown={(event) => event.button === 0 && gestures.connect(event, node.id, type)}
        />
      ),
  );
}
