/*
 * Writes a reference to a project file as one line of text and reads it back, giving undefined for
 * text that doesn't fit the form.
 */
import type { ProjectFileAssetRef } from "../../types/media.ts";

/** A file of a project's workspace written as an address, wherever a node's content may stand. */
export const PROJECT_FILE_URL_PREFIX = "pfile:";

export const isProjectFileUrl = (text: string): boolean => text.startsWith(PROJECT_FILE_URL_PREFIX);

export const formatProjectFileUrl = (ref: ProjectFileAssetRef): string =>
  `${PROJECT_FILE_URL_PREFIX}${ref.projectId}:${ref.assetId}:${ref.revision}:${encodeURIComponent(ref.relativePath)}`;

export function parseProjectFileUrl(text: string): ProjectFileAssetRef | undefined {
  if (!isProjectFileUrl(text)) return undefined;
  // Encoding turned any colon of the path into %3A, so splitting at colons leaves the path in one
  // piece.
  const [projectId, assetId, revisionText, path] = text.slice(PROJECT_FILE_URL_PREFIX.length).split(":");
  const revision = Number(revisionText);
  if (!projectId || !assetId || !Number.isFinite(revision) || path === undefined) return undefined;
  // `decodeURIComponent` throws on a malformed escape such as "%zz".
  try {
    return { backend: "project-file", projectId, assetId, revision, relativePath: decodeURIComponent(path) };
  } catch {
    return undefined;
  }
}
