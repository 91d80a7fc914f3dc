import {
  entityRefPatchFromNode,
  failedEntityRefOfNode,
  shouldApplyEntityRefPatch,
} from "../../../lib/script/entity-refs.ts";
import { hasActiveTask } from "../../../lib/script/node-picture.ts";
import { findStoredNode } from "../../../project/store/project-changes.ts";
import { useProjectStore } from "../../../project/store/project-store.ts";
import { useScriptEntityStore } from "../../../project/store/script-entity-store.ts";
import type { CanvasNode } from "../../../types/canvas.ts";
import type { EntityRefSlot } from "../../../types/script.ts";
import { generationAbortsOf } from "../../open/generation-aborts.ts";

const DELAY_MS = 100;

const slotOf = (entityId: string, refId: string): EntityRefSlot | undefined =>
  useScriptEntityStore
    .getState()
    .entities.find(({ id }) => id === entityId)
    ?.refs.find(({ id }) => id === refId);

/** Gives a slot the picture that was made for it. */
function offerPicture(node: CanvasNode): void {
  const made = entityRefPatchFromNode(node);
  if (!made) return;
  const { entityId, refId, patch } = made;
  if (!shouldApplyEntityRefPatch(slotOf(entityId, refId), node)) return;
  // Two versions of one canvas hold it twice. The one that counts elsewhere counts here: else they would take turns.
  if (findStoredNode(useProjectStore.getState().projects, node.id)?.node !== node) return;
  useScriptEntityStore.getState().assignRefSource(entityId, refId, patch);
}

/** Ends the waiting for pictures of the library that an earlier page was fetching: they have no node yet. */
function endFetching(): void {
  const { entities, releaseRef } = useScriptEntityStore.getState();
  for (const { id, refs } of entities) {
    for (const slot of refs) if (slot.state === "queued" && !slot.nodeId) releaseRef(id, slot.id);
  }
}

/** Ends the waiting of a slot whose node makes nothing any more, wherever that stands. */
function endWaiting(entityId: string, { id, state, nodeId }: EntityRefSlot): void {
  if (state !== "queued" || !nodeId) return;
  const found = findStoredNode(useProjectStore.getState().projects, nodeId);
  // On a closed canvas a node may still say that it is loading, though its run ended with an earlier page.
  const isWaiting = found && (hasActiveTask(found.node) || generationAbortsOf(found.canvas.id).isRunning(nodeId));
  if (!found || failedEntityRefOfNode(found.node, isWaiting)) {
    useScriptEntityStore.getState().releaseRef(entityId, id);
  }
}

/**
 * Brings reference images from their nodes into the slots of characters, scenes and props, on open and closed
 * canvases alike. Returns a function that ends it.
 */
export function followEntityRefs(): () => void {
  let seen = new WeakSet<readonly CanvasNode[]>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isFirstLook = true;
  const look = () => {
    const { hydrated, entities } = useScriptEntityStore.getState();
    const { hydrationStatus, projects } = useProjectStore.getState();
    if (!hydrated || hydrationStatus === "pending" || hydrationStatus === "error") return;
    if (isFirstLook) endFetching();
    isFirstLook = false;
    for (const { nodes } of projects.flatMap(({ canvases }) => canvases)) {
      if (seen.has(nodes)) continue;
      seen.add(nodes);
      for (const node of nodes) if (node.metadata.scriptEntityRef) offerPicture(node);
    }
    for (const { id, refs } of entities) for (const slot of refs) endWaiting(id, slot);
  };
  const lookSoon = () => {
    timer ??= setTimeout(() => {
      timer = undefined;
      look();
    }, DELAY_MS);
  };
  const stop = [
    useProjectStore.subscribe(lookSoon),
    useScriptEntityStore.subscribe(() => {
      // An entity may come after the picture that was made for it, and a slot wait in vain for a later one.
      seen = new WeakSet();
      lookSoon();
    }),
  ];
  lookSoon();
  return () => {
    clearTimeout(timer);
    for (const end of stop) end();
  };
}
