import type { LibraryFileAssetRef, ProjectFileAssetRef } from "../../types/media.ts";
import type { ScriptSourceRole } from "../../types/remote-task.ts";

export const PROJECT_ASSET_KINDS = [
  "image",
  "video",
  "audio",
  "pdf",
  "presentation",
  "spreadsheet",
  "model3d",
  "text",
  "other",
] as const;
export type ProjectAssetKind = (typeof PROJECT_ASSET_KINDS)[number];
export type LibraryAssetKind = "image" | "video" | "audio" | "text" | "other";

export const PROJECT_ASSET_SOURCE_TYPES = [
  "agent-attachment",
  "canvas-import",
  "generated",
  "derived",
  "legacy-migration",
  "webdav-restore",
] as const;
export type ProjectAssetSourceType = (typeof PROJECT_ASSET_SOURCE_TYPES)[number];

/** Where a project file came from. It chooses the file's folder; other keys are kept as given. */
export interface ProjectAssetSource {
  type: ProjectAssetSourceType;
  canvasId?: string;
  nodeId?: string;
  scriptNodeId?: string;
  shotId?: string;
  role?: ScriptSourceRole;
  version?: number;
  [key: string]: unknown;
}

export interface ProjectAssetRecord {
  backend: "project-file";
  assetId: string;
  projectId: string;
  relativePath: string;
  revision: number;
  originalName: string;
  kind: ProjectAssetKind;
  mimeType: string;
  bytes: number;
  sha256: string;
  createdAt: string;
  updatedAt: string;
  source: ProjectAssetSource;
}

export interface LibraryAssetRecord {
  backend: "library-file";
  assetId: string;
  relativePath: string;
  revision: number;
  originalName: string;
  kind: LibraryAssetKind;
  mimeType: string;
  bytes: number;
  sha256: string;
  title: string;
  tags: string[];
  source?: string;
  note?: string;
  createdAt: string;
  updatedAt: string;
}

/**
 * From this size on, files cross between page and host as blobs, of which neither holds the bytes. Smaller ones arrive
 * sooner as arrays.
 */
export const LARGE_FILE = 16_000_000;

export interface ProjectAssetWriteInput {
  projectId: string;
  workspacePath: string;
  name: string;
  mimeType: string;
  bytes: Uint8Array | Blob;
  source: ProjectAssetSource;
}
export interface ProjectAssetImportPathInput extends Omit<ProjectAssetWriteInput, "bytes"> {
  sourcePath: string;
}
export interface ProjectAssetReadInput {
  workspacePath: string;
  ref: ProjectFileAssetRef;
}
export interface ProjectAssetRestoreInput {
  projectId: string;
  workspacePath: string;
  assetId: string;
  relativePath: string;
  revision: number;
  originalName: string;
  kind: ProjectAssetKind;
  mimeType: string;
  bytes: Uint8Array;
  sha256?: string;
  createdAt?: string;
  source: ProjectAssetSource;
}

export interface LibraryAssetWriteInput {
  name: string;
  mimeType: string;
  title: string;
  bytes: Uint8Array | Blob;
  tags?: string[];
  source?: string;
  note?: string;
  assetId?: string;
  createdAt?: string;
  /** Of an asset that another machine changed: it takes the place of an older one with the same id. */
  updatedAt?: string;
}
export interface LibraryAssetImportInput {
  sourcePath: string;
  title: string;
  tags?: string[];
  source?: string;
  note?: string;
}

export interface AssetCommitResult<Record, Ref> {
  record: Record;
  ref: Ref;
}
export type ProjectAssetCommit = AssetCommitResult<ProjectAssetRecord, ProjectFileAssetRef>;
export type LibraryAssetCommit = AssetCommitResult<LibraryAssetRecord, LibraryFileAssetRef>;
export type AssetStatResult<Record> = { status: "ready"; record: Record } | { status: "missing" };
export interface AssetReadResult<Record> {
  bytes: Uint8Array | Blob;
  record: Record;
}
export interface LibraryAssetList {
  assets: LibraryAssetRecord[];
  legacyMigratedAt?: string;
}

/** Tells the page that a file changed on disk, or is gone. */
export type AssetChangeEvent<Record, Ref> = { type: "changed"; record: Record } | { type: "missing"; ref: Ref };
export type ProjectAssetChange = AssetChangeEvent<ProjectAssetRecord, ProjectFileAssetRef>;
export type LibraryAssetChange = AssetChangeEvent<LibraryAssetRecord, LibraryFileAssetRef>;

/** Asset channels never fail: they answer with a value or with a text to show. */
export type AssetReply<T> = { ok: true; value: T } | { ok: false; error: string };
export type PathReply = { ok: true; path: string } | { ok: false; error: string };
