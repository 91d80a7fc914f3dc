import { findProjectById } from "../../project/store/project-records.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import type { CanvasNode } from "../../types/canvas.ts";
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
    console.error("[canvas-export]", error);
    notify("error", translate("canvas.sidePanel.exportFailed"), NOTICE);
    return false;
  }
  notify("success", HAS_DESKTOP_BRIDGE ? `${done}\n${translate("common.downloaded")}` : done, NOTICE);
  return true;
}

export async function exportProject(projectId: string): Promise<void> {
  const project = findProjectById(useProjectStore.getState().projects, projectId);
  if (!project) return;
  await tellOf(translate("canvas.projectPage.exporting"), translate("canvas.projectPage.exported"), async () => {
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
