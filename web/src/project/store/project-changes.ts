import type { Canvas, CanvasNode, Project } from "../../types/canvas.ts";

/**
 * Changes one project of a list. The same list comes back when nothing changed, so that its identity tells
 * whether there is something to write.
 */
export function changeProject(projects: Project[], id: string, change: (project: Project) => Project): Project[] {
  const index = projects.findIndex((project) => project.id === id);
  const project = projects[index];
  if (!project) return projects;
  const changed = change(project);
  return changed === project ? projects : projects.with(index, changed);
}

/** Changes one canvas and marks it and its project as touched at the given time. */
export function changeCanvas(
  projects: Project[],
  projectId: string,
  canvasId: string,
  time: string,
  change: (canvas: Canvas) => Canvas,
): Project[] {
  return changeProject(projects, projectId, (project) => {
    const index = project.canvases.findIndex((canvas) => canvas.id === canvasId);
    const canvas = project.canvases[index];
    if (!canvas) return project;
    const changed = change(canvas);
    if (changed === canvas) return project;
    return { ...project, updatedAt: time, canvases: project.canvases.with(index, { ...changed, updatedAt: time }) };
  });
}

export function findCanvas(
  projects: readonly Project[],
  canvasId: string,
): { project: Project; canvas: Canvas } | null {
  for (const project of projects) {
    const canvas = project.canvases.find((one) => one.id === canvasId);
    if (canvas) return { project, canvas };
  }
  return null;
}

/** A node by its id alone, on whichever canvas it stands. */
export function findStoredNode(
  projects: readonly Project[],
  nodeId: string,
): { canvas: Canvas; node: CanvasNode } | undefined {
  for (const { canvases } of projects) {
    for (const canvas of canvases) {
      const node = canvas.nodes.find(({ id }) => id === nodeId);
      if (node) return { canvas, node };
    }
  }
  return undefined;
}
