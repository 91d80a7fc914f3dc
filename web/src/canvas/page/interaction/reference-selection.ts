import { randomId } from "../../../lib/ids.ts";
import { isReferenceableNode } from "../../graph/references.ts";
import type { ReferenceSelectionState } from "../../nodes/contract.ts";
import type { CanvasDocument, CanvasState } from "../canvas-document.ts";
import type { Derived } from "../derived.ts";

/** What the target takes already, each group with its members; links that only tell an origin don't count. */
function referencesOf(state: CanvasState, derived: Derived, target: string): ReadonlySet<string> {
  const ids = new Set<string>();
  for (const { fromNodeId, toNodeId, lineage } of state.connections) {
    if (toNodeId !== target || lineage) continue;
    ids.add(fromNodeId);
    for (const member of derived.groupMembers(state, fromNodeId)) ids.add(member);
  }
  return ids;
}

/** Whether a node is the one that chooses, may be chosen, or is out of the question. */
export function referenceStateOf(state: CanvasState, derived: Derived, nodeId: string): ReferenceSelectionState {
  const { referenceTargetId: target, nodes } = state;
  if (!target) return "disabled";
  if (nodeId === target) return "target";
  const node = nodes.find((one) => one.id === nodeId);
  const isFree = node && isReferenceableNode(node, nodes, { strictReferences: true });
  return isFree && !referencesOf(state, derived, target).has(nodeId) ? "available" : "disabled";
}

/** From now on a press on a node makes it a reference of this one. */
export function startReferenceSelection(document: CanvasDocument, nodeId: string): void {
  document.set({
    referenceTargetId: nodeId,
    selectedNodeIds: new Set([nodeId]),
    selectedConnectionId: null,
    dialogNodeId: null,
  });
}

export function pickReference(document: CanvasDocument, derived: Derived, nodeId: string): void {
  const state = document.getState();
  const target = state.referenceTargetId;
  if (!target || referenceStateOf(state, derived, nodeId) !== "available") return;
  const connection = { id: randomId(), fromNodeId: nodeId, toNodeId: target };
  document.edit({ connections: [...state.connections, connection] });
}

export function finishReferenceSelection(document: CanvasDocument): void {
  const { referenceTargetId } = document.getState();
  if (!referenceTargetId) return;
  document.set({
    referenceTargetId: null,
    selectedNodeIds: new Set([referenceTargetId]),
    dialogNodeId: referenceTargetId,
  });
}
