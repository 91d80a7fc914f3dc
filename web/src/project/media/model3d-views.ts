import type { CanvasNode } from "../../types/canvas.ts";
import type { AssetRef } from "../../types/media.ts";
import { uploadImage } from "./image-store.ts";
import { getCanvasAssetBlob } from "./project-assets.ts";

/** From where a 3D model is shown to those who can't turn it. */
export const MODEL3D_VIEW_IDS = ["primary", "left", "right", "top"] as const;
export type Model3dViewId = (typeof MODEL3D_VIEW_IDS)[number];
export interface Model3dView {
  id: Model3dViewId;
  dataUrl: string;
  /** Once it is stored. */
  storageKey?: string;
}
/** A view as its node remembers it. */
export interface StoredModel3dView {
  id: Model3dViewId;
  storageKey?: string;
  assetRef?: AssetRef;
}

/** The four views as pictures, in their order, from the saved camera; nothing while the scene isn't ready. */
export type Model3dRenderer = (camera: unknown) => ModelPictures | Promise<ModelPictures>;
type ModelPictures = readonly string[] | readonly Pick<Model3dView, "id" | "dataUrl">[] | undefined;

export interface CaptureOptions {
  /** Stores the views and is told their keys, when all of them could be stored. */
  onPersisted?(views: { id: Model3dViewId; storageKey: string }[]): void;
}

interface Capture {
  views: Model3dView[];
  /** False for views that were only read back. */
  isFresh: boolean;
}

const renderers = new Map<string, Model3dRenderer>();
const cached = new Map<string, Model3dView[]>();
const captures = new Map<string, Promise<Capture>>();

/** A 3D node lends its scene while it is shown. */
export const registerModel3dRenderer = (nodeId: string, render: Model3dRenderer): void =>
  void renderers.set(nodeId, render);

export function releaseModel3dNode(nodeId: string): void {
  for (const known of [renderers, cached, captures]) known.delete(nodeId);
}

export const getModel3dViews = (nodeId: string): readonly Model3dView[] => cached.get(nodeId) ?? [];

export const getModel3dPrimaryView = (nodeId: string): string | undefined =>
  getModel3dViews(nodeId).find(({ id }) => id === "primary")?.dataUrl;

export function setModel3dPrimaryView(nodeId: string, dataUrl: string): void {
  const others = getModel3dViews(nodeId).filter(({ id }) => id !== "primary");
  cached.set(nodeId, [{ id: "primary", dataUrl }, ...others]);
}

function normalizeViews(pictures: ModelPictures = []): Model3dView[] {
  return MODEL3D_VIEW_IDS.flatMap((id, index) => {
    const one = pictures.find((picture, place) => (typeof picture === "string" ? place === index : picture.id === id));
    const dataUrl = typeof one === "string" ? one : one?.dataUrl;
    return dataUrl ? [{ id, dataUrl }] : [];
  });
}

interface Model3dRecord {
  camera?: unknown;
  views?: readonly StoredModel3dView[];
  /** The only view that older nodes have. */
  snapshot?: { storageKey?: string };
}
const recordOf = ({ metadata }: Pick<CanvasNode, "metadata">): Model3dRecord =>
  (metadata.model3d ?? {}) as Model3dRecord;

/** The views of a node that can be read back without its scene. */
export function storedModel3dViews(node: Pick<CanvasNode, "metadata">): StoredModel3dView[] {
  const { views = [], snapshot } = recordOf(node);
  const stored = MODEL3D_VIEW_IDS.flatMap(
    (id) => views.findLast((view) => view.id === id && (view.storageKey || view.assetRef)) ?? [],
  );
  if (stored.length > 0 || !snapshot?.storageKey) return stored;
  return [{ id: "primary", storageKey: snapshot.storageKey }];
}

function readAsDataUrl(blob: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(blob);
  });
}

async function readStoredViews(node: CanvasNode): Promise<Model3dView[]> {
  const views = storedModel3dViews(node).map(async ({ id, storageKey, assetRef }): Promise<Model3dView[]> => {
    const inDatabase: AssetRef[] = storageKey ? [{ backend: "indexeddb", storageKey }] : [];
    for (const ref of [...(assetRef ? [assetRef] : []), ...inDatabase]) {
      const blob = await getCanvasAssetBlob(ref).catch(() => null);
      if (blob?.type.startsWith("image/")) {
        return [{ id, dataUrl: await readAsDataUrl(blob), ...(storageKey && { storageKey }) }];
      }
    }
    console.error(`[model3d] ${id} view resolve failed`);
    return [];
  });
  return (await Promise.all(views)).flat();
}

async function capture(node: CanvasNode): Promise<Capture> {
  const rendered = normalizeViews(await renderers.get(node.id)?.(recordOf(node).camera));
  const views = rendered.length > 0 ? rendered : await readStoredViews(node);
  if (views.length > 0) cached.set(node.id, views);
  return { views: views.length > 0 ? views : [...getModel3dViews(node.id)], isFresh: rendered.length > 0 };
}

async function storeViews(views: readonly Model3dView[]): Promise<Model3dView[]> {
  return Promise.all(
    views.map(async (view) => {
      const stored = await uploadImage(view.dataUrl).catch((error: unknown) =>
        console.error(`[model3d] ${view.id} view upload failed`, error),
      );
      return stored?.storageKey ? { ...view, storageKey: stored.storageKey } : view;
    }),
  );
}

/**
 * The views of a 3D node: drawn now while its scene is shown, else read back. Whoever looks at the same time shares the
 * drawing. Just looking stores nothing; the views before stay until nothing refers to them any more.
 */
export async function captureModel3dViews(
  node: CanvasNode,
  { onPersisted }: CaptureOptions = {},
): Promise<Model3dView[]> {
  const running = captures.get(node.id) ?? capture(node);
  captures.set(node.id, running);
  const { views, isFresh } = await running.finally(() => {
    if (captures.get(node.id) === running) captures.delete(node.id);
  });
  if (!onPersisted || !isFresh) return views;
  const stored = await storeViews(views);
  const keys = stored.flatMap(({ id, storageKey }) => (storageKey ? [{ id, storageKey }] : []));
  if (cached.get(node.id) === views) cached.set(node.id, stored);
  if (keys.length === stored.length) onPersisted(keys);
  return stored;
}
