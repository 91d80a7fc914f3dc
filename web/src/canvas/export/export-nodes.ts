import { withExtension } from "../../lib/assets/names.ts";
import type { ProjectAssetRecord } from "../../lib/assets/records.ts";
import { getImageBlob } from "../../project/media/image-store.ts";
import { getMediaBlob } from "../../project/media/media-store.ts";
import { model3dOf } from "../../project/media/model3d-views.ts";
import { readProjectFile } from "../../project/media/project-files.ts";
import { downloadRemoteMedia } from "../../project/media/remote-download.ts";
import { MODEL3D_NODE_TYPE } from "../../project/model/builtin-node-types.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { extensionFromMimeType, sanitizeFileName, saveZip, type ZipMember } from "./zip.ts";

interface NodeFile {
  data: ZipMember["data"];
  extension: string;
}

/** Documents come in more types than we know: their files are named rightly already. */
function extensionOf({ mimeType, relativePath }: ProjectAssetRecord): string {
  const known = extensionFromMimeType(mimeType);
  return known === "bin" ? (/\.(\w+)$/.exec(relativePath)?.[1] ?? known) : known;
}

const MEDIA = ["image", "video", "audio"];

/** A medium that lies in no store of ours; nothing when it can't be had. */
async function readAddress({ type, metadata: { content = "" } }: CanvasNode): Promise<Blob | undefined> {
  if (content.startsWith("data:")) return downloadRemoteMedia(content);
  const isRemote = MEDIA.includes(type) && /^https?:/i.test(content);
  return isRemote ? downloadRemoteMedia(content).catch(() => undefined) : undefined;
}

/** What a node is as a file: its medium, its text, or else its record. */
async function fileOf(node: CanvasNode): Promise<NodeFile> {
  const { storageKey, assetRef } = node.type === MODEL3D_NODE_TYPE ? model3dOf(node) : node.metadata;
  if (storageKey) {
    const data = await (storageKey.startsWith("image:") ? getImageBlob : getMediaBlob)(storageKey);
    if (data) return { data, extension: extensionFromMimeType(data.type, storageKey) };
  }
  if (assetRef?.backend === "project-file") {
    const file = await readProjectFile(assetRef);
    if (file) return { data: file.bytes, extension: extensionOf(file.record) };
  }
  const { content, prompt } = node.metadata;
  if (node.type === "text") return { data: content || prompt || "", extension: "txt" };
  const data = await readAddress(node);
  if (data) return { data, extension: extensionFromMimeType(data.type) };
  return { data: JSON.stringify(node, null, 2), extension: "json" };
}

async function* members(nodes: readonly CanvasNode[]): AsyncGenerator<ZipMember> {
  const taken = new Set<string>();
  for (const node of nodes) {
    const { data, extension } = await fileOf(node);
    const title = sanitizeFileName(node.title.trim() || node.type) || translate("canvas.export.item");
    const plainName = withExtension(title, extension);
    let name = plainName;
    // Where the archive is unpacked, upper and lower case may be the same.
    for (let i = 1; taken.has(name.toLowerCase()); i += 1) name = plainName.replace(/(?=\.\w+$)/, `-${i}`);
    taken.add(name.toLowerCase());
    yield { name, data };
  }
}

/** Saves chosen nodes as loose files. */
export const exportNodesZip = (
  nodes: readonly CanvasNode[],
  name: string = translate("canvas.export.defaultNodesName"),
): Promise<void> => saveZip(() => members(nodes), name);
