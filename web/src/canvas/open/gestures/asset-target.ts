import type { ProjectAssetSource } from "../../../lib/assets/records.ts";
import type { CanvasAssetTarget } from "../../../project/media/project-assets.ts";
import { useProjectStore } from "../../../project/store/project-store.ts";
import type { OpenCanvas } from "../open-canvas.ts";

/** Tells the media stores where a new medium of this canvas belongs, and where it came from. */
export function assetTarget(
  { projectId, canvasId }: Pick<OpenCanvas, "projectId" | "canvasId">,
  source: ProjectAssetSource,
  file: { name?: string; mimeType?: string } = {},
): CanvasAssetTarget {
  const project = useProjectStore.getState().projects.find(({ id }) => id === projectId);
  return {
    projectId,
    canvasId,
    projectTitle: project?.title ?? "",
    workspacePath: project?.workspacePath,
    nodeId: source.nodeId,
    source: { ...source, canvasId },
    ...file,
  };
}
