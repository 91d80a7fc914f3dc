import { settings } from "../../lib/storage/settings.ts";
import type { Project } from "../../types/canvas.ts";
import { useProjectStore } from "../store/project-store.ts";

/**
 * The project's folder as it is recorded now: it may move while a result is on its way. A project that is deleted
 * meanwhile leaves its folder, and what still comes belongs there.
 */
export function recordedWorkspace(projectId: string): string | undefined {
  const project = useProjectStore.getState().projects.find(({ id }) => id === projectId);
  return project ? project.workspacePath : leftFolder(projectId);
}

type Folders = Record<string, string>;
const foldersOf = (projects: readonly Project[]): Folders =>
  Object.fromEntries(projects.flatMap(({ id, workspacePath }) => (workspacePath ? [[id, workspacePath]] : [])));

/**
 * Folders of projects that were deleted, here or on another machine. The files in them stay, and others may still need
 * them: nodes that were copied before and are pasted now, characters whose script was copied to another project.
 */
const LEFT_FOLDERS_KEY = "lumavane:left_folders";
function leftFolders(): Folders {
  try {
    return JSON.parse(settings.getItem(LEFT_FOLDERS_KEY) ?? "{}");
  } catch {
    return {};
  }
}
export const leftFolder = (projectId: string): string | undefined => leftFolders()[projectId];
export function keepLeftFolders(folders: Folders): void {
  try {
    settings.setItem(LEFT_FOLDERS_KEY, JSON.stringify({ ...leftFolders(), ...folders }));
  } catch (error) {
    console.error("[storage]", LEFT_FOLDERS_KEY, error);
  }
}

/** Where files of a project can be read, also when it is gone. */
export async function folderToRead(projectId: string): Promise<string | undefined> {
  await foldersFound();
  return recordedWorkspace(projectId) ?? leftFolder(projectId);
}

/** Projects hold whole paths: those below a home folder that was renamed or moved since are below the new one now. */
async function followMovedFolders(): Promise<void> {
  const left = leftFolders();
  const { projects, mergeProjects } = useProjectStore.getState();
  const reply = await window.lumavane?.projectAssets.findMovedWorkspaces({ ...left, ...foldersOf(projects) });
  if (!reply?.ok) throw new Error(reply?.error);
  const moved = reply.value;
  if (Object.keys(moved).length === 0) return;
  // Nobody has worked on them: they keep their times.
  mergeProjects((all) => all.map((one) => (moved[one.id] ? { ...one, workspacePath: moved[one.id] } : one)));
  keepLeftFolders(Object.fromEntries(Object.entries(moved).filter(([id]) => left[id])));
}

let following: Promise<void> = Promise.resolve();
/** Settles when every project has the folder that its files lie in now. */
export const foldersFound = (): Promise<void> => following;

function follow(): void {
  if (!globalThis.window?.lumavane || !useProjectStore.getState().hydrated) return;
  following = followMovedFolders().catch((error) => console.error("[project-assets]", error));
}
follow();
useProjectStore.subscribe(({ projects, hydrationStatus }, before) => {
  if (hydrationStatus !== before.hydrationStatus) follow();
  if (projects.length >= before.projects.length) return;
  const kept = new Set(projects.map(({ id }) => id));
  const left = foldersOf(before.projects.filter(({ id }) => !kept.has(id)));
  if (Object.keys(left).length > 0) keepLeftFolders(left);
});
