import { mkdir, readFile } from "node:fs/promises";
import { dirname } from "node:path";
import { type AssetReadResult, type AssetStatResult, LARGE_FILE } from "#lib/assets/records.ts";
import { composed } from "#lib/composed.ts";
import { diskFile } from "./disk-file.ts";
import {
  digestAtRest,
  type FileDigest,
  isRegularFile,
  type NewFile,
  nowIso,
  publish,
  publishListed,
  resolveInside,
} from "./files.ts";
import { type Manifest, stageManifest, writeManifest } from "./manifest.ts";

interface ListedFile {
  assetId: string;
  relativePath: string;
  revision: number;
  bytes: number;
  sha256: string;
  updatedAt: string;
}

/** What differs between the files of a project and those of the library. */
export interface FolderRules {
  /** Files lie below these folders only. */
  folders: readonly string[];
  texts: { outside: string; taken: string; unlisted: string; otherPath: string };
}

type Ref = Pick<ListedFile, "assetId" | "relativePath">;

/** The id or the path belongs to another file, which stays. */
export class NoPlaceError extends Error {
  override name = "NoPlaceError";
}

/** Without what is no record, made by hand perhaps: it must not keep the others from being found. */
export const listedFiles = <R extends ListedFile>(manifest: Pick<Manifest<R>, "assets">): R[] =>
  manifest.assets.filter((record) => typeof record === "object" && record !== null);

export const findRecord = <R extends ListedFile>(manifest: Manifest<R>, test: (record: R) => boolean): R | undefined =>
  listedFiles(manifest).find(test);

export async function resolveAssetPath(rules: FolderRules, root: string, relativePath: string): Promise<string> {
  const path = await resolveInside(root, relativePath, rules.folders);
  if (path === undefined) throw new Error(`${rules.texts.outside}${relativePath}`);
  return path;
}

/** Puts a file in place and lists it. When it can't be listed, it is not there either. */
export async function addFile<R extends ListedFile>(
  rules: FolderRules,
  root: string,
  manifest: Manifest<R>,
  { assetId, relativePath }: Ref,
  create: (target: string) => NewFile | Promise<NewFile>,
  describe: (digest: FileDigest, now: string) => R,
): Promise<R> {
  if (findRecord(manifest, (record) => record.assetId === assetId)) {
    throw new NoPlaceError(`资产 id 冲突，拒绝覆盖：${assetId}`);
  }
  if (findRecord(manifest, (record) => record.relativePath === relativePath)) {
    throw new NoPlaceError(`${rules.texts.taken}${relativePath}`);
  }
  const target = await resolveAssetPath(rules, root, relativePath);
  await mkdir(dirname(target), { recursive: true });
  const file = await create(target);
  const record = describe(file.digest, nowIso());
  await publishListed(file, stageManifest(root, { ...manifest, assets: [...manifest.assets, record] }));
  return record;
}

/** A newer version of a file, which keeps its path: references name it. */
export async function replaceFile<R extends ListedFile>(
  rules: FolderRules,
  root: string,
  manifest: Manifest<R>,
  known: R,
  create: (target: string) => NewFile | Promise<NewFile>,
  describe: (digest: FileDigest, now: string) => R,
): Promise<R> {
  const { relativePath, revision } = known;
  const target = await resolveAssetPath(rules, root, relativePath);
  await mkdir(dirname(target), { recursive: true });
  const { digest, staged } = await create(target);
  const record = { ...describe(digest, nowIso()), relativePath, revision: revision + 1 };
  // Should the list fail, the watcher finds the new content later; the old file would be lost if both were undone.
  await publish(await staged);
  await writeManifest(root, {
    ...manifest,
    assets: manifest.assets.map((entry) => (entry === known ? record : entry)),
  });
  return record;
}

/** A reference names a record by its id and must agree with it on the path. Its revision doesn't matter. */
export async function findFile<R extends ListedFile>(
  rules: FolderRules,
  root: string,
  manifest: Manifest<R>,
  ref: Ref,
): Promise<{ record: R; path: string }> {
  const record = findRecord(manifest, ({ assetId }) => assetId === ref.assetId);
  if (!record) throw new Error(`${rules.texts.unlisted}${ref.assetId}`);
  if (record.relativePath !== ref.relativePath) throw new Error(`${rules.texts.otherPath}${ref.relativePath}`);
  return { record, path: await resolveAssetPath(rules, root, record.relativePath) };
}

/** A file for the page. A large one is only read while it is sent. */
export async function openFound<R>({ record, path }: { record: R; path: string }): Promise<AssetReadResult<R>> {
  const file = await diskFile(path);
  return { bytes: file.size < LARGE_FILE ? await readFile(path) : file, record };
}

export async function statFound<R>({ record, path }: { record: R; path: string }): Promise<AssetStatResult<R>> {
  return (await isRegularFile(path)) ? { status: "ready", record } : { status: "missing" };
}

export type Observation<R> = { type: "changed" | "missing"; record: R };

/**
 * Looks at a file that something happened to. Own writes and repeated events find nothing new; `missing` holds the
 * files that were reported gone, so that their return is told even when the content is the same.
 */
export async function observeFile<R extends ListedFile>(
  rules: FolderRules,
  root: string,
  manifest: Manifest<R>,
  relativePath: string,
  missing: Set<string>,
): Promise<Observation<R> | undefined> {
  // The system may tell the same name in parts.
  const known = findRecord(manifest, (record) => composed(record.relativePath) === composed(relativePath));
  if (!known) return undefined;
  const digest = await digestAtRest(await resolveAssetPath(rules, root, known.relativePath));
  // The next notice looks again. Waiting here would hold up every other write to the folder.
  if (digest === "changing") return undefined;
  if (digest === "missing") {
    if (missing.has(known.assetId)) return undefined;
    missing.add(known.assetId);
    return { type: "missing", record: known };
  }
  const returned = missing.delete(known.assetId);
  if (digest.sha256 === known.sha256) return returned ? { type: "changed", record: known } : undefined;
  const record = { ...known, ...digest, revision: known.revision + 1, updatedAt: nowIso() };
  await writeManifest(root, {
    ...manifest,
    assets: manifest.assets.map((entry) => (entry === known ? record : entry)),
  });
  return { type: "changed", record };
}
