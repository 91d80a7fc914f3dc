/*
 * Lets one node choose others as its references by presses on them. The choice is under way as
 * long as referenceTargetId is set in the document state: starting sets it, a pick adds a
 * connection from the pressed node to the target and leaves it set, and finishing clears it and
 * opens the target's panel.
 */
import { randomId } from "../../../lib/ids.ts";
import { isReferenceableNode } from "../../graph/references.ts";
import type { ReferenceSelectionState } from "../../nodes/contract.ts";
import type { CanvasDocument } from "../canvas-document.ts";
import type { Derived } from "../derived.ts";

/** Whether a node is the one that chooses, may be chosen, or is out of the question. */
export function referenceStateOf(document: CanvasDocument, derived: Derived, nodeId: string): ReferenceSelectionState {
  const state = document.getState();
  if (nodeId === state.referenceTargetId) return "target";
  const node = document.node(nodeId);
  const isFree = node && isReferenceableNode(node, state.nodes, { strictReferences: true });
  // An unknown node comes out as disabled, and so does one already chosen.
  return isFree && !derived.chosenReferences(state).has(nodeId) ? "available" : "disabled";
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
  // This check keeps out the target itself, whose state is "target", and a second press on a
  // chosen node, which would add a duplicate connection.
  if (!target || referenceStateOf(document, derived, nodeId) !== "available") return;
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
