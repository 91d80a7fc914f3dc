import { isPose, isSamePose, type Model3dCameraPose } from "../../lib/model3d-pose.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import type { AssetRef } from "../../types/media.ts";
import { readAsDataUrl } from "./data-url.ts";
import { uploadImage } from "./image-store.ts";
import { getCanvasAssetBlob, keptRef, resolveCanvasAssetUrl } from "./project-assets.ts";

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

/** What views were drawn from: as long as it is the same, they needn't be drawn again. */
export interface DrawnFrom {
  camera?: Model3dCameraPose;
  /** Names the bytes of the model's file. */
  digest?: string;
}
/** What a 3D node knows of its model. */
export interface Model3dRecord {
  name?: string;
  content?: string;
  mimeType?: string;
  bytes?: number;
  storageKey?: string;
  assetRef?: AssetRef;
  /** Absent until the model is first turned. */
  camera?: Model3dCameraPose;
  views?: readonly StoredModel3dView[];
  /** The only view that older nodes have. */
  snapshot?: { storageKey?: string };
  drawnFrom?: DrawnFrom;
}

/** The four views as pictures, in their order, from the saved camera; nothing while the scene isn't ready. */
export type Model3dRenderer = (camera: Model3dCameraPose | undefined) => ModelPictures | Promise<ModelPictures>;
type ModelPictures = readonly string[] | readonly Pick<Model3dView, "id" | "dataUrl">[] | undefined;

type PersistedView = Required<Pick<Model3dView, "id" | "storageKey">>;
export interface CaptureOptions {
  /** Stores the views and is told their keys, when all of them could be stored. */
  onPersisted?(views: PersistedView[], drawnFrom: DrawnFrom): void;
}

interface Capture {
  views: Model3dView[];
  /** Nothing for views that were only read back. */
  drawnFrom?: DrawnFrom;
}
interface RunningCapture {
  camera: Model3dCameraPose | undefined;
  result: Promise<Capture>;
}

const renderers = new Map<string, { render: Model3dRenderer; digest?: string }>();
const cached = new Map<string, Model3dView[]>();
const captures = new Map<string, RunningCapture>();

/** A 3D node lends its scene while it is shown. */
export const registerModel3dRenderer = (nodeId: string, render: Model3dRenderer, digest?: string): void =>
  void renderers.set(nodeId, { render, digest });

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

export function model3dOf({ metadata }: Pick<CanvasNode, "metadata">): Model3dRecord {
  const record = (metadata.model3d ?? {}) as Model3dRecord;
  return record.camera === undefined || isPose(record.camera) ? record : { ...record, camera: undefined };
}

/** The views of a node that can be read back without its scene. */
export function storedModel3dViews(node: Pick<CanvasNode, "metadata">): StoredModel3dView[] {
  const { views = [], snapshot } = model3dOf(node);
  const stored = MODEL3D_VIEW_IDS.flatMap(
    (id) => views.findLast((view) => view.id === id && (view.storageKey || view.assetRef)) ?? [],
  );
  if (stored.length > 0 || !snapshot?.storageKey) return stored;
  return [{ id: "primary", storageKey: snapshot.storageKey }];
}

async function readStoredView({ id, storageKey, assetRef }: StoredModel3dView): Promise<Model3dView[]> {
  const inDatabase: AssetRef[] = storageKey ? [{ backend: "indexeddb", storageKey }] : [];
  for (const ref of [...(assetRef ? [assetRef] : []), ...inDatabase]) {
    const blob = await getCanvasAssetBlob(ref).catch(() => null);
    if (blob?.type.startsWith("image/")) {
      return [{ id, dataUrl: await readAsDataUrl(blob), ...(storageKey && { storageKey }) }];
    }
  }
  console.error(`[model3d] ${id} view resolve failed`);
  return [];
}

const readStoredViews = async (node: CanvasNode): Promise<Model3dView[]> =>
  (await Promise.all(storedModel3dViews(node).map(readStoredView))).flat();

