import { useEffect, useLayoutEffect, useRef } from "react";
import { getNodeTypeDefinition } from "../../../project/model/node-registry.ts";
import { isBuiltinNodeType } from "../../../project/model/node-types.ts";
import type { CanvasNode } from "../../../types/canvas.ts";
import { useCanvas, useCanvasState } from "../../open/canvas-context.ts";
import { revealPanel } from "../../open/view/reveal-panel.ts";
import { GenerationPanel } from "../../prompt/generation-panel.tsx";
import { createNodeContext } from "../node-context.ts";

/** Whoever writes in it reads it at every zoom: it stays as large as at 100 %, and moves with its node. */
function useFixedSize() {
  const { camera } = useCanvas();
  const panel = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const takeZoomBack = () => {
      if (panel.current) panel.current.style.scale = `${1 / camera.get().k}`;
    };
    takeZoomBack();
    return camera.subscribe(takeZoomBack);
  }, [camera]);
  return panel;
}

/** Whether something can open below such a node. */
export function hasPanel({ type }: CanvasNode): boolean {
  const definition = getNodeTypeDefinition(type);
  return type !== "group" && !definition?.hidePanel && (definition !== undefined || isBuiltinNodeType(type));
}

/** What opens below a node: its type's own panel, or the one that every kind of generation has. */
export function NodePanel({ node }: { node: CanvasNode }) {
  const canvas = useCanvas();
  const panel = useFixedSize();
  const isConnecting = useCanvasState((state) => state.connecting !== null);
  useEffect(() => {
    const { board } = canvas;
    const { freshNodeId } = board.getState();
    board.set({ freshNodeId: null, freshCaret: null });
    if (freshNodeId === node.id) revealPanel(canvas, node.id);
  }, [canvas, node.id]);
  if (!hasPanel(node)) return null;
  const OwnPanel = getNodeTypeDefinition(node.type)?.Panel;
  return (
    <div ref={panel} className="node-panel" data-canvas-no-zoom data-connecting={isConnecting || undefined}>
      {OwnPanel ? (
        <OwnPanel ctx={createNodeContext(canvas, node)} onClose={() => canvas.board.set({ dialogNodeId: null })} />
      ) : (
        <GenerationPanel nodeId={node.id} />
      )}
    </div>
  );
}
