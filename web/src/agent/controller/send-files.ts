import { measureImage } from "../../canvas/images/image-work.ts";
import { encodeReferenceImage } from "../../generation/references/encode-reference.ts";
import { seenByModels } from "../../generation/references/seen-by-models.ts";
import { readFileAsDataUrl } from "../../generation/shared/files.ts";
import type { AgentAttachmentKind, AgentProjectFile, AgentPromptInput } from "../../lib/desktop/agent.ts";
import { type CanvasAssetTarget, storeCanvasImage, storeCanvasMedia } from "../../project/media/project-assets.ts";
import type { Size } from "../../types/canvas.ts";
import type { StoredMedia } from "../../types/media.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import type { PromptAttachment } from "../state/panel-store.ts";
import type { TranscriptAttachment } from "../transcript/types.ts";

type Parts = Exclude<AgentPromptInput, string>;
/** A file of a prompt that lies with its project by now. */
export interface StoredFile {
  /** Always the same for the same file. */
  handle: string;
  name: string;
  kind: AgentAttachmentKind;
  stored: StoredMedia;
}
export interface SentFiles extends Pick<Parts, "images" | "files"> {
  shown: TranscriptAttachment[];
  stored: StoredFile[];
}
export type SendFiles = (
  attachments: readonly PromptAttachment[],
  place: Pick<CanvasAssetTarget, "projectId" | "projectTitle" | "workspacePath" | "canvasId">,
) => Promise<SentFiles>;

/** What comes back to the composer and is sent again is stored already. */
const known = new WeakMap<Blob, { projectId: string; stored: StoredMedia }>();

const measure = (file: Blob, name: string): Promise<Size> =>
  measureImage(file).catch((cause: unknown) => {
    throw new Error(translate("common.imageNotShown", { name }), { cause });
  });

async function storeFile({ name, kind, mimeType, file }: PromptAttachment, place: Parameters<SendFiles>[1]) {
  const { projectId, canvasId } = place;
  const before = known.get(file);
  if (before?.projectId === projectId) return before.stored;
  const target = { ...place, name, mimeType, source: { type: "agent-attachment", canvasId } } as const;
  const size = kind === "image" ? await measure(file, name) : undefined;
  const stored = await (size ? storeCanvasImage(file, target, size) : storeCanvasMedia(file, target));
  known.set(file, { projectId, stored });
  return stored;
}

/** Stores the files of a prompt with their project. Pictures go along themselves, so that the model sees them. */
export const sendFiles: SendFiles = async (attachments, place) => {
  const sent = { images: [] as NonNullable<Parts["images"]>, files: [] as AgentProjectFile[] };
  const shown: TranscriptAttachment[] = [];
  const kept: StoredFile[] = [];
  for (const attachment of attachments) {
    const { id, name, kind, mimeType, file } = attachment;
    const stored = await storeFile(attachment, place);
    const { assetRef } = stored;
    shown.push({ id, name, kind, mimeType, size: file.size, ...(assetRef && { assetRef }) });
    if (assetRef) {
      const handle = assetRef.backend === "indexeddb" ? assetRef.storageKey : assetRef.assetId;
      kept.push({ handle, name, kind, stored });
    }
    if (kind === "image") sent.images.push(await pictureFor(file));
    if (assetRef?.backend === "project-file") {
      const { assetId, relativePath } = assetRef;
      sent.files.push({ assetId, relativePath, name, kind, mimeType, size: file.size });
    }
  }
  return { ...sent, shown, stored: kept };
};

const LARGEST = 3_500_000;

/** A picture that a service refuses would stay in the conversation, and have every later prompt refused. */
async function pictureFor(file: Blob): Promise<NonNullable<Parts["images"]>[number]> {
  const seen = file.size <= LARGEST ? await seenByModels(file) : undefined;
  // Without its type a JPEG is drawn anew, however few pixels it has.
  const picture = seen ?? (await encodeReferenceImage(file.type === "image/jpeg" ? new Blob([file]) : file));
  const dataUrl = await readFileAsDataUrl(picture);
  return { type: "image", data: dataUrl.slice(dataUrl.indexOf(",") + 1), mimeType: picture.type };
}
