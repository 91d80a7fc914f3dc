/*
 * Describes as plain data the calls and pushes by which a page reaches project folders and stored
 * assets. Each entry made by ask or push holds only a kind, a channel name and, for ask, an
 * argument count; nothing is sent here. SECTIONS spreads the tables over the bridge:
 * ensureProjectWorkspace goes to the agent section, the other two workspace calls join the project
 * assets. Methods then turns each entry into a typed function.
 */
import type { LibraryFileAssetRef } from "../../types/media.ts";
import type {
  AssetReadResult,
  AssetReply,
  AssetStatResult,
  LibraryAssetChange,
  LibraryAssetCommit,
  LibraryAssetImportInput,
  LibraryAssetList,
  LibraryAssetRecord,
  LibraryAssetWriteInput,
  PathReply,
  ProjectAssetChange,
  ProjectAssetCommit,
  ProjectAssetImportPathInput,
  ProjectAssetReadInput,
  ProjectAssetRecord,
  ProjectAssetRestoreInput,
  ProjectAssetWriteInput,
} from "../assets/records.ts";
import { ask, push } from "./channel.ts";

/** Where a project's files lie. */
export const WORKSPACE = {
  ensureProjectWorkspace: ask<[projectId: string, projectTitle: string], PathReply>("project:ensure-workspace", 2),
  relocateWorkspace: ask<[input: { projectId: string; sourcePath: string; targetPath: string }], PathReply>(
    "project:relocate-workspace",
    1,
  ),
  /** Takes the folders of projects by their ids, and gives those that are found elsewhere now. */
  findMovedWorkspaces: ask<[folders: Record<string, string>], AssetReply<Record<string, string>>>(
    "project:find-moved-workspaces",
    1,
  ),
};

/**
 * The whole table is spread into the projectAssets section next to relocateWorkspace and
 * findMovedWorkspaces, so a new key must not repeat either name. The counts follow the argument
 * tuples: watch takes an id and a path, hence 2, while read takes one input object, hence 1.
 */
export const PROJECT_ASSETS = {
  write: ask<[input: ProjectAssetWriteInput], AssetReply<ProjectAssetCommit>>("project-assets:write", 1),
  importPath: ask<[input: ProjectAssetImportPathInput], AssetReply<ProjectAssetCommit>>(
    "project-assets:import-path",
    1,
  ),
  read: ask<[input: ProjectAssetReadInput], AssetReply<AssetReadResult<ProjectAssetRecord>>>("project-assets:read", 1),
  stat: ask<[input: ProjectAssetReadInput], AssetReply<AssetStatResult<ProjectAssetRecord>>>("project-assets:stat", 1),
  restore: ask<[input: ProjectAssetRestoreInput], AssetReply<ProjectAssetCommit>>("project-assets:restore", 1),
  watch: ask<[projectId: string, workspacePath: string], AssetReply<true>>("project-assets:watch", 2),
  unwatch: ask<[projectId: string], AssetReply<true>>("project-assets:unwatch", 1),
  onChanged: push<ProjectAssetChange>("project-assets:changed"),
};

/**
 * Forms a bridge section by itself. Reading and stat name a file by an object with its ref,
 * whereas remove takes the bare asset id.
 */
export const LIBRARY_ASSETS = {
  list: ask<[], AssetReply<LibraryAssetList>>("library-assets:list", 0),
  write: ask<[input: LibraryAssetWriteInput], AssetReply<LibraryAssetCommit>>("library-assets:write", 1),
  importPath: ask<[input: LibraryAssetImportInput], AssetReply<LibraryAssetCommit>>("library-assets:import-path", 1),
  read: ask<[input: { ref: LibraryFileAssetRef }], AssetReply<AssetReadResult<LibraryAssetRecord>>>(
    "library-assets:read",
    1,
  ),
  stat: ask<[input: { ref: LibraryFileAssetRef }], AssetReply<AssetStatResult<LibraryAssetRecord>>>(
    "library-assets:stat",
    1,
  ),
  remove: ask<[assetId: string], AssetReply<true>>("library-assets:remove", 1),
  markLegacyMigrated: ask<[], AssetReply<true>>("library-assets:mark-legacy-migrated", 0),
  onChanged: push<LibraryAssetChange>("library-assets:changed"),
};