/** Whether the stored views show the model as it stands now. A file that isn't at hand counts as unchanged. */
function areViewsCurrent(node: CanvasNode): boolean {
  const { camera, drawnFrom } = model3dOf(node);
  const digest = renderers.get(node.id)?.digest ?? drawnFrom?.digest;
  const isWhole = storedModel3dViews(node).length === MODEL3D_VIEW_IDS.length;
  return isWhole && drawnFrom !== undefined && drawnFrom.digest === digest && isSamePose(drawnFrom.camera, camera);
}

/** Draws a model that no node shows at the moment: it may have been turned since its views were stored. */
async function drawUnseen(node: CanvasNode): Promise<Capture | undefined> {
  const record = model3dOf(node);
  const url = await resolveCanvasAssetUrl(keptRef(record), record.content);
  if (!url) return undefined;
  const [{ loadModel }, { drawViews }] = await Promise.all([import("./model3d/model.ts"), import("./model3d/draw.ts")]);
  const model = await loadModel(url);
  try {
    const views = await drawViews(model, record.camera, node);
    return { views: normalizeViews(views), drawnFrom: { camera: record.camera, digest: model.digest } };
  } finally {
    model.dispose();
  }
}

async function draw(node: CanvasNode): Promise<Capture | undefined> {
  const { camera } = model3dOf(node);
  const shown = renderers.get(node.id);
  const pictures = await shown?.render(camera);
  if (pictures) return { views: normalizeViews(pictures), drawnFrom: { camera, digest: shown?.digest } };
  return areViewsCurrent(node) ? undefined : drawUnseen(node);
}

async function capture(node: CanvasNode): Promise<Capture> {
  const drawn = await draw(node).catch((error: unknown) => {
    console.error("[model3d] drawing failed", error);
    return undefined;
  });
  const result = drawn?.views.length ? drawn : { views: await readStoredViews(node) };
  if (result.views.length === 0) return { views: [...getModel3dViews(node.id)] };
  cached.set(node.id, result.views);
  return result;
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
  const { camera } = model3dOf(node);
  const running = captures.get(node.id);
  const current = running && isSamePose(running.camera, camera) ? running : { camera, result: capture(node) };
  captures.set(node.id, current);
  const { views, drawnFrom } = await current.result.finally(() => {
    if (captures.get(node.id) === current) captures.delete(node.id);
  });
  if (!onPersisted || !drawnFrom) return views;
  const stored = await storeViews(views);
  const keys = stored.flatMap(({ id, storageKey }) => (storageKey ? [{ id, storageKey }] : []));
  if (cached.get(node.id) === views) cached.set(node.id, stored);
  if (keys.length === stored.length) onPersisted(keys, drawnFrom);
  return stored;
}

/**
 * Sees to it that a node's stored views show its model as it stands now: they are drawn only when model or camera have
 * changed. False when there are none. `settle` changes the node without a step of undo.
 */
export async function keepModel3dViews(
  node: CanvasNode,
  settle: (update: (now: CanvasNode) => CanvasNode) => void,
): Promise<boolean> {
  if (areViewsCurrent(node)) return true;
  const views = await captureModel3dViews(node, {
    onPersisted(kept, drawnFrom) {
      const snapshot = { storageKey: kept.find(({ id }) => id === "primary")?.storageKey };
      settle((now) => ({
        ...now,
        metadata: { ...now.metadata, model3d: { ...model3dOf(now), views: kept, snapshot, drawnFrom } },
      }));
    },
  });
  return views.length > 0;
}

/** Until its views are drawn anew, a shown node lends the picture that was stored. */
export async function recallModel3dPrimaryView(node: CanvasNode): Promise<void> {
  const primary = storedModel3dViews(node).find(({ id }) => id === "primary");
  const views = primary ? await readStoredView(primary) : [];
  if (renderers.has(node.id) && !getModel3dPrimaryView(node.id)) cached.set(node.id, views);
}
