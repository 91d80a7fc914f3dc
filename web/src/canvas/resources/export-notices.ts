/*
 * Runs an export of a project's canvases or of chosen nodes as a zip, and shows its course in one
 * notice that goes from running to done or failed. Both exports hand their work to the same
 * wrapper, which catches what the work throws, so callers get an answer instead of an exception.
 * The zip code is loaded on demand, inside that work.
 */
import { findProjectById, HOME_PROJECT_ID } from "../../project/store/project-records.ts";
import { type CanvasPlace, useProjectStore } from "../../project/store/project-store.ts";
import type { CanvasNode, Project } from "../../types/canvas.ts";
import { notify } from "../../ui/controls/notify.tsx";
import { translate } from "../../ui/i18n/runtime.ts";
import { HAS_DESKTOP_BRIDGE } from "../../ui/shared/bridge.ts";

/** That of every saved file, so that one notice tells both. */
const NOTICE = { key: "download" };

/** Tells how an export goes; answers whether it came about. */
async function tellOf(running: string, done: string, work: () => Promise<void>): Promise<boolean> {
  notify("loading", running, { ...NOTICE, duration: 0 });
  try {
    await work();
  } catch (error) {
    // The notice gives a general text; the cause goes to the console alone.
    console.error("[canvas-export]", error);
    notify("error", translate("canvas.sidePanel.exportFailed"), NOTICE);
    return false;
  }
  notify("success", HAS_DESKTOP_BRIDGE ? `${done}\n${translate("common.downloaded")}` : done, NOTICE);
  return true;
}

/** The canvas with all others of its project. Those that belong to none have nothing to do with each other. */
function exported({ projectId, canvasId }: CanvasPlace): Project | null {
  const project = findProjectById(useProjectStore.getState().projects, projectId);
  const canvas = project?.canvases.find(({ id }) => id === canvasId);
  // Other projects go out with all their canvases, and a missing project passes through as null.
  // Only a canvas of the home project is cut out, under its own title.
  if (projectId !== HOME_PROJECT_ID || !project || !canvas) return project;
  return { ...project, title: canvas.title, canvases: [canvas] };
}

export async function exportProject(place: CanvasPlace): Promise<void> {
  const project = exported(place);
  // Nothing was found to export, so no notice appears either.
  if (!project) return;
  await tellOf(translate("canvas.projectPage.exporting"), translate("canvas.projectPage.exported"), async () => {
    // Loaded within the work, so that a failed load is told as a failed export.
    const { exportProjectsZip } = await import("../export/export-projects.ts");
    await exportProjectsZip([project], project.title || undefined);
  });
}

export function exportNodes(nodes: readonly CanvasNode[]): Promise<boolean> {
  const count = nodes.length;
  const done = translate("canvas.sidePanel.exported", { count });
  return tellOf(translate("canvas.sidePanel.exporting"), done, async () => {
    const { exportNodesZip } = await import("../export/export-nodes.ts");
    await exportNodesZip(nodes, translate("canvas.sidePanel.exportName", { count }));
  });
}
