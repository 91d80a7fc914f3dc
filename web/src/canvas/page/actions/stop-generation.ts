import { translate } from "../../../app/i18n/runtime.ts";
import { confirm } from "../../../app/ui/confirm.tsx";
import type { CanvasHost } from "../../generation/canvas-host.ts";
import { nodeFeatures } from "../../nodes/features.ts";
import type { OpenCanvas } from "../open-canvas.ts";
import { closeStoppedNode } from "../unfinished-runs.ts";

/** Ends what runs for the node. Finished results stay; what was still open is marked as cancelled. */
export async function stopGeneration(canvas: OpenCanvas, host: CanvasHost, nodeId: string): Promise<void> {
  const { aborts, document } = canvas;
  const stopped = new Set(aborts.stop(nodeId).flatMap((entry) => [entry.targetNodeId, entry.originNodeId]));
  if (document.getState().runningNodeId === nodeId) document.set({ runningNodeId: null });
  const tasks = nodeFeatures().stopTasks?.(host, nodeId);
  document.settle(({ nodes }) => ({
    nodes: nodes.map((node) => (stopped.has(node.id) ? closeStoppedNode(node) : node)),
  }));
  await tasks;
}

export async function askToStopGeneration(canvas: OpenCanvas, host: CanvasHost, nodeId: string): Promise<void> {
  const isCertain = await confirm({
    title: translate("canvas.projectPage.stopTitle"),
    description: translate("canvas.projectPage.stopDescription"),
    confirmText: translate("canvas.projectPage.stop"),
    cancelText: translate("canvas.projectPage.continue"),
    danger: true,
  });
  if (isCertain) await stopGeneration(canvas, host, nodeId);
}
