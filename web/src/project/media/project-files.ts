import type { AssetReadResult, ProjectAssetChange, ProjectAssetRecord } from "../../lib/assets/records.ts";
import type { AssetRef, ProjectFileAssetRef } from "../../types/media.ts";
import { FileUrlCache, fileBlob } from "./file-url-cache.ts";
import { readKeptFile } from "./kept-files.ts";
import { folderToRead } from "./project-folders.ts";

type ProjectBridge = NonNullable<Window["lumavane"]>["projectAssets"];
type AssetId = Pick<ProjectFileAssetRef, "projectId" | "assetId">;

const files = new FileUrlCache<ProjectAssetRecord>();
type Listener = (event: Pick<ProjectAssetChange, "type">) => void;
/** Whoever follows a file, by its key. */
const followers = new Map<string, Set<Listener>>();
let followed: ProjectBridge | undefined;

const keyOf = ({ projectId, assetId }: AssetId): string => `${projectId}:${assetId}`;
const subjectOf = (event: ProjectAssetChange): AssetId => (event.type === "missing" ? event.ref : event.record);

export const projectBridge = (): ProjectBridge | undefined => window.lumavane?.projectAssets;

/** Lasts for the page's life: an address must never outlive the content that it was made from. */
function followChanges(): void {
  const bridge = projectBridge();
  if (!bridge || bridge === followed) return;
  followed = bridge;
  bridge.onChanged(tellProjectFile);
}

/** For whatever shows the file. The host tells of changes by itself, but not of files that it puts in place. */
export function tellProjectFile(event: ProjectAssetChange): void {
  const key = keyOf(subjectOf(event));
  if (event.type === "missing") files.gone(key);
  else files.changed(key);
  for (const listener of [...(followers.get(key) ?? [])]) listener(event);
}

/** The listener hears of this file only. */
export function onCanvasAssetChanged(projectId: string, assetId: string, listener: Listener): () => void {
  followChanges();
  const key = keyOf({ projectId, assetId });
  const ours = followers.get(key) ?? new Set();
  followers.set(key, ours.add(listener));
  return () => {
    ours.delete(listener);
    if (ours.size === 0 && followers.get(key) === ours) followers.delete(key);
  };
}

export const isCanvasAssetMissing = (ref: AssetRef | null | undefined): boolean =>
  ref?.backend === "project-file" && files.isMissing(keyOf(ref));

export function cacheProjectFile(record: ProjectAssetRecord, bytes: Uint8Array | Blob): string {
  followChanges();
  return files.add(keyOf(record), { bytes, record });
}

/** Files of a project whose bytes are held for an address, though nobody follows them. */
export function unfollowedProjectFiles(projectId: string): string[] {
  const start = keyOf({ projectId, assetId: "" });
  return files.keys().flatMap((key) => (key.startsWith(start) && !followers.has(key) ? key.slice(start.length) : []));
}

/** Whoever shows the file next reads it again. */
export const dropProjectFileUrl = (ref: AssetId): void => files.changed(keyOf(ref));

/** Files of a project whose folder isn't watched can change unseen. */
export const forgetProjectFiles = (projectId: string): void =>
  files.forget((key) => key.startsWith(keyOf({ projectId, assetId: "" })));

/** The project has another folder: what wasn't found in the old one may lie there, and what was may be newer. */
export function readFilesAnew(projectId: string): void {
  const start = keyOf({ projectId, assetId: "" });
  for (const key of new Set([...files.keys(), ...followers.keys()])) {
    if (!key.startsWith(start)) continue;
    files.changed(key);
    for (const listener of [...(followers.get(key) ?? [])]) listener({ type: "changed" });
  }
}

/** A file as it is now. The browser keeps the large ones: whoever shows or sends a film needs none of its bytes. */
export function readProjectFile(ref: ProjectFileAssetRef): Promise<AssetReadResult<ProjectAssetRecord> | null> {
  followChanges();
  return files.read(keyOf(ref), () => (projectBridge() ? readFromHost(ref) : readKeptFile(ref)));
}

let tellRead = (_projectId: string, _error: string) => {};
/** Told after each file that was asked of the host, with the host's words when it didn't come. */
export function onProjectFileRead(tell: typeof tellRead): () => void {
  tellRead = tell;
  return () => {
    tellRead = () => {};
  };
}

async function readFromHost(ref: ProjectFileAssetRef): Promise<AssetReadResult<ProjectAssetRecord> | null> {
  const workspacePath = await folderToRead(ref.projectId);
  if (!workspacePath) return null;
  const reply = await projectBridge()
    ?.read({ workspacePath, ref })
    .catch(() => undefined);
  if (reply) tellRead(ref.projectId, reply.ok ? "" : reply.error);
  return reply?.ok ? reply.value : null;
}

export async function readProjectFileUrl(ref: ProjectFileAssetRef, fallback: string): Promise<string> {
  followChanges();
  return files.resolve(keyOf(ref), fallback, () => readProjectFile(ref));
}

export async function readSyncedProjectAsset(
  ref: ProjectFileAssetRef,
): Promise<{ blob: Blob; record: ProjectAssetRecord } | null> {
  const content = await readProjectFile(ref);
  return content && { blob: fileBlob(content), record: content.record };
}

export async function statSyncedProjectAsset(ref: ProjectFileAssetRef): Promise<ProjectAssetRecord | null> {
  if (!projectBridge()) return (await readKeptFile(ref))?.record ?? null;
  const workspacePath = await folderToRead(ref.projectId);
  if (!workspacePath) return null;
  const reply = await projectBridge()
    ?.stat({ workspacePath, ref })
    .catch(() => undefined);
  return reply?.ok && reply.value.status === "ready" ? reply.value.record : null;
}
