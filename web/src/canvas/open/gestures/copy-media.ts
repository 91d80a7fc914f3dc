import { plainFileName } from "../../../lib/assets/names.ts";
import { getCanvasAssetBlob, storeCanvasMedia } from "../../../project/media/project-assets.ts";
import type { CanvasNode } from "../../../types/canvas.ts";
import type { AssetRef, ProjectFileAssetRef } from "../../../types/media.ts";
import { notify } from "../../../ui/controls/notify.tsx";
import { translate } from "../../../ui/i18n/runtime.ts";
import type { OpenCanvas } from "../open-canvas.ts";
import { assetTarget } from "./asset-target.ts";

interface Copy {
  assetRef?: AssetRef;
  storageKey?: string;
  content: string;
}
interface Holder {
  assetRef?: AssetRef;
  content?: string;
}
/** A whole board of pictures, read together, would fill the memory. */
const FILES_AT_ONCE = 4;
/** What each canvas has copied for itself, by the asset that it was made from. Undo meets the originals for long. */
const copiesOf = new Map<string, Map<string, Copy>>();

/** Finds the files of other projects wherever a node holds them: its stack, its 3D model, the sounds of its shots. */
function collectForeign(value: unknown, projectId: string, found: Map<string, ProjectFileAssetRef>): void {
  if (typeof value !== "object" || value === null) return;
  const { assetRef } = value as Holder;
  if (assetRef?.backend === "project-file" && assetRef.projectId !== projectId) found.set(assetRef.assetId, assetRef);
  for (const field of Object.values(value)) collectForeign(field, projectId, found);
}

/** The same value as long as nothing in it has a copy. */
function withCopies<T>(value: T, copies: ReadonlyMap<string, Copy>): T {
  if (typeof value !== "object" || value === null) return value;
  const { assetRef, content } = value as Holder;
  const copy = assetRef?.backend === "project-file" ? copies.get(assetRef.assetId) : undefined;
  const changed: [string, unknown][] = copy
    ? Object.entries(copy).filter(([field]) => field !== "content" || content !== undefined)
    : [];
  for (const [field, held] of Object.entries(value)) {
    const next = withCopies(held, copies);
    if (next !== held && !(copy && field in copy)) changed.push([field, next]);
  }
  if (changed.length === 0) return value;
  return Object.assign(Array.isArray(value) ? [...value] : { ...value }, Object.fromEntries(changed)) as T;
}

/** Nodes that undo and redo bring back may still point at the files that were copied meanwhile. */
export function withOwnMedia(canvasId: string, nodes: readonly CanvasNode[]): readonly CanvasNode[] {
  const copies = copiesOf.get(canvasId);
  return copies ? withCopies(nodes, copies) : nodes;
}

/**
 * Nodes pasted from another project still point at its files, which go when that project goes: stores copies here
 * and points the nodes at them.
 */
export async function adoptForeignMedia(canvas: OpenCanvas, pasted: readonly CanvasNode[]): Promise<void> {
  const { board, projectId, canvasId } = canvas;
  const refs = new Map<string, ProjectFileAssetRef>();
  collectForeign(pasted, projectId, refs);
  if (refs.size === 0) return;
  const copies = copiesOf.get(canvasId) ?? new Map<string, Copy>();
  copiesOf.set(canvasId, copies);
  const waiting = refs.entries();
  let isComplete = true;
  const work = async () => {
    for (const [assetId, ref] of waiting) {
      try {
        const blob = await getCanvasAssetBlob(ref);
        if (!blob) throw new Error(`missing media ${assetId}`);
        const file = { name: plainFileName(ref.relativePath), mimeType: blob.type };
        const target = assetTarget(canvas, { type: "canvas-import" }, file);
        const { assetRef, storageKey, url } = await storeCanvasMedia(blob, target);
        copies.set(assetId, { assetRef, storageKey, content: url });
      } catch {
        isComplete = false;
      }
    }
  };
  await Promise.all(Array.from({ length: FILES_AT_ONCE }, work));
  board.settle(({ nodes }) => ({ nodes: withOwnMedia(canvasId, nodes) }));
  if (!isComplete) notify("error", translate("canvas.projectPage.pasteFailed"));
}
