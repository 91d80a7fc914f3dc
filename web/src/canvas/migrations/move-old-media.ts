import { useAssetLibraryStore } from "../../generation/library/asset-library-store.ts";
import type { ProjectAssetSource } from "../../lib/assets/records.ts";
import { getImageBlob } from "../../project/media/image-store.ts";
import { loadImageMeta } from "../../project/media/media-meta.ts";
import { getMediaBlob } from "../../project/media/media-store.ts";
import { contentForHost, ensureProjectAssetWorkspace } from "../../project/media/project-assets.ts";
import { projectBridge } from "../../project/media/project-files.ts";
import { recordedWorkspace } from "../../project/media/project-folders.ts";
import { findProjectById } from "../../project/store/project-records.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import { useScriptEntityStore } from "../../project/store/script-entity-store.ts";
import type { Project } from "../../types/canvas.ts";
import type { ProjectFileAssetRef } from "../../types/media.ts";
import type { ScriptEntity } from "../../types/script.ts";
import { coverImage } from "../images/image-work.ts";
import { type OldMediumPlace, withMovedFile, withMovedMedia } from "./old-media.ts";

/** So many files are copied before the project says where they lie now. What is lost in between is copied again. */
const TOGETHER = 20;

const NO_FOLDER = "Legacy asset migration requires the desktop project workspace";

interface OldMedium {
  mimeType: string;
  name: string;
  source: ProjectAssetSource;
}
type Moved = ReadonlyMap<string, ProjectFileAssetRef>;

const subtype = (mimeType: string): string =>
  (mimeType.split(";")[0] ?? "").split("/")[1]?.replace(/[^a-z0-9]/gi, "") ?? "";

function withExtension(name: string, mimeType: string): string {
  const extension = subtype(mimeType);
  return name.includes(".") || !extension ? name : `${name}.${extension}`;
}

const nameOf = (key: string, { name }: OldMediumPlace): string =>
  name?.trim() || key.slice(key.indexOf(":") + 1) || key;

const projectNow = (projectId: string): Project | null =>
  findProjectById(useProjectStore.getState().projects, projectId);

/** The project's own characters, and those of its scripts whose own project is gone. */
const entitiesOf = (projectId: string): ScriptEntity[] =>
  useScriptEntityStore
    .getState()
    .entitiesByProject(projectId)
    .filter((entity) => entity.projectId === projectId || !projectNow(entity.projectId));

/** Every medium of the project that still lies in the page's database, once, as it is first met. */
function findOldMedia(project: Project): Map<string, OldMedium> {
  const found = new Map<string, OldMedium>();
  const note = (key: string, place: OldMediumPlace, source: Omit<ProjectAssetSource, "type">) => {
    if (found.has(key)) return;
    const mimeType = place.mimeType ?? "";
    found.set(key, { mimeType, name: nameOf(key, place), source: { type: "legacy-migration", ...source } });
  };
  for (const { id: canvasId, nodes } of project.canvases) {
    for (const { id: nodeId, metadata } of nodes) {
      withMovedMedia(metadata, (key, place) => {
        const { shotId, role } = place;
        note(key, place, { canvasId, nodeId, ...(role && { scriptNodeId: nodeId, shotId, role }) });
        return undefined;
      });
    }
  }
  const canvasId = project.canvases[0]?.id ?? "";
  for (const slot of entitiesOf(project.id).flatMap(({ refs }) => refs)) {
    withMovedFile(slot, (key, place) => {
      note(key, place, { canvasId, role: "entity-reference" });
      return undefined;
    });
  }
  return found;
}

/** A tiny copy is made much faster than the whole picture. Some formats only the page itself can show. */
async function isReadable(picture: Blob): Promise<boolean> {
  const url = URL.createObjectURL(picture);
  const shown = await coverImage(picture, 1).catch(() => loadImageMeta(url));
  URL.revokeObjectURL(url);
  return shown !== null;
}

