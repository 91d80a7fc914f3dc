import { canvasHost } from "../../canvas/open/canvas-host.ts";
import { encodeReferenceImage, encodeViewImage } from "../../generation/references/encode-reference.ts";
import { SEEN_BY_MODELS } from "../../generation/references/view-image.ts";
import type { CanvasImageReadResult, CanvasImageRequest } from "../../lib/desktop/agent.ts";
import { loadImageMeta } from "../../project/media/media-meta.ts";
import { captureModel3dViews, MODEL3D_VIEW_IDS } from "../../project/media/model3d-views.ts";
import { resolveCanvasAssetUrl } from "../../project/media/project-assets.ts";
import { downloadRemoteMedia } from "../../project/media/remote-download.ts";
import type { CanvasNode, NodeMetadata } from "../../types/canvas.ts";
import { type MessageKey, translate } from "../../ui/i18n/runtime.ts";

const OVERSIZED_BYTES = 5 * 2 ** 20;

/** Refused with a text that the agent reads. */
class Refusal extends Error {}
const refuse = (key: MessageKey, params: Record<string, string>): never => {
  throw new Refusal(translate(key, params));
};

interface Found {
  blob: Blob;
  imageId?: string;
}

async function readModelView(node: CanvasNode, viewId = "primary"): Promise<Found> {
  const isKnown = MODEL3D_VIEW_IDS.some((id) => id === viewId);
  const view = isKnown && (await captureModel3dViews(node)).find(({ id }) => id === viewId);
  if (!view) return refuse("agent.canvasImage.imageMissing", { imageId: viewId });
  return { blob: await downloadRemoteMedia(view.dataUrl), imageId: viewId };
}

type Source = Pick<NodeMetadata, "assetRef" | "storageKey" | "content" | "mimeType">;

/** Through the address at which the page shows it: a large file that is there already isn't read once more. */
async function readFile({ assetRef, storageKey, content, mimeType }: Source): Promise<Blob> {
  const kept = assetRef ?? (storageKey ? { backend: "indexeddb" as const, storageKey } : undefined);
  const blob = await downloadRemoteMedia(await resolveCanvasAssetUrl(kept, content));
  return blob.type.startsWith("image/") || !mimeType ? blob : new Blob([blob], { type: mimeType });
}

/** The picture that is named, else the one that the node shows. */
async function readPicture({ id: nodeId, metadata }: CanvasNode, imageId?: string): Promise<Found> {
  const { images = [], primaryImageId } = metadata;
  const named = images.find(({ id }) => id === (imageId ?? primaryImageId));
  if (imageId && !named) return refuse("agent.canvasImage.imageMissing", { imageId });
  const item = named ?? images[0];
  const source: Source = item ?? metadata;
  if (!source.assetRef && !source.storageKey && !source.content) {
    return refuse("agent.canvasImage.sourceMissing", { nodeId });
  }
  const blob = await readFile(source);
  if (!blob.type.startsWith("image/")) return refuse("agent.canvasImage.readFailed", { nodeId });
  return { blob, ...(item && { imageId: item.id }) };
}

async function measure(blob: Blob) {
  const url = URL.createObjectURL(blob);
  const size = await loadImageMeta(url);
  URL.revokeObjectURL(url);
  return { blob, width: size?.width ?? 0, height: size?.height ?? 0 };
}

/** "original" is the file itself, unless no model could read it: it would stay in the conversation and spoil it. */
async function prepare(blob: Blob, detail: CanvasImageRequest["detail"]) {
  if (detail === "high") return encodeViewImage(blob);
  return measure(SEEN_BY_MODELS.includes(blob.type) ? blob : await encodeReferenceImage(blob));
}

/** A picture of a canvas in a form that models can read, whatever the user looks at. Never fails. */
export async function readCanvasImage(request: CanvasImageRequest): Promise<CanvasImageReadResult> {
  const { scope, nodeId, imageId, detail } = request;
  try {
    const node = canvasHost(scope.canvasId)
      .getNodes()
      .find(({ id }) => id === nodeId);
    if (!node) return refuse("agent.canvasImage.nodeMissing", { nodeId });
    if (node.type !== "3d" && node.type !== "image") return refuse("agent.canvasImage.wrongNodeType", { nodeId });
    const found = await (node.type === "3d" ? readModelView(node, imageId) : readPicture(node, imageId));
    const { blob, width, height } = await prepare(found.blob, detail);
    return {
      ok: true,
      image: {
        nodeId,
        ...(found.imageId && { imageId: found.imageId }),
        title: node.title,
        bytes: new Uint8Array(await blob.arrayBuffer()),
        mimeType: blob.type,
        width,
        height,
        sizeBytes: blob.size,
        transformed: blob.type !== found.blob.type || blob.size !== found.blob.size,
        oversized: found.blob.size > OVERSIZED_BYTES,
      },
    };
  } catch (failure) {
    const isKnown = failure instanceof Refusal;
    return { ok: false, error: isKnown ? failure.message : translate("agent.canvasImage.readFailed", { nodeId }) };
  }
}
