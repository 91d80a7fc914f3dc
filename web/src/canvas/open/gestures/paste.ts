import { createCanvasNode } from "../../../project/model/node-factory.ts";
import { notify } from "../../../ui/controls/notify.tsx";
import { translate } from "../../../ui/i18n/runtime.ts";
import { isCopiedText } from "../../../ui/shared/copied-text.ts";
import { firstCharacters } from "../../../ui/shared/format.ts";
import type { OpenCanvas } from "../open-canvas.ts";
import { addInFreePlace } from "../view/free-place.ts";
import { pasteNodes } from "./clipboard.ts";
import { awaitFiles, importFilesAt, takeMediaFiles, tellFailures } from "./import-files.ts";
import { selectOnly } from "./selection.ts";

const EXTENSIONS: Record<string, string> = {
  "image/jpeg": "jpg",
  "image/webp": "webp",
  "image/gif": "gif",
  "image/svg+xml": "svg",
  "image/bmp": "bmp",
};

/** A picture copied from another program often has no usable name. */
export function ensureClipboardFileName(file: File): File {
  if (!file.type.startsWith("image/") || /\.(png|jpe?g|webp|gif|svg|bmp|avif|hei[cf]|tiff?|psd)$/i.test(file.name))
    return file;
  return new File([file], `clipboard-image.${EXTENSIONS[file.type] ?? "png"}`, { type: file.type });
}

/** The files of a paste, each once: browsers list them twice. */
function clipboardFiles({ files, items }: DataTransfer): File[] {
  if (files.length > 0) return [...files];
  return [...items].flatMap((item) => (item.kind === "file" ? (item.getAsFile() ?? []) : []));
}

async function pasteFiles(canvas: OpenCanvas, files: File[]): Promise<void> {
  const media = takeMediaFiles(files);
  if (media.length === 0) return;
  const results = await awaitFiles(canvas, importFilesAt(canvas, media.map(ensureClipboardFileName)));
  if (tellFailures(results, "canvas.projectPage.pasteFailed")) return;
  notify("success", translate("canvas.projectPage.clipboardImageAdded"));
}

function pasteText(canvas: OpenCanvas, text: string): void {
  const { board, camera } = canvas;
  const node = addInFreePlace(canvas, {
    ...createCanvasNode("text", camera.centre(), { content: text, status: "success" }),
    title: firstCharacters(text, 32) || translate("canvas.projectPage.clipboardText"),
  });
  selectOnly(board, [node.id], node.id);
  notify("success", translate("canvas.projectPage.clipboardTextAdded"));
}

/** Takes what another program copied; without any of that, the nodes copied here. */
export function pasteFromSystem(canvas: OpenCanvas, event: ClipboardEvent): void {
  const { clipboardData } = event;
  const files = clipboardData && !isCopiedText(clipboardData) ? clipboardFiles(clipboardData) : [];
  const text = clipboardData?.getData("text/plain").trim();
  if (files.length > 0) void pasteFiles(canvas, files);
  else if (text) pasteText(canvas, text);
  else if (!pasteNodes(canvas)) return;
  event.preventDefault();
}
