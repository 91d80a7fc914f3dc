/*
 * Saves the medium of a node, or one picture out of a node's list, as a file named after its ids
 * and its format. Both ways in build a name and hand over to one save step, which reads the bytes
 * and otherwise falls back to a browser tab or an error notice.
 */
import { nodeMediaBlob } from "../../../generation/library/library-assets.ts";
import type { CanvasNode, ImageItem } from "../../../types/canvas.ts";
import { notify } from "../../../ui/controls/notify.tsx";
import { translate } from "../../../ui/i18n/runtime.ts";
import { HAS_DESKTOP_BRIDGE } from "../../../ui/shared/bridge.ts";
import { saveFile } from "../../../ui/shared/save-file.ts";

/** From a data URL or a type. */
export const imageExtensionOf = (text: string | undefined): string =>
  /image\/([a-z0-9]+)/i.exec(text ?? "")?.[1] ?? "png";
/**
 * The first format found inside the type wins, so "audio/wav" gives wav, while "audio/mpeg" or a
 * missing type gives mp3.
 */
export const audioExtensionOf = (mimeType: string | undefined): string =>
  ["wav", "opus", "aac", "flac", "pcm"].find((format) => mimeType?.includes(format)) ?? "mp3";

type Medium = Pick<ImageItem, "assetRef" | "storageKey" | "mimeType"> & { content?: string };

const extensionOf = (type: string, { content, mimeType }: Medium): string => {
  if (type === "video") return "mp4";
  if (type === "audio") return audioExtensionOf(mimeType);
  // A data URL names its own format, so it goes before the recorded type.
  return imageExtensionOf(content?.startsWith("data:") ? content : mimeType);
};

/** Browsers keep a file's name only for addresses of the page itself, so the bytes are read first. */
async function save(medium: Medium, name: string): Promise<void> {
  // A failed read becomes undefined, which leads to the fallbacks below instead of rejecting.
  const blob = await nodeMediaBlob(medium).catch(() => undefined);
  if (blob) saveFile(blob, name);
  // A browser shows what the page may not read, and can save it there.
  else if (!HAS_DESKTOP_BRIDGE && /^https?:/i.test(medium.content ?? ""))
    window.open(medium.content, "_blank", "noopener");
  else notify("error", translate("common.downloadFailed"));
}

export async function downloadNode({ id, type, metadata }: CanvasNode): Promise<void> {
  if (!metadata.content || !["image", "video", "audio"].includes(type)) return;
  const medium = { ...metadata, mimeType: metadata.mimeType ?? "" };
  await save(medium, `canvas-${type}-${id}.${extensionOf(type, medium)}`);
}

export async function downloadItem({ id, metadata }: CanvasNode, itemId: string): Promise<void> {
  // An unknown id or a picture without content ends quietly, with no notice.
  const item = metadata.images?.find((one) => one.id === itemId);
  if (item?.content) await save(item, `canvas-image-${id}-${itemId}.${extensionOf("image", item)}`);
}
