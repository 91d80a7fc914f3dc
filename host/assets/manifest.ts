import { mkdir, readFile, stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { LibraryAssetRecord, ProjectAssetRecord } from "#lib/assets/records.ts";
import { isMissingError, publish, resolveInside, type StagedFile, stageContent, stampOf } from "./files.ts";

export const MANIFEST_DIRECTORY = ".lumavane";
export const MANIFEST_RELATIVE_PATH = `${MANIFEST_DIRECTORY}/assets.json`;
const APP = "lumavane";
const VERSION = 1;

/** Keys that nobody here knows stay in the file. */
export interface Manifest<R> {
  app: typeof APP;
  version: typeof VERSION;
  assets: R[];
  [key: string]: unknown;
}
export interface ProjectAssetManifest extends Manifest<ProjectAssetRecord> {
  projectId: string;
}
export interface LibraryAssetManifest extends Manifest<LibraryAssetRecord> {
  scope: "library";
  legacyMigratedAt?: string;
}

export const manifestPath = (folder: string): string => join(folder, MANIFEST_RELATIVE_PATH);

/** Where a folder's manifest is written. A linked folder may lead to files that have nothing to do with the program. */
export async function manifestTarget(folder: string): Promise<string> {
  const path = manifestPath(folder);
  if (!(await resolveInside(folder, `${MANIFEST_DIRECTORY}/.`, [MANIFEST_DIRECTORY]))) {
    throw new Error(`资产索引在工作区之外，拒绝写入：${path}`);
  }
  await mkdir(dirname(path), { recursive: true });
  return path;
}

function parse(text: string): Record<string, unknown> | undefined {
  try {
    const value: unknown = JSON.parse(text);
    return typeof value === "object" && value !== null ? (value as Record<string, unknown>) : undefined;
  } catch {
    return undefined;
  }
}

type Value = Record<string, unknown>;

/**
 * The last manifests that were read or written, each good as long as its file is the same. Never changed in place. One
 * that is still being read is shared as well: a canvas asks for hundreds of files at once.
 */
const known = new Map<string, { stamp: string; value: Value | Promise<Value> }>();

async function readFresh(path: string): Promise<Value> {
  const value = parse(await readFile(path, "utf8"));
  if (!value || !Array.isArray(value.assets)) throw new Error(`资产索引损坏，拒绝覆盖：${path}`);
  return value;
}

async function readValue(path: string): Promise<Value> {
  const stamp = stampOf(await stat(path));
  const last = known.get(path);
  if (last?.stamp === stamp) return last.value;
  const value = readFresh(path);
  known.set(path, { stamp, value });
  value.catch(() => known.get(path)?.value === value && known.delete(path));
  return value;
}

/** A manifest that can't be used is an error: a fresh one in its place would cost every file its record. */
async function readChecked<M>(
  folder: string,
  unsupported: string,
  isSupported: (value: Record<string, unknown>) => boolean = () => true,
): Promise<M | undefined> {
  const path = manifestPath(folder);
  try {
    const value = await readValue(path);
    if (value.app !== APP || value.version !== VERSION || !isSupported(value)) throw new Error(`${unsupported}${path}`);
    return value as M;
  } catch (error) {
    if (isMissingError(error)) return undefined;
    throw error;
  }
}

/** The manifest of whichever project owns the folder. */
export const readManifestAt = (folder: string): Promise<ProjectAssetManifest | undefined> =>
  readChecked(folder, "资产索引版本不受支持，拒绝覆盖：");

export function assertOwner(manifest: ProjectAssetManifest, projectId: string, folder: string): void {
  if (manifest.projectId !== projectId) throw new Error(`资产索引属于其他项目，拒绝覆盖：${manifestPath(folder)}`);
}

export async function readProjectManifest(workspace: string, projectId: string): Promise<ProjectAssetManifest> {
  const manifest = await readManifestAt(workspace);
  if (!manifest) return { app: APP, version: VERSION, projectId, assets: [] };
  assertOwner(manifest, projectId, workspace);
  return manifest;
}

export async function readLibraryManifest(library: string): Promise<LibraryAssetManifest> {
  const manifest = await readChecked<LibraryAssetManifest>(
    library,
    "素材索引版本不受支持，拒绝覆盖：",
    ({ scope }) => scope === "library",
  );
  return manifest ?? { app: APP, version: VERSION, scope: "library", assets: [] };
}

/** Records don't change in place, so each is put into text once: the whole list is written with every new file. */
const texts = new WeakMap<object, Buffer>();

function formatRecord(record: unknown): Buffer {
  const key = Object(record);
  const known = texts.get(key);
  if (known) return known;
  const text = Buffer.from(`\n    ${JSON.stringify(record, null, 2).replaceAll("\n", "\n    ")}`);
  texts.set(key, text);
  return text;
}

/** The same text as JSON.stringify would give, with two spaces and a newline at the end. */
function formatManifest(manifest: Manifest<unknown>): Buffer {
  const list = '\n  "assets": [';
  const [before, after] = `${JSON.stringify({ ...manifest, assets: [] }, null, 2)}\n`.split(list) as [string, string];
  const records = manifest.assets.flatMap((record, index) => [...(index ? [COMMA] : []), formatRecord(record)]);
  const end = records.length > 0 ? `\n  ${after}` : after;
  return Buffer.concat([Buffer.from(before + list), ...records, Buffer.from(end)]);
}
const COMMA = Buffer.from(",");

export async function stageManifest(folder: string, manifest: Manifest<unknown>): Promise<StagedFile> {
  const path = await manifestTarget(folder);
  const staged = await stageContent(path, formatManifest(manifest));
  known.set(path, { stamp: staged.stamp, value: manifest });
  return staged;
}

export const writeManifest = async (folder: string, manifest: Manifest<unknown>): Promise<void> =>
  publish(await stageManifest(folder, manifest));
