import type { ProjectFileAssetRef } from "../../types/media.ts";

/** One key for a file, whatever revision is named. */
export const projectFileKey = ({ projectId, assetId }: Pick<ProjectFileAssetRef, "projectId" | "assetId">): string =>
  `project:${projectId}:${assetId}`;

export const isProjectFileKey = (key: string): boolean => key.startsWith("project:");

export const isProjectFile = (value: object): value is ProjectFileAssetRef => {
  const { backend, assetId, projectId, relativePath, revision } = value as Partial<ProjectFileAssetRef>;
  return (
    backend === "project-file" &&
    [assetId, projectId, relativePath].every((text) => typeof text === "string") &&
    typeof revision === "number"
  );
};

/** The project files that a value names, at any depth, each once. */
export function collectProjectFileAssetRefs(value: unknown): ProjectFileAssetRef[] {
  const found = new Map<string, ProjectFileAssetRef>();
  const seen = new Set<object>();
  const waiting: unknown[] = [value];
  while (waiting.length > 0) {
    const next = waiting.pop();
    if (typeof next !== "object" || next === null || seen.has(next)) continue;
    seen.add(next);
    if (isProjectFile(next)) {
      const key = `${next.projectId}\n${next.assetId}`;
      if (!found.has(key)) found.set(key, next);
    } else {
      // The last comes out first: the files are met in the order in which they stand.
      waiting.push(...Object.values(next).reverse());
    }
  }
  return [...found.values()];
}
