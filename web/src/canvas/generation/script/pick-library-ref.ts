import type { ImageEntry } from "../../../generation/library/asset-entry.ts";
import { useAssetLibraryStore } from "../../../generation/library/asset-library-store.ts";
import { nodeMediaBlob } from "../../../generation/library/library-assets.ts";
import { storeCanvasImage } from "../../../project/media/project-assets.ts";
import { createCanvasNode } from "../../../project/model/node-factory.ts";
import { buildImageMetadata } from "../../../project/model/node-metadata.ts";
import { fitSizeInBox } from "../../../project/model/node-size.ts";
import type { CanvasNode } from "../../../types/canvas.ts";
import { measureImage } from "../../images/image-work.ts";
import type { CanvasHost } from "../../open/host-contract.ts";
import { connectionBetween } from "../lineage.ts";
import { freeSpotBelow, GAP } from "../results/result-node.ts";
import { assetTargetOf, findNode } from "../run.ts";

/** Copies of a library's files have places of their own, and are known by the asset that they come from. */
function holds({ type, metadata }: CanvasNode, { id, data }: ImageEntry): boolean {
  if (type !== "image" || !metadata.content) return false;
  const { storageKey, assetRef, derivedFromAssetId } = metadata;
  if (derivedFromAssetId === id || (storageKey && storageKey === data.storageKey)) return true;
  if (assetRef?.backend !== "project-file" || data.assetRef?.backend !== "project-file") return false;
  return assetRef.projectId === data.assetRef.projectId && assetRef.assetId === data.assetRef.assetId;
}

/**
 * The node of the canvas that shows a picture of the library, for a slot of a script's character, scene or prop. It is
 * made beside the script when there is none; nothing when the picture can't be read.
 */
export async function pickLibraryEntityRef(
  host: CanvasHost,
  scriptNodeId: string,
  assetId: string,
): Promise<string | undefined> {
  const asset = useAssetLibraryStore.getState().assets.find(({ id }) => id === assetId);
  if (asset?.kind !== "image" || !findNode(host, scriptNodeId)) return undefined;
  const present = () => host.getNodes().find((node) => holds(node, asset))?.id;
  const known = present();
  if (known) return known;

  const { dataUrl: content, storageKey, assetRef = asset.metadata?.storageRef } = asset.data;
  const file = await nodeMediaBlob({ assetRef, storageKey, content });
  if (!file) return undefined;
  const target = assetTargetOf(host, scriptNodeId);
  const source = { ...target.source, type: "derived" } as const;
  const stored = await storeCanvasImage(file, { ...target, source }, await measureImage(file).catch(() => undefined));
  const script = findNode(host, scriptNodeId);
  // Another slot may have asked for it at the same time, and the script may be gone.
  const meanwhile = present();
  if (meanwhile || !script) return meanwhile;
  const metadata = { ...buildImageMetadata(stored), derivedFromAssetId: assetId };
  const size = fitSizeInBox(stored.width ?? 0, stored.height ?? 0);
  const node = { ...createCanvasNode("image", { x: 0, y: 0 }, metadata), ...size, title: asset.title };
  const spot = { x: script.position.x + script.width + GAP, y: script.position.y };
  host.edit(({ nodes, connections }) => ({
    nodes: [...nodes, { ...node, position: freeSpotBelow(spot, size, nodes) }],
    connections: [...connections, connectionBetween(scriptNodeId, node.id)],
  }));
  return node.id;
}
