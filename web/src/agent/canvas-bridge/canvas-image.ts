import { canvasHost } from "../../canvas/open/canvas-host.ts";
import { encodeReferenceImage, encodeViewImage } from "../../generation/references/encode-reference.ts";
import { seenByModels } from "../../generation/references/seen-by-models.ts";
import type { CanvasImageAnswer, CanvasImageRequest } from "../../lib/desktop/agent.ts";
import { measurePicture } from "../../project/media/media-meta.ts";
import { captureModel3dViews, MODEL3D_VIEW_IDS } from "../../project/media/model3d-views.ts";
import { keptRef, resolveCanvasAssetUrl } from "../../project/media/project-assets.ts";
import { recordedWorkspace } from "../../project/media/project-folders.ts";
import { downloadRemoteMedia } from "../../project/media/remote-download.ts";
import type { CanvasNode, NodeMetadata } from "../../types/canvas.ts";
import { type MessageKey, translate } from "../../ui/i18n/runtime.ts";

const OVERSIZED_BYTES = 5 * 2 ** 20;

/** Refused with a text that the agent reads. */
class Refusal extends Error {}
const refuse = (key: MessageKey, params: Record<string, string>): never => {
  throw new Refusal(translate(key, params));
};

interface Picture extends Pick<NodeMetadata, "assetRef" | "storageKey" | "content"> {
  imageId?: string;
  mimeType?: string;
  width?: number;
  height?: number;
  bytes?: number;
}

async function findView(node: CanvasNode, imageId = "primary"): Promise<Picture> {
  const isKnown = MODEL3D_VIEW_IDS.some((id) => id === imageId);
  const view = isKnown && (await captureModel3dViews(node)).find(({ id }) => id === imageId);
  return view ? { content: view.dataUrl, imageId } : refuse("agent.canvasImage.imageMissing", { imageId });
}

/** The picture that is named, else the one that the node shows. */
function findPicture({ id: nodeId, metadata }: CanvasNode, imageId?: string): Picture {
  const { images = [], primaryImageId } = metadata;
  const named = images.find(({ id }) => id === (imageId ?? primaryImageId));
  if (imageId && !named) return refuse("agent.canvasImage.imageMissing", { imageId });
  const item = named ?? images[0];
  const {
    assetRef,
    storageKey,
    content,
    mimeType,
    naturalWidth: width,
    naturalHeight: height,
    bytes,
  } = item ?? metadata;
  if (!assetRef && !storageKey && !content) return refuse("agent.canvasImage.sourceMissing", { nodeId });
  return { assetRef, storageKey, content, mimeType, width, height, bytes, ...(item && { imageId: item.id }) };
}

/** Through the address at which the page shows it: a large file that is there already isn't read once more. */
async function readFile({ content, mimeType, ...kept }: Picture): Promise<Blob> {
  const blob = await downloadRemoteMedia(await resolveCanvasAssetUrl(keptRef(kept), content));
  return blob.type.startsWith("image/") || !mimeType ? blob : new Blob([blob], { type: mimeType });
}

const measure = async (blob: Blob) => ({ blob, ...((await measurePicture(blob)) ?? { width: 0, height: 0 }) });

/** A file of the project that goes out as it is. The host has it at hand: through the page it would take three copies. */
function fileOf({ assetRef, width = 0, height = 0, bytes = 0 }: Picture, mimeType: string) {
  const workspacePath = assetRef?.backend === "project-file" && recordedWorkspace(assetRef.projectId);
  if (!workspacePath) return undefined;
  const state = { sizeBytes: bytes, transformed: false, oversized: bytes > OVERSIZED_BYTES };
  return { file: { workspacePath, ref: assetRef }, mimeType, width, height, ...state };
}

/** A picture of a canvas in a form that models can read, whatever the user looks at. Never fails. */
export async function readCanvasImage(request: CanvasImageRequest): Promise<CanvasImageAnswer> {
  const { scope, nodeId, imageId, detail } = request;
  try {
    const node = canvasHost(scope.canvasId)
      .getNodes()
      .find(({ id }) => id === nodeId);
    if (!node) return refuse("agent.canvasImage.nodeMissing", { nodeId });
    if (node.type !== "3d" && node.type !== "image") return refuse("agent.canvasImage.wrongNodeType", { nodeId });
    const picture = node.type === "3d" ? await findView(node, imageId) : findPicture(node, imageId);
    const named = { nodeId, ...(picture.imageId && { imageId: picture.imageId }), title: node.title };
    const source = await readFile(picture);
    if (!source.type.startsWith("image/")) return refuse("agent.canvasImage.readFailed", { nodeId });
    // The file itself, unless a model would see something else in it than the user, or nothing.
    const original = detail === "original" ? await seenByModels(source) : undefined;
    const file = original && fileOf(picture, original.type);
    if (file) return { ok: true, image: { ...named, ...file } };
    const { blob, width, height } =
      detail === "high"
        ? await encodeViewImage(source)
        : await measure(original ?? (await encodeReferenceImage(source)));
    return {
      ok: true,
      image: {
        ...named,
        bytes: new Uint8Array(await blob.arrayBuffer()),
        mimeType: blob.type,
        width,
        height,
        sizeBytes: blob.size,
        transformed: blob.type !== source.type || blob.size !== source.size,
        oversized: source.size > OVERSIZED_BYTES,
      },
    };
  } catch (failure) {
    const isKnown = failure instanceof Refusal;
    return { ok: false, error: isKnown ? failure.message : translate("agent.canvasImage.readFailed", { nodeId }) };
  }
}
