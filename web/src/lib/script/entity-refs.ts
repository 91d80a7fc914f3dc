import type { CanvasNode } from "../../types/canvas.ts";
import type { EntityRefSlot, EntityRefSource } from "../../types/script.ts";
import { recordOf, text } from "../fields.ts";
import { isAtWork, pictureFileOf } from "./node-picture.ts";

// How a reference image gets into the slot of its character, scene or prop.

/** Which slot a node's picture is for. */
export interface ScriptEntityRef {
  entityId: string;
  refId: string;
}
const readRef = recordOf<ScriptEntityRef>({ entityId: text, refId: text }, "entityId", "refId");

export interface EntityRefPatch extends ScriptEntityRef {
  patch: EntityRefSource;
}

/** What a node that was made for a slot has to give to it. */
export function entityRefPatchFromNode({ id, metadata }: CanvasNode): EntityRefPatch | undefined {
  const ref = readRef(metadata.scriptEntityRef);
  const file = pictureFileOf(metadata);
  return ref && file && { ...ref, patch: { state: "ready", source: "generated", nodeId: id, ...file } };
}

/** Whether the slot still wants the node's picture: the user may have chosen another one meanwhile. */
export function shouldApplyEntityRefPatch(slot: EntityRefSlot | undefined, { id }: Pick<CanvasNode, "id">): boolean {
  if (!slot) return false;
  if (slot.failedNodeId === id) return true;
  // The user has chosen another picture, whose file is still being copied.
  if (slot.state === "queued" && slot.source === "library") return false;
  if (slot.nodeId && slot.nodeId !== id) return false;
  return slot.state !== "ready" || slot.source === "generated";
}

/** The slot that waits in vain for a node: it failed, was stopped or never ran. */
export function failedEntityRefOfNode(node: CanvasNode, isWaiting = isAtWork(node)): ScriptEntityRef | undefined {
  if (isWaiting || pictureFileOf(node.metadata)) return undefined;
  return readRef(node.metadata.scriptEntityRef);
}

/** What a slot holds when the user, or the agent, chooses a node of the canvas for it. */
export const entityRefSourceOf = ({ id, metadata }: CanvasNode): EntityRefSource => ({
  state: "ready",
  source: "canvas",
  nodeId: id,
  ...pictureFileOf(metadata),
});

/** A queued slot remembers what it held; anything else replaces it. */
export function fillSlot(slot: EntityRefSlot, source: EntityRefSource): EntityRefSlot {
  const { id, label, before, failedNodeId, ...held } = slot;
  // Nodes tell of their pictures by themselves, also while the slot hopes for another one.
  const isTold = source.state === "ready" && source.source === "generated" && source.nodeId !== failedNodeId;
  const filled = { id, label, ...source, ...(isTold && failedNodeId && { failedNodeId }) };
  if (source.state !== "queued") return filled;
  const kept = held.state === "queued" ? before : held;
  return kept?.state === "ready" ? { ...filled, before: kept } : filled;
}

/** Gives a slot back what it held before it was queued. */
export function releaseSlot({ id, label, before, source, nodeId }: EntityRefSlot): EntityRefSlot {
  const released = { id, label, ...(before ?? { state: "empty" as const }) };
  return source === "generated" && nodeId ? { ...released, failedNodeId: nodeId } : released;
}
