import { readdir } from "node:fs/promises";
import { basename, dirname, join, sep } from "node:path";
import { isMissing, isMissingError, withinRoot } from "./files.ts";
import { readManifestAt } from "./manifest.ts";

/** A disk that isn't there now comes back, and its folders with it. */
const ON_ANOTHER_DISK = /^\/(media|mnt|run\/media|Volumes)\//;

/**
 * Projects and conversations know folders by whole paths. After the user's home folder was renamed or moved, what lay
 * below the old one is looked for at the same place below the present one. Elsewhere a folder that is missing stays so.
 */
export async function workspaceNow(home: string, projectId: string, recorded: string): Promise<string> {
  if (withinRoot(home, recorded) || ON_ANOTHER_DISK.test(recorded)) return recorded;
  const parts = recorded.split(sep);
  for (let first = 1; first < parts.length; first += 1) {
    const folder = join(home, ...parts.slice(first));
    const former = parts.slice(0, first).join(sep) || sep;
    const wasHome = dirname(former) === dirname(home) || /^\/(home|Users)\/[^/]+$|^\/root$/.test(former);
    if (!wasHome || !(await isGone(former))) continue;
    if (await belongsTo(folder, projectId)) return (await isGone(recorded)) ? folder : recorded;
  }
  return recorded;
}

/** Where there is no list yet, or none that can be read, the program has named the folder after its project. */
async function belongsTo(folder: string, projectId: string): Promise<boolean> {
  const manifest = await readManifestAt(folder).catch(() => undefined);
  if (manifest) return manifest.projectId === projectId;
  return basename(folder).endsWith(`-${projectId.slice(-8)}`) && !(await isMissing(folder));
}

/** Also when it was only made again, without anything in it. What can't be read is there. */
const isGone = (folder: string): Promise<boolean> =>
  readdir(folder).then((entries) => entries.length === 0, isMissingError);
