/*
 * Copies a project's file to a second reference, through the desktop bridge or into the page's own
 * storage.
 */
import { keepProjectFile } from "../project/media/kept-files.ts";
import { readSyncedProjectAsset, restoreSyncedAsset, statSyncedProjectAsset } from "../project/media/project-assets.ts";
import type { ProjectFileAssetRef } from "../types/media.ts";
import { workspaceOf } from "./workspaces.ts";

/** The same file once more, under another reference of its project. */
export async function copyProjectFile(from: ProjectFileAssetRef, to: ProjectFileAssetRef): Promise<void> {
  // A target that exists is never overwritten, and a source that can't be found ends the copy
  // without an error.
  const file = (await statSyncedProjectAsset(to)) ? null : await readSyncedProjectAsset(from);
  if (!file) return;
  const record = { ...file.record, ...to, workspacePath: workspaceOf(to.projectId) };
  if (window.lumavane) await restoreSyncedAsset({ ...record, blob: file.blob });
  else await keepProjectFile(record, file.blob);
}
