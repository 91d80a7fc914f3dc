import { useMemo } from "react";
import { useShallow } from "zustand/react/shallow";
import { groupReferenceMembers, upstreamReferenceNodes } from "../../project/graph/references.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import type { CanvasState } from "../open/board.ts";
import { useCanvas, useCanvasState } from "../open/canvas-context.ts";
import type { ReferenceInput } from "./reference-input.ts";
import { collectUpstreamInputs, type InputOptions } from "./upstream-inputs.ts";

/** Some nodes of the canvas; the list stays the same while they only move. */
export function usePickedNodes(pick: (state: CanvasState) => CanvasNode[]): readonly CanvasNode[] {
  const { board } = useCanvas();
  const faces = useCanvasState(
    useShallow((state) => pick(state).flatMap(({ id, title, metadata }) => [id, title, metadata])),
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: the faces tell when to pick anew.
  return useMemo(() => pick(board.getState()), [faces, board]);
}

/** What flows into a node. */
export function useUpstreamInputs(
  nodeId: string,
  { strictReferences = false, mode }: Pick<InputOptions, "strictReferences" | "mode"> = {},
) {
  const { board } = useCanvas();
  const options = { strictReferences };
  const involved = usePickedNodes(({ nodes, connections }) =>
    upstreamReferenceNodes(nodeId, nodes, connections, options).flatMap((node) =>
      node.type === "group" ? [node, ...groupReferenceMembers(node.id, nodes, options)] : node,
    ),
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: the nodes involved tell when to collect anew.
  return useMemo((): readonly ReferenceInput[] => {
    const { nodes, connections } = board.getState();
    return collectUpstreamInputs(nodeId, nodes, connections, { strictReferences, mode });
  }, [involved, board, nodeId, strictReferences, mode]);
}
