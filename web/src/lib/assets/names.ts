import { composed } from "../composed.ts";
import type { LibraryAssetKind, ProjectAssetKind, ProjectAssetSource } from "./records.ts";

const STEM_LIMIT = 40;
const ID_LENGTH = 8;

export const EXTENSIONS_BY_MIME: Readonly<Record<string, string>> = {
  "image/png": "png",
  "image/jpeg": "jpg",
  "image/webp": "webp",
  "image/gif": "gif",
  "image/avif": "avif",
  "video/mp4": "mp4",
  "video/webm": "webm",
  "video/quicktime": "mov",
  "audio/mpeg": "mp3",
  "audio/wav": "wav",
  "audio/mp4": "m4a",
  "text/markdown": "md",
  "text/plain": "txt",
};

const EXTENSION_KIND = new Map<string, ProjectAssetKind>([
  ...["png", "jpg", "jpeg", "webp", "gif", "avif"].map((extension) => [extension, "image"] as const),
  ...["mp4", "webm", "mov", "m4v"].map((extension) => [extension, "video"] as const),
  ...["mp3", "wav", "m4a", "aac", "ogg", "flac"].map((extension) => [extension, "audio"] as const),
  ["pdf", "pdf"],
  ["ppt", "presentation"],
  ["pptx", "presentation"],
  ["xls", "spreadsheet"],
  ["xlsx", "spreadsheet"],
  ["glb", "model3d"],
  ["gltf", "model3d"],
  ["md", "text"],
  ["markdown", "text"],
  ["txt", "text"],
]);

const MIME_KIND = new Map<string, ProjectAssetKind>([
  ["application/pdf", "pdf"],
  ["application/vnd.openxmlformats-officedocument.presentationml.presentation", "presentation"],
  ["application/vnd.ms-powerpoint", "presentation"],
  ["application/vnd.openxmlformats-officedocument.spreadsheetml.sheet", "spreadsheet"],
  ["application/vnd.ms-excel", "spreadsheet"],
  ["model/gltf-binary", "model3d"],
  ["model/gltf+json", "model3d"],
]);

const KIND_DIRECTORY: Readonly<Record<ProjectAssetKind, string>> = {
  image: "images",
  video: "videos",
  audio: "audio",
  model3d: "models",
  pdf: "documents",
  presentation: "documents",
  spreadsheet: "documents",
  text: "documents",
  other: "documents",
};

export const LIBRARY_DIRECTORIES: Readonly<Record<LibraryAssetKind, string>> = {
  image: "images",
  video: "videos",
  audio: "audio",
  text: "texts",
  other: "files",
};

const plainMime = (mimeType: string): string => (mimeType.split(";")[0] ?? "").toLowerCase();
const lastPart = (name: string): string => name.toLowerCase().slice(name.lastIndexOf(".") + 1);

function mediaKind(mime: string): "image" | "video" | "audio" | "text" | undefined {
  return (["image", "video", "audio", "text"] as const).find((kind) => mime.startsWith(`${kind}/`));
}

export function classifyProjectAsset(name: string, mimeType = ""): ProjectAssetKind {
  const mime = plainMime(mimeType);
  return mediaKind(mime) ?? MIME_KIND.get(mime) ?? EXTENSION_KIND.get(lastPart(name)) ?? "other";
}

/** The library knows fewer kinds, and no sound by its extension alone: such files lie among the others. */
export function classifyLibraryAsset(name: string, mimeType: string): LibraryAssetKind {
  const known = mediaKind(plainMime(mimeType));
  if (known) return known;
  const kind = EXTENSION_KIND.get(lastPart(name));
  return kind === "image" || kind === "video" || kind === "text" ? kind : "other";
}

/** The extension for a downloaded file. */
export const extForMimeType = (mimeType: string, otherwise = "bin"): string =>
  EXTENSIONS_BY_MIME[plainMime(mimeType)] ?? otherwise;

/** What a file of that title is called. Many a title is a file's name already. */
export function withExtension(title: string, extension: string): string {
  const own = lastPart(title);
  const isNamed = title.includes(".") && (own === extension || (own === "jpeg" && extension === "jpg"));
  return isNamed ? title : `${title}.${extension}`;
}

/** The type of a file that is only known by its name. */
export function mimeTypeForName(name: string): string {
  const extension = lastPart(name);
  const row = Object.entries(EXTENSIONS_BY_MIME).find(([, known]) => known === extension);
  return row?.[0] ?? "application/octet-stream";
}

export function projectAssetDirectory(source: ProjectAssetSource, kind: ProjectAssetKind): string {
  const made = source.type === "generated" || source.type === "derived";
  return made ? `assets/${source.type}/${KIND_DIRECTORY[kind]}` : "assets/imported";
}

/** By hand: a pattern tries the end again at each hyphen, and a title may hold a hundred thousand. */
function trimHyphens(text: string): string {
  let [start, end] = [0, text.length];
  while (text[start] === "-") start += 1;
  while (end > start && text[end - 1] === "-") end -= 1;
  return text.slice(start, end);
}

/** A readable part of a file or folder name: letters, numbers, "_" and "-" of any script. */
export function fileStem(text: string): string {
  const stem = trimHyphens(composed(text).replace(/[^\p{L}\p{N}_-]+/gu, "-")).slice(0, STEM_LIMIT);
  // The cut may have gone through a character of two units.
  return trimHyphens(stem.replace(/[\ud800-\udbff]$/, ""));
}

/** A name that stays readable and can't clash: the asset's id is in it. */
export function sanitizeProjectAssetFileName(name: string, assetId: string): string {
  const dot = name.lastIndexOf(".");
  const [stem, extension] = dot > 0 ? [name.slice(0, dot), name.slice(dot + 1)] : [name, ""];
  const id = assetId.slice(0, ID_LENGTH).replace(/[^\w-]/g, "");
  const suffix = extension
    .toLowerCase()
    .replace(/[^a-z0-9]/g, "")
    .slice(0, 16);
  return `${fileStem(stem) || "asset"}--${id}.${suffix || "bin"}`;
}

/** The other way: what a stored file is called without the id. */
export const plainFileName = (relativePath: string): string =>
  (relativePath.split("/").at(-1) ?? "").replace(/--[\w-]{1,8}(?=\.\w+$)/, "");

export const PROJECT_ID_PATTERN = /^[\w.-]+$/;

export const sanitizeWorkspaceDirName = (title: string, projectId: string): string =>
  `${fileStem(title) || "project"}-${projectId.slice(-8)}`;
