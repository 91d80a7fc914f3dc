import { canvasHost } from "../../canvas/open/canvas-host.ts";

/** Where a canvas is now: it may move to another project, and a project's folder may change. */
export function canvasPlace(canvasId: string) {
  const host = canvasHost(canvasId);
  return { projectId: host.projectId(), projectTitle: host.projectTitle(), workspacePath: host.workspacePath() };
}
