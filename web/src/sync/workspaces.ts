import { ensureProjectAssetWorkspace } from "../project/media/project-assets.ts";
import { recordedWorkspace } from "../project/media/project-files.ts";
import type { Project } from "../types/canvas.ts";

/** The store doesn't know a project before its files are here, and they need its folder. */
const arriving = new Map<string, string>();

/** Where files of a project lie on this machine, also while it is still on its way. */
export const workspaceOf = (projectId: string): string | undefined =>
  recordedWorkspace(projectId) ?? arriving.get(projectId);

/** Projects keep the folder that they have; for the others the host makes one, named by their title, if it can. */
export async function ensureWorkspaces(projects: readonly Project[]): Promise<void> {
  for (const { id, title } of projects) {
    if (workspaceOf(id)) continue;
    const reply = await ensureProjectAssetWorkspace({ projectId: id, projectTitle: title });
    if (reply.ok) arriving.set(id, reply.path);
  }
}

export const withWorkspace = (project: Project): Project => {
  const workspacePath = project.workspacePath ?? arriving.get(project.id);
  return workspacePath === project.workspacePath ? project : { ...project, workspacePath };
};
