import { cp, lstat, mkdir, stat } from "node:fs/promises";
import { dirname, join, relative, sep } from "node:path";
import type { ProjectAssetRecord } from "#lib/assets/records.ts";
import { composed } from "#lib/composed.ts";
import { rm } from "../busy-files.ts";
import { filesBelow } from "../files-below.ts";
import { listedFiles, observeFile } from "./asset-folder.ts";
import { digestFile, isTemporary, publish, stageCopy } from "./files.ts";
import {
  manifestPath,
  manifestTarget,
  type ProjectAssetManifest,
  readManifestAt,
  readProjectManifest,
  writeManifest,
} from "./manifest.ts";
import { PROJECT_FILES } from "./project-store.ts";

/** The disk is waited for with each file: one after the other, small ones take three times as long. */
const AT_ONCE = 8;

/**
 * Copies a project's folder into an empty one, or into one that the project had before: what is newer there stays. Each
 * file appears whole or not at all, so a copy that was cut off goes on when it is repeated.
 */
export async function copyWorkspaceFiles(
  source: string,
  manifest: ProjectAssetManifest | undefined,
  target: string,
): Promise<void> {
  const earlier = await readManifestAt(target);
  // The list goes first and whole: by it a copy that was cut off is known again.
  if (manifest && !earlier) await publish(await stageCopy(await manifestTarget(target), manifestPath(source)));
  // Folders and links.
  const filter = async (path: string, copy: string) => {
    const found = await lstat(path);
    if (found.isSymbolicLink()) return makeRoom(copy, found.mtimeMs);
    return !found.isFile();
  };
  await cp(source, target, { recursive: true, force: true, verbatimSymlinks: true, filter });

  const [own, listed] = [byPlace(manifest), byPlace(earlier)];
  const stayed = new Set<string>();
  const copyOne = async (path: string) => {
    // What is still arriving may be gone before it is copied; when it is whole, it goes to the new folder by itself.
    if (path === manifestPath(source) || isTemporary(path)) return;
    const relativePath = relative(source, path).split(sep).join("/");
    const copy = join(target, relativePath);
    const place = composed(relativePath);
    if (await isNewer(copy, path, listed.get(place), own.get(place))) {
      stayed.add(place);
      return;
    }
    await mkdir(dirname(copy), { recursive: true });
    await publish(await stageCopy(copy, path));
  };
  const files = filesBelow(source);
  const copyNext = async () => {
    for await (const path of files) await copyOne(path);
  };
  // Nothing is written any more once this has failed.
  const ends = await Promise.allSettled(Array.from({ length: AT_ONCE }, copyNext));
  for (const end of ends) if (end.status === "rejected") throw end.reason;
  if (manifest && earlier) await joinLists(target, manifest, listed, stayed);
}

/** Node refuses to put a link to a folder in the place of one that leads there too. False when that is newer. */
async function makeRoom(copy: string, time: number): Promise<boolean> {
  const there = await lstat(copy).catch(() => undefined);
  if (!there?.isSymbolicLink()) return true;
  if (there.mtimeMs > time) return false;
  await rm(copy);
  return true;
}

const placeOf = ({ relativePath }: ProjectAssetRecord): string => composed(relativePath);
const byPlace = (manifest: ProjectAssetManifest | undefined): ReadonlyMap<string, ProjectAssetRecord> =>
  new Map(listedFiles(manifest ?? { assets: [] }).map((record) => [placeOf(record), record]));

/**
 * Whether the copy stays. Dates may come from a backup: where the lists say otherwise, they are right about a file that
 * wasn't edited while nobody watched.
 */
async function isNewer(
  copy: string,
  original: string,
  listed: ProjectAssetRecord | undefined,
  own: ProjectAssetRecord | undefined,
): Promise<boolean> {
  const [there, from] = await Promise.all([stat(copy).catch(() => undefined), stat(original)]);
  if (!there?.isFile()) return false;
  const isLater = there.mtimeMs > from.mtimeMs;
  if (listed && own && listed.assetId === own.assetId) {
    const isListedLater = listed.updatedAt > own.updatedAt;
    const [older, { sha256 }] = isListedLater ? [original, own] : [copy, listed];
    if (isLater !== isListedLater && (await digestFile(older)).sha256 === sha256) return isListedLater;
  }
  if (!isLater) return false;
  // What older versions of the program left half when they were ended is newer by its time, and holds nothing of its own.
  if (there.size >= from.size || there.size === listed?.bytes) return true;
  const [half, whole] = await Promise.all([copy, original].map((path) => digestFile(path, there.size)));
  return half?.sha256 !== whole?.sha256;
}

/** Each entry describes the file that is there now. What only the target has stays listed. */
async function joinLists(
  target: string,
  manifest: ProjectAssetManifest,
  listed: ReadonlyMap<string, ProjectAssetRecord>,
  stayed: ReadonlySet<string>,
): Promise<void> {
  const assets = manifest.assets.map((record) => {
    if (!record || !stayed.has(placeOf(record))) return record;
    const there = listed.get(placeOf(record));
    return there?.assetId === record.assetId ? there : record;
  });
  const known = new Set(listedFiles(manifest).flatMap((record) => [record.assetId, placeOf(record)]));
  const own = [...listed.values()].filter((record) => !known.has(record.assetId) && !known.has(placeOf(record)));
  await writeManifest(target, { ...manifest, assets: [...assets, ...own] });
  // It may have been edited while nobody watched.
  for (const relativePath of stayed) {
    const now = await readProjectManifest(target, manifest.projectId);
    await observeFile(PROJECT_FILES, target, now, relativePath, new Set());
  }
}