/** Copies one medium into the project's folder; nothing when there are no bytes, or none that make a picture. */
async function copyIntoFolder(
  projectId: string,
  folder: string,
  key: string,
  { mimeType, name, source }: OldMedium,
): Promise<ProjectFileAssetRef | undefined> {
  const isPicture = key.startsWith("image:");
  const blob = await (isPicture ? getImageBlob : getMediaBlob)(key);
  if (!blob || (isPicture && !(await isReadable(blob)))) return undefined;
  const type = blob.type || mimeType;
  const reply = await projectBridge()?.write({
    projectId,
    // The user may have moved the folder meanwhile.
    workspacePath: recordedWorkspace(projectId) ?? folder,
    name: withExtension(name, type),
    mimeType: type || "application/octet-stream",
    bytes: await contentForHost(blob),
    source,
  });
  if (!reply?.ok) throw new Error(reply?.error ?? NO_FOLDER);
  const { record, ref } = reply.value;
  if (record.bytes !== blob.size) throw new Error(`Migration copy verification failed for ${key}`);
  return ref;
}

/** Writes the new places wherever an old key stands now: what changed during the copying counts. */
async function tellPlaces(projectId: string, moved: Moved): Promise<void> {
  const { applyCanvasAssetMigration, flush } = useProjectStore.getState();
  const move = (key: string) => moved.get(key);
  applyCanvasAssetMigration(
    projectId,
    (projectNow(projectId)?.canvases ?? []).flatMap(({ id: canvasId, nodes }) =>
      nodes.flatMap((node) => {
        const metadata = withMovedMedia(node.metadata, move);
        return metadata === node.metadata ? [] : [{ canvasId, nodeId: node.id, metadata }];
      }),
    ),
  );
  useScriptEntityStore.getState().applyEntityAssetMigration(
    entitiesOf(projectId).flatMap(({ id: entityId, refs }) =>
      refs.flatMap((slot) => {
        const { assetRef } = withMovedFile(slot, move);
        return assetRef && assetRef !== slot.assetRef
          ? [{ entityId, refId: slot.id, assetRef, clearStorageKey: true }]
          : [];
      }),
    ),
  );
  await flush();
}

/**
 * Brings the media that older versions kept in the page's database into the project's folder. What has no bytes, or is
 * broken, keeps its key. Nothing is deleted here: another project, a step of undo or the library may hold the same
 * medium, and the clean-up knows them all.
 */
export async function moveOldMedia(projectId: string): Promise<{ migrated: number; missing: string[] }> {
  const project = projectNow(projectId);
  if (!project) throw new Error(`Project ${projectId} not found`);
  const found = findOldMedia(project);
  const missing: string[] = [];
  if (found.size === 0) return { migrated: 0, missing };

  const { title: projectTitle, workspacePath } = project;
  const workspace = await ensureProjectAssetWorkspace({ projectId, projectTitle, workspacePath });
  if (!workspace.ok) {
    throw new Error(workspace.error || NO_FOLDER);
  }
  let migrated = 0;
  let failure: unknown;
  let untold = new Map<string, ProjectFileAssetRef>();
  const tell = async () => {
    if (untold.size === 0) return;
    const told = untold;
    untold = new Map();
    await tellPlaces(projectId, told);
    migrated += told.size;
  };
  for (const [key, medium] of found) {
    if (!projectNow(projectId)) break;
    try {
      const ref = await copyIntoFolder(projectId, workspace.path, key, medium);
      if (ref) untold.set(key, ref);
      else missing.push(key);
    } catch (error) {
      // One film that is too large must not keep the others from moving.
      failure ??= error;
    }
    if (untold.size === TOGETHER) await tell();
  }
  await tell();
  if (migrated > 0) useAssetLibraryStore.getState().cleanupImages();
  if (failure) throw failure;
  return { migrated, missing };
}
