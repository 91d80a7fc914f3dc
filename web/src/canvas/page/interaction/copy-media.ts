/*
 * Copies the media files that pasted nodes use from other projects into the open one, and swaps
 * the references in the nodes. References are gathered from each node's metadata and its images,
 * the files are fetched and stored side by side, and the nodes are rewritten in one update once
 * every copy has ended. A file that can't be copied leaves its holders with their old reference,
 * and however many fail, one error notice is shown.
 */
import { translate } from "../../../app/i18n/runtime.ts";
import { notify } from "../../../app/ui/notify.tsx";
import type { CanvasNode, NodeMetadata } from "../../../types/canvas.ts";
import type { AssetRef } from "../../../types/media.ts";
import { getCanvasAssetBlob, storeCanvasMedia } from "../../media/project-assets.ts";
import type { OpenCanvas } from "../open-canvas.ts";
import { assetTarget } from "./asset-target.ts";

type Copies = ReadonlyMap<string, { assetRef?: AssetRef; storageKey?: string; content: string }>;
interface Holder {
  assetRef?: AssetRef;
  content?: string;
  storageKey?: string;
}

const foreignRef = ({ assetRef }: Holder, projectId: string) =>
  assetRef?.backend === "project-file" && assetRef.projectId !== projectId ? assetRef : null;

const withCopy = <T extends Holder>(holder: T, copies: Copies): T => {
  const copy = holder.assetRef?.backend === "project-file" ? copies.get(holder.assetRef.assetId) : undefined;
  return copy ? { ...holder, ...copy } : holder;
};

/**
 * Nodes pasted from another project still point at its files, which go when that project goes: stores copies here
 * and points the nodes at them.
 */
export async function adoptForeignMedia(canvas: OpenCanvas, pasted: readonly CanvasNode[]): Promise<void> {
  const { document, projectId } = canvas;
  const holders = pasted.flatMap(({ metadata }) => [metadata, ...(metadata.images ?? [])]);
  // Keyed by asset id, so three images that share a file lead to one stored copy, not three.
  const refs = new Map<string, AssetRef>();
  for (const holder of holders) {
    const ref = foreignRef(holder, projectId);
    if (ref) refs.set(ref.assetId, ref);
  }
  if (refs.size === 0) return;
  const copies = new Map<string, { assetRef?: AssetRef; storageKey?: string; content: string }>();
  // With allSettled a failed copy doesn't hold back the others; it is just absent from copies, and
  // withCopy then returns the holder unchanged.
  const results = await Promise.allSettled(
    [...refs].map(async ([assetId, ref]) => {
      const blob = await getCanvasAssetBlob(ref);
      if (!blob) throw new Error(`missing media ${assetId}`);
      const stored = await storeCanvasMedia(
        blob,
        assetTarget(canvas, { type: "canvas-import" }, { mimeType: blob.type }),
      );
      copies.set(assetId, { assetRef: stored.assetRef, storageKey: stored.storageKey, content: stored.url });
    }),
  );
  const ids = new Set(pasted.map((node) => node.id));
  const adopt = (metadata: NodeMetadata): NodeMetadata => ({
    ...withCopy(metadata, copies),
    ...(metadata.images && { images: metadata.images.map((item) => withCopy(item, copies)) }),
  });
  // Maps over the nodes handed in here rather than over pasted, which was taken before the wait
  // and may be out of date by now.
  document.settle(({ nodes }) => ({
    nodes: nodes.map((node) => (ids.has(node.id) ? { ...node, metadata: adopt(node.metadata) } : node)),
  }));
  if (results.some(({ status }) => status === "rejected")) notify("error", translate("canvas.projectPage.pasteFailed"));
}
