import { entityRefSourceOf } from "../../lib/script/entity-refs.ts";
import { pictureFileOf } from "../../lib/script/node-picture.ts";
import { applyNodeConfigPatch, createCanvasNode } from "../../project/model/node-factory.ts";
import { useScriptEntityStore } from "../../project/store/script-entity-store.ts";
import type { NodeMetadata } from "../../types/canvas.ts";
import { generateFromNode } from "../generation/generate-node.ts";
import { connectionBetween } from "../generation/lineage.ts";
import { GAP } from "../generation/results/result-node.ts";
import { findNode, type RunOptions } from "../generation/run.ts";
import { withComingNode } from "../generation/script/coming-node.ts";
import { pickLibraryEntityRef } from "../generation/script/pick-library-ref.ts";
import type { CanvasHost } from "../open/host-contract.ts";
import type { FrameSource } from "./shot-frames.ts";

/** A place for a picture of a character, scene or prop. */
export interface SlotPlace {
  entityId: string;
  refId: string;
}

export interface SlotPictureRequest extends Omit<RunOptions, "title"> {
  prompt: string;
  title: string;
  settings: NodeMetadata;
}

/** Makes a picture for a slot, in a node beside the script. The slot keeps what it holds until the new one is there. */
export async function generateSlotPicture(
  host: CanvasHost,
  scriptNodeId: string,
  { entityId, refId }: SlotPlace,
  { prompt, settings, ...options }: SlotPictureRequest,
): Promise<void> {
  const script = findNode(host, scriptNodeId);
  if (!script) return;
  const own = { ...settings, scriptEntityRef: { entityId, refId } };
  const node = applyNodeConfigPatch(createCanvasNode("image", { x: 0, y: 0 }), own);
  const position = { x: script.position.x + script.width + GAP, y: script.position.y };
  const coming = withComingNode(host, { ...node, position }, [connectionBetween(scriptNodeId, node.id)]);
  await generateFromNode(coming, node.id, "image", prompt, {
    ...options,
    onPlaced(nodeId) {
      useScriptEntityStore
        .getState()
        .assignRefSource(entityId, refId, { state: "queued", source: "generated", nodeId });
      options.onPlaced?.(nodeId);
    },
  });
}

/** Fills a slot with a picture that is there already. Fails when it can't be read; then the slot is as before. */
export async function fillSlotFrom(
  host: CanvasHost,
  scriptNodeId: string,
  { entityId, refId }: SlotPlace,
  source: FrameSource,
): Promise<void> {
  const { assignRefSource, releaseRef } = useScriptEntityStore.getState();
  if (source.kind === "canvas") {
    const node = findNode(host, source.nodeId);
    if (!node) throw new Error("The picture is gone");
    assignRefSource(entityId, refId, entityRefSourceOf(node));
    return;
  }
  const { assetId } = source;
  assignRefSource(entityId, refId, { state: "queued", source: "library", assetId });
  const nodeId = await pickLibraryEntityRef(host, scriptNodeId, assetId).catch(() => undefined);
  const slot = useScriptEntityStore
    .getState()
    .entities.find(({ id }) => id === entityId)
    ?.refs.find(({ id }) => id === refId);
  // Another picture may have been chosen meanwhile.
  if (slot?.state !== "queued" || slot.assetId !== assetId) return;
  const node = nodeId && findNode(host, nodeId);
  if (!node) {
    releaseRef(entityId, refId);
    throw new Error("The picture can't be read");
  }
  const file = pictureFileOf(node.metadata);
  assignRefSource(entityId, refId, { state: "ready", source: "library", assetId, nodeId, ...file });
}
