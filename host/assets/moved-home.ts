import { mkdir, readFile, realpath, stat } from "node:fs/promises";
import { basename, dirname, join, relative } from "node:path";
import { appFolders } from "../app-folders.ts";
import { holdsFiles } from "../files-below.ts";
import { isMissing, withinRoot, writeAtomic } from "./files.ts";
import { readManifestAt } from "./manifest.ts";

/**
 * Projects and conversations know folders by whole paths, and no path tells a home folder that was renamed from a disk
 * that isn't there today. So the program notes its home at each start, in the data folder, which moves along.
 */
const noteIn = (home: string): string => join(appFolders(home).data, "homes.json");

async function readNote(home: string): Promise<string[] | undefined> {
  try {
    const homes: unknown = JSON.parse(await readFile(noteIn(home), "utf8"));
    return Array.isArray(homes) ? homes.filter((one) => typeof one === "string") : undefined;
  } catch {
    return undefined;
  }
}

/** Also when it was only made again, without anything in it. */
const isGone = async (home: string): Promise<boolean> => (await isMissing(home)) || !(await holdsFiles(home));

const diskOf = (path: string): Promise<number | undefined> =>
  stat(path).then(
    ({ dev }) => dev,
    () => undefined,
  );

/**
 * The homes of before there was a note, from the folders that the program makes in them for projects. They count only
 * where homes usually lie and when nothing is left of them, for a disk that is away mostly leaves its empty folder.
 */
async function guessHomes(home: string, recorded: readonly string[]): Promise<string[]> {
  const ownName = basename(appFolders(home).workspaces);
  const candidates = new Set(
    recorded
      .map(dirname)
      .filter((folder) => basename(folder) === ownName)
      .map(dirname),
  );
  const guessed: string[] = [];
  for (const one of candidates) {
    const place = dirname(one);
    // Beside a home that lies at the very top there are disks.
    const isBeside = place === dirname(home) && place !== dirname(place);
    const isUsual = isBeside || ["home", "Users"].includes(basename(place));
    if (isUsual && (await isMissing(one)) && !(await isMissing(place))) guessed.push(one);
  }
  return guessed;
}

/** For each start, with the folders that the projects know. */
export async function noteHome(home: string, recorded: readonly string[]): Promise<void> {
  const here = await realpath(home);
  const known = await readNote(home);
  const homes = [here];
  for (const one of known ?? (await guessHomes(here, recorded))) {
    // Whoever works from a copy of a home that is still there may have that one on a disk that is away some day.
    const isFormer = (await isGone(one)) || (await diskOf(one)) === (await diskOf(here));
    if (one !== here && isFormer) homes.push(one);
  }
  if (JSON.stringify(homes) === JSON.stringify(known)) return;
  await mkdir(dirname(noteIn(home)), { recursive: true });
  await writeAtomic(noteIn(home), JSON.stringify(homes));
}

/**
 * After the user's home folder was renamed or moved, what lay below the old one is found at the same place below the
 * present one. Any other folder that is missing stays where it is: its disk comes back.
 */
export async function workspaceNow(home: string, projectId: string, recorded: string): Promise<string> {
  const here = await realpath(home);
  if (withinRoot(here, recorded)) return recorded;
  for (const former of (await readNote(home)) ?? []) {
    if (!withinRoot(former, recorded)) continue;
    const folder = join(here, relative(former, recorded));
    if ((await belongsTo(folder, projectId)) && (await isGone(former))) return folder;
  }
  return recorded;
}

/** Where there is no list yet, or none that can be read, the program has named the folder after its project. */
async function belongsTo(folder: string, projectId: string): Promise<boolean> {
  const manifest = await readManifestAt(folder).catch(() => undefined);
  if (manifest) return manifest.projectId === projectId;
  return basename(folder).endsWith(`-${projectId.slice(-8)}`) && !(await isMissing(folder));
}
