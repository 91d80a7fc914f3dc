import { ensureProjectAssetWorkspace } from "../project/media/project-assets.ts";
import { keepLeftFolders, leftFolder, recordedWorkspace } from "../project/media/project-folders.ts";
import type { Project } from "../types/canvas.ts";
import type { Medium } from "./named-media.ts";

/** The store doesn't know a project before its files are here, and they need its folder. */
const arriving = new Map<string, string>();

/** Where files of a project lie on this machine, also while it is still on its way, or gone. */
export const workspaceOf = (projectId: string): string | undefined =>
  recordedWorkspace(projectId) ?? arriving.get(projectId) ?? leftFolder(projectId);

/** Projects keep the folder that they have; for the others the host makes one, named by their title, if it can. */
export async function ensureWorkspaces(projects: readonly Project[], media: readonly Medium[]): Promise<void> {
  for (const { id, title } of projects) {
    if (workspaceOf(id)) continue;
    const reply = await ensureProjectAssetWorkspace({ projectId: id, projectTitle: title });
    if (reply.ok) arriving.set(id, reply.path);
  }
  // Characters and pasted nodes may hold files of projects that are gone everywhere.
  for (const projectId of new Set(media.flatMap(({ ref }) => ref?.projectId ?? []))) {
    if (workspaceOf(projectId)) continue;
    const reply = await ensureProjectAssetWorkspace({ projectId });
    if (reply.ok) keepLeftFolders({ [projectId]: reply.path });
  }
}

export const withWorkspace = (project: Project): Project => {
  const workspacePath = project.workspacePath ?? workspaceOf(project.id);
  return workspacePath === project.workspacePath ? project : { ...project, workspacePath };
};
