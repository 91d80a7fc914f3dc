import { join } from "node:path";
import { pathSegments } from "./files.ts";
import { readManifestAt } from "./manifest.ts";

/**
 * Projects know their folders by whole paths. Where the home folder has another name since, the one that lies at the
 * same place in it and lists this project's files is the project's.
 */
export async function movedWorkspace(home: string, workspace: string, projectId: string): Promise<string | undefined> {
  const names = pathSegments(workspace);
  for (const from of names.keys()) {
    const folder = join(home, ...names.slice(from));
    const manifest = await readManifestAt(folder).catch(() => undefined);
    if (manifest?.projectId === projectId) return folder;
  }
  return undefined;
}
