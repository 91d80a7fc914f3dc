/*
 * Sorts a file into one of the kinds the agent can use. `attachmentKindOf` tries the part of the
 * type before the slash, then the full type, then the extension of the name, and the first hit
 * wins.
 */
import type { AgentAttachmentKind } from "../desktop/agent.ts";

const BY_TYPE: Record<string, AgentAttachmentKind> = {
  "application/pdf": "pdf",
  "application/vnd.openxmlformats-officedocument.presentationml.presentation": "presentation",
  "application/vnd.ms-powerpoint": "presentation",
  "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet": "spreadsheet",
  "application/vnd.ms-excel": "spreadsheet",
  "model/gltf-binary": "glb",
  "model/gltf+json": "glb",
};
const BY_FAMILY: Record<string, AgentAttachmentKind> = { image: "image", video: "video", audio: "audio", text: "text" };
const EXTENSIONS: [AgentAttachmentKind, string][] = [
  ["image", "png jpg jpeg webp gif avif"],
  ["video", "mp4 webm mov m4v"],
  ["audio", "mp3 wav m4a aac ogg flac"],
  ["pdf", "pdf"],
  ["presentation", "ppt pptx"],
  ["spreadsheet", "xls xlsx"],
  ["glb", "glb gltf"],
  ["text", "md markdown txt"],
];
/**
 * Turns each row into pairs, so "ppt pptx" gives two keys for "presentation". An extension listed
 * in two rows would get the later kind.
 */
const BY_EXTENSION = new Map(
  EXTENSIONS.flatMap(([kind, extensions]) => extensions.split(" ").map((extension) => [extension, kind] as const)),
);

/** What a file is to the agent; nothing when the agent can't use it. */
export function attachmentKindOf(name: string, mimeType = ""): AgentAttachmentKind | undefined {
  // Parameters and case don't count: "IMAGE/PNG; q=1" becomes "image/png".
  const type = (mimeType.toLowerCase().split(";")[0] ?? "").trim();
  const family = type.split("/")[0] ?? "";
  // Without a dot the whole name is taken as the extension, so a file called "txt" counts as text.
  const extension = name.toLowerCase().split(".").at(-1) ?? "";
  return (
    (Object.hasOwn(BY_FAMILY, family) ? BY_FAMILY[family] : undefined) ??
    (Object.hasOwn(BY_TYPE, type) ? BY_TYPE[type] : undefined) ??
    BY_EXTENSION.get(extension)
  );
}
