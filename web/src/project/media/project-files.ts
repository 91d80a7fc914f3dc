import type { AssetReadResult, ProjectAssetChange, ProjectAssetRecord } from "../../lib/assets/records.ts";
import type { AssetRef, ProjectFileAssetRef } from "../../types/media.ts";
import { useProjectStore } from "../store/project-store.ts";
import { FileUrlCache, fileBlob } from "./file-url-cache.ts";

type ProjectBridge = NonNullable<Window["lumavane"]>["projectAssets"];
type AssetId = Pick<ProjectFileAssetRef, "projectId" | "assetId">;

const files = new FileUrlCache();
const listeners = new Set<(event: ProjectAssetChange) => void>();
let followed: ProjectBridge | undefined;

const keyOf = ({ projectId, assetId }: AssetId): string => `${projectId}:${assetId}`;
const subjectOf = (event: ProjectAssetChange): AssetId => (event.type === "missing" ? event.ref : event.record);

export const projectBridge = (): ProjectBridge | undefined => window.lumavane?.projectAssets;

/** The project's folder as it is recorded now. A folder may move while a result is on its way. */
export const recordedWorkspace = (projectId: string): string | undefined =>
  useProjectStore.getState().projects.find((project) => project.id === projectId)?.workspacePath;

/**
 * Folders of projects that were deleted since the start. The files in them stay, and copied nodes that are pasted
 * elsewhere still need them.
 */
const leftFolders = new Map<string, string>();
useProjectStore.subscribe(({ projects }, before) => {
  if (projects.length >= before.projects.length) return;
  const kept = new Set(projects.map(({ id }) => id));
  for (const { id, workspacePath } of before.projects) {
    if (workspacePath && !kept.has(id)) leftFolders.set(id, workspacePath);
  }
});

/** Lasts for the page's life: an address must never outlive the content that it was made from. */
function followChanges(): void {
  const bridge = projectBridge();
  if (!bridge || bridge === followed) return;
  followed = bridge;
  bridge.onChanged((event) => {
    const key = keyOf(subjectOf(event));
    if (event.type === "missing") files.gone(key);
    else files.changed(key);
    for (const listener of [...listeners]) listener(event);
  });
}

/** The listener hears of this file only. */
export function onCanvasAssetChanged(
  projectId: string,
  assetId: string,
  listener: (event: ProjectAssetChange) => void,
): () => void {
  followChanges();
  const key = keyOf({ projectId, assetId });
  const heard = (event: ProjectAssetChange) => {
    if (keyOf(subjectOf(event)) === key) listener(event);
  };
  listeners.add(heard);
  return () => listeners.delete(heard);
}

export const isCanvasAssetMissing = (ref: AssetRef | null | undefined): boolean =>
  ref?.backend === "project-file" && files.isMissing(keyOf(ref));

export function cacheProjectFile(record: ProjectAssetRecord, bytes: Uint8Array): string {
  followChanges();
  return files.add(keyOf(record), { bytes, record });
}

async function readFile(ref: ProjectFileAssetRef): Promise<AssetReadResult<ProjectAssetRecord> | null> {
  const workspacePath = recordedWorkspace(ref.projectId) ?? leftFolders.get(ref.projectId);
  if (!workspacePath) return null;
  const reply = await projectBridge()
    ?.read({ workspacePath, ref })
    .catch(() => undefined);
  return reply?.ok ? reply.value : null;
}

export async function readProjectFileUrl(ref: ProjectFileAssetRef, fallback: string): Promise<string> {
  followChanges();
  return files.resolve(keyOf(ref), fallback, () => readFile(ref));
}

export async function readSyncedProjectAsset(
  ref: ProjectFileAssetRef,
): Promise<{ blob: Blob; record: ProjectAssetRecord } | null> {
  const content = await readFile(ref);
  return content && { blob: fileBlob(content), record: content.record };
}

export async function statSyncedProjectAsset(ref: ProjectFileAssetRef): Promise<ProjectAssetRecord | null> {
  const workspacePath = recordedWorkspace(ref.projectId);
  if (!workspacePath) return null;
  const reply = await projectBridge()
    ?.stat({ workspacePath, ref })
    .catch(() => undefined);
  return reply?.ok && reply.value.status === "ready" ? reply.value.record : null;
}
