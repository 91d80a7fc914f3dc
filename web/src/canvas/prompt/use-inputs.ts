import { useMemo } from "react";
import { useShallow } from "zustand/react/shallow";
import type { CanvasNode } from "../../types/canvas.ts";
import type { ReferenceInput } from "../generation/reference-input.ts";
import { collectUpstreamInputs } from "../generation/upstream-inputs.ts";
import { groupReferenceMembers, type ReferenceOptions, upstreamReferenceNodes } from "../graph/references.ts";
import { useCanvas, useCanvasState } from "../page/canvas-context.ts";
import type { CanvasState } from "../page/canvas-document.ts";

/** Some nodes of the canvas; the list stays the same while they only move. */
export function usePickedNodes(pick: (state: CanvasState) => CanvasNode[]): readonly CanvasNode[] {
  const { document } = useCanvas();
  const faces = useCanvasState(
    useShallow((state) => pick(state).flatMap(({ id, title, metadata }) => [id, title, metadata])),
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: the faces tell when to pick anew.
  return useMemo(() => pick(document.getState()), [faces, document]);
}

/** What flows into a node. */
export function useUpstreamInputs(nodeId: string, { strictReferences = false }: ReferenceOptions = {}) {
  const { document } = useCanvas();
  const options = { strictReferences };
  const involved = usePickedNodes(({ nodes, connections }) =>
    upstreamReferenceNodes(nodeId, nodes, connections, options).flatMap((node) =>
      node.type === "group" ? [node, ...groupReferenceMembers(node.id, nodes, options)] : node,
    ),
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: the nodes involved tell when to collect anew.
  return useMemo((): readonly ReferenceInput[] => {
    const { nodes, connections } = document.getState();
    return collectUpstreamInputs(nodeId, nodes, connections, { strictReferences });
  }, [involved, document, nodeId, strictReferences]);
}
