/*
 * Stops what generates for a node in two rounds: first the local runs, then the remote tasks. Each
 * round collects target and origin node ids and closes those nodes through one shared helper. The
 * asking variant leads into the same stop once the user has confirmed.
 */
import { translate } from "../../../app/i18n/runtime.ts";
import { confirm } from "../../../app/ui/confirm.tsx";
import { notify } from "../../../app/ui/notify.tsx";
import { stopNodeRemoteTasks } from "../../../generation/tasks/remote-tasks.ts";
import type { OpenCanvas } from "../open-canvas.ts";
import { closeStoppedNode } from "../unfinished-runs.ts";

/** Ends what runs for the node. Finished results stay; what was still open is marked as cancelled. */
export async function stopGeneration(canvas: OpenCanvas, nodeId: string): Promise<void> {
  const { projectId, canvasId, aborts, document } = canvas;
  const close = (ids: readonly (string | undefined)[]) => {
    if (ids.length === 0) return;
    // Settled instead of edited, so the cancelled mark is no step of undo. Ids may be undefined or
    // repeated; they are only compared with the nodes that exist.
    document.settle(({ nodes }) => ({
      nodes: nodes.map((node) => (ids.includes(node.id) ? closeStoppedNode(node) : node)),
    }));
  };
  // Done before the wait below, so these nodes are closed even if the remote call fails.
  close(aborts.stop(nodeId).flatMap((entry) => [entry.targetNodeId, entry.originNodeId]));
  if (document.getState().runningNodeId === nodeId) document.set({ runningNodeId: null });
  try {
    const ended = await stopNodeRemoteTasks(projectId, canvasId, nodeId);
    close(ended.flatMap(({ target }) => [target.nodeId, target.sourceNodeId]));
  } catch (error) {
    notify("error", error instanceof Error ? error.message : String(error));
  }
}

export async function askToStopGeneration(canvas: OpenCanvas, nodeId: string): Promise<void> {
  const isCertain = await confirm({
    title: translate("canvas.projectPage.stopTitle"),
    description: translate("canvas.projectPage.stopDescription"),
    confirmText: translate("canvas.projectPage.stop"),
    cancelText: translate("canvas.projectPage.continue"),
    danger: true,
  });
  if (isCertain) await stopGeneration(canvas, nodeId);
}
