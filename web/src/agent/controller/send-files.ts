import { encodeReferenceImage } from "../../generation/references/encode-reference.ts";
import { readFileAsDataUrl } from "../../generation/shared/files.ts";
import type { AgentProjectFile, AgentPromptInput } from "../../lib/desktop/agent.ts";
import { type CanvasAssetTarget, storeCanvasImage, storeCanvasMedia } from "../../project/media/project-assets.ts";
import type { PromptAttachment } from "../state/panel-store.ts";
import type { TranscriptAttachment } from "../transcript/types.ts";

type Parts = Exclude<AgentPromptInput, string>;
export interface SentFiles extends Pick<Parts, "images" | "files"> {
  shown: TranscriptAttachment[];
}
export type SendFiles = (
  attachments: readonly PromptAttachment[],
  place: Pick<CanvasAssetTarget, "projectId" | "projectTitle" | "workspacePath" | "canvasId">,
) => Promise<SentFiles>;

/** Stores the files of a prompt with their project. Pictures go along themselves, so that the model sees them. */
export const sendFiles: SendFiles = async (attachments, place) => {
  const sent = { images: [] as NonNullable<Parts["images"]>, files: [] as AgentProjectFile[], shown: [] };
  const shown: TranscriptAttachment[] = sent.shown;
  for (const { id, name, kind, mimeType, file } of attachments) {
    const store = kind === "image" ? storeCanvasImage : storeCanvasMedia;
    const { canvasId } = place;
    const target = { ...place, name, mimeType, source: { type: "agent-attachment", canvasId } } as const;
    const { assetRef } = await store(file, target);
    shown.push({ id, name, kind, mimeType, size: file.size, ...(assetRef && { assetRef }) });
    if (kind === "image") sent.images.push(await pictureFor(file));
    if (assetRef?.backend === "project-file") {
      const { assetId, relativePath } = assetRef;
      sent.files.push({ assetId, relativePath, name, kind, mimeType, size: file.size });
    }
  }
  return sent;
};

const SEEN_BY_MODELS = ["image/png", "image/jpeg", "image/webp", "image/gif"];
const LARGEST = 3_500_000;

/** A picture that a service refuses would stay in the conversation, and have every later prompt refused. */
async function pictureFor(file: Blob): Promise<NonNullable<Parts["images"]>[number]> {
  const fits = SEEN_BY_MODELS.includes(file.type) && file.size <= LARGEST;
  const picture = fits ? file : await encodeReferenceImage(file);
  const dataUrl = await readFileAsDataUrl(picture);
  return { type: "image", data: dataUrl.slice(dataUrl.indexOf(",") + 1), mimeType: picture.type };
}
