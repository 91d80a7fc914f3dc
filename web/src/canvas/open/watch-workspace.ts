/*
 * Keeps the host watching the folder that the store names for a project, and drops what is
 * remembered of the project's files at the start and the end.
 */
import { forgetProjectFiles, readFilesAnew } from "../../project/media/project-files.ts";
import type { ProjectStore } from "../../project/store/project-store.ts";

interface Projects {
  getState(): Pick<ProjectStore, "projects">;
  subscribe(listener: () => void): () => void;
}

/** Has the host watch the project's folder, as soon as it has one, so that changed files show at once. */
export function watchWorkspace(projectId: string, projects: Projects): () => void {
  const host = window.lumavane?.projectAssets;
  if (!host) return () => undefined;
  const failed = (error: unknown) => console.error("[project-assets] workspace watch failed:", error);
  let watched: string | undefined;
  const watch = () => {
    const path = projects.getState().projects.find(({ id }) => id === projectId)?.workspacePath;
    // Runs on each store change, so the same path ends here; a path that goes missing leaves the
    // old watch in place.
    if (!path || path === watched) return;
    if (watched) readFilesAnew(projectId);
    // Set before the host answers, so a failed watch is logged but not tried again for this path.
    watched = path;
    host.watch(projectId, path).then((answer) => answer.ok || failed(answer.error), failed);
  };
  forgetProjectFiles(projectId);
  watch();
  const stop = projects.subscribe(watch);
  return () => {
    stop();
    forgetProjectFiles(projectId);
    if (watched) host.unwatch(projectId).catch(failed);
  };
}
