import { randomId } from "../../../lib/ids.ts";
import { isReferenceableNode } from "../../../project/graph/references.ts";
import type { Board } from "../board.ts";
import type { ReferenceSelectionState } from "../contract.ts";
import type { Derived } from "../derived.ts";

/** Whether a node is the one that chooses, may be chosen, or is out of the question. */
export function referenceStateOf(board: Board, derived: Derived, nodeId: string): ReferenceSelectionState {
  const state = board.getState();
  if (nodeId === state.referenceTargetId) return "target";
  const node = board.node(nodeId);
  const isFree = node && isReferenceableNode(node, state.nodes, { strictReferences: true });
  return isFree && !derived.chosenReferences(state).has(nodeId) ? "available" : "disabled";
}

/** From now on a press on a node makes it a reference of this one, whose prompt has the caret there. */
export function startReferenceSelection(board: Board, nodeId: string, caret: number | null = null): void {
  board.set({
    referenceTargetId: nodeId,
    freshCaret: caret,
    selectedNodeIds: new Set([nodeId]),
    selectedConnectionId: null,
    dialogNodeId: null,
  });
}

export function pickReference(board: Board, derived: Derived, nodeId: string): void {
  const state = board.getState();
  const target = state.referenceTargetId;
  if (!target || referenceStateOf(board, derived, nodeId) !== "available") return;
  const connection = { id: randomId(), fromNodeId: nodeId, toNodeId: target };
  board.edit({ connections: [...state.connections, connection] });
}

export function finishReferenceSelection(board: Board): void {
  const { referenceTargetId } = board.getState();
  if (!referenceTargetId) return;
  board.set({
    referenceTargetId: null,
    selectedNodeIds: new Set([referenceTargetId]),
    dialogNodeId: referenceTargetId,
    freshNodeId: referenceTargetId,
  });
}
