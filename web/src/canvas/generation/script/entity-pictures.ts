import { type PictureFile, pictureFileOf } from "../../../lib/script/node-picture.ts";
import { referenceKindOf } from "../../../project/graph/references.ts";
import { loadImageMeta } from "../../../project/media/media-meta.ts";
import { keptRef, resolveCanvasAssetUrl } from "../../../project/media/project-assets.ts";
import { createCanvasNode } from "../../../project/model/node-factory.ts";
import { buildImageMetadata } from "../../../project/model/node-metadata.ts";
import { fitSizeInBox } from "../../../project/model/node-size.ts";
import { findStoredNode } from "../../../project/store/project-changes.ts";
import { useProjectStore } from "../../../project/store/project-store.ts";
import { useScriptEntityStore } from "../../../project/store/script-entity-store.ts";
import type { CanvasNode } from "../../../types/canvas.ts";
import type { EntityRefSlot, ScriptEntity } from "../../../types/script.ts";
import type { CanvasHost } from "../../open/host-contract.ts";
import { connectionBetween } from "../lineage.ts";
import { missingReference } from "../reference-list.ts";
import { freeSpotBelow, GAP } from "../results/result-node.ts";
import { findNode } from "../run.ts";

const fileKey = ({ storageKey, assetRef }: PictureFile): string | undefined =>
  assetRef && assetRef.backend !== "indexeddb" ? assetRef.assetId : (assetRef?.storageKey ?? storageKey);

const storedNode = (nodeId: string | undefined) =>
  nodeId ? findStoredNode(useProjectStore.getState().projects, nodeId)?.node : undefined;

/** The file of a slot: the present picture of its node, which may stand on another canvas, else what it was given. */
function slotFile(slot: EntityRefSlot): PictureFile {
  const node = storedNode(slot.nodeId);
  return (node && pictureFileOf(node.metadata)) ?? slot;
}

/** The node of a canvas that shows the picture of a slot: its own one, or any other with the same file. */
function pictureNodeOf(nodes: readonly CanvasNode[], slot: EntityRefSlot): CanvasNode | undefined {
  const isShown = (node: CanvasNode) => referenceKindOf(node) === "image";
  const own = nodes.find((node) => node.id === slot.nodeId && isShown(node));
  const key = own ? undefined : fileKey(slotFile(slot));
  return own ?? nodes.find((node) => key && isShown(node) && fileKey(pictureFileOf(node.metadata) ?? {}) === key);
}

const readySlots = ({ refs }: ScriptEntity) => refs.filter(({ state }) => state === "ready");

/** The nodes of a canvas that show what an entity looks like, in the order of its slots. */
export const entityPictureNodes = (nodes: readonly CanvasNode[], entity: ScriptEntity): CanvasNode[] => [
  ...new Set(readySlots(entity).flatMap((slot) => pictureNodeOf(nodes, slot) ?? [])),
];

async function createPictureNode(slot: EntityRefSlot, title: string): Promise<CanvasNode | undefined> {
  const elsewhere = storedNode(slot.nodeId)?.metadata;
  const { storageKey, assetRef } = slotFile(slot);
  const url = await resolveCanvasAssetUrl(keptRef({ storageKey, assetRef }), elsewhere?.content);
  const size = url && (await loadImageMeta(url));
  if (!size) return undefined;
  const { bytes = 0, mimeType = "image/png" } = elsewhere ?? {};
  const metadata = buildImageMetadata({ url, storageKey, assetRef, ...size, bytes, mimeType });
  return { ...createCanvasNode("image", { x: 0, y: 0 }, metadata), ...fitSizeInBox(size.width, size.height), title };
}

function putBesideScript(host: CanvasHost, scriptNodeId: string, picture: CanvasNode): void {
  const script = findNode(host, scriptNodeId);
  if (!script) return;
  const spot = { x: script.position.x + script.width + GAP, y: script.position.y };
  host.setNodes((nodes) => [...nodes, { ...picture, position: freeSpotBelow(spot, picture, nodes) }]);
  host.setConnections((lines) => [...lines, connectionBetween(scriptNodeId, picture.id)]);
}

/**
 * Makes sure that the pictures of entities stand on the script's canvas, as what is made after them gets them through
 * its connections. Entities have come with other canvases, and nodes are deleted. Fails when an entity has pictures
 * and none of them can be read: what is paid for would show somebody else.
 */
export async function placeEntityPictures(
  host: CanvasHost,
  scriptNodeId: string,
  entities: readonly ScriptEntity[],
): Promise<void> {
  for (const entity of entities) {
    for (const slot of readySlots(entity)) {
      if (pictureNodeOf(host.getNodes(), slot)) continue;
      const picture = await createPictureNode(slot, entity.name);
      // Another shot may have needed it at the same time.
      if (!picture || pictureNodeOf(host.getNodes(), slot)) continue;
      putBesideScript(host, scriptNodeId, picture);
      if (storedNode(slot.nodeId)) continue;
      const { state, source, assetId, storageKey, assetRef } = slot;
      const held = { state, source, assetId, storageKey, assetRef, nodeId: picture.id };
      useScriptEntityStore.getState().assignRefSource(entity.id, slot.id, held);
    }
    const isMissing = readySlots(entity).length > 0 && entityPictureNodes(host.getNodes(), entity).length === 0;
    if (isMissing) throw missingReference(entity.name);
  }
}
