/*
 * Stops a node's work in two rounds, first the runs held in `aborts`, then the remote tasks, and
 * closes the nodes concerned after each. The changes go through `board.settle`, so stopping is no
 * step of undo.
 */
import { stopNodeRemoteTasks } from "../../../generation/tasks/remote-tasks.ts";
import { messageOf } from "../../../lib/message-of.ts";
import { confirm } from "../../../ui/controls/confirm.tsx";
import { notify } from "../../../ui/controls/notify.tsx";
import { translate } from "../../../ui/i18n/runtime.ts";
import type { OpenCanvas } from "../open-canvas.ts";
import { closeStoppedNode } from "../unfinished-runs.ts";

/** Ends what runs for the node. Finished results stay; what was still open is marked as cancelled. */
export async function stopGeneration(canvas: OpenCanvas, nodeId: string): Promise<void> {
  const { projectId, canvasId, aborts, board } = canvas;
  // The ids may repeat or be undefined, as they only serve to look nodes up. An empty list leaves
  // the board alone.
  const close = (ids: readonly (string | undefined)[]) => {
    if (ids.length === 0) return;
    board.settle(({ nodes }) => ({
      nodes: nodes.map((node) => (ids.includes(node.id) ? closeStoppedNode(node) : node)),
    }));
  };
  // Done before the wait, so these nodes close at once and stay closed even if the remote call
  // fails.
  close(aborts.stop(nodeId).flatMap((entry) => [entry.targetNodeId, entry.originNodeId]));
  try {
    const ended = await stopNodeRemoteTasks(projectId, canvasId, nodeId);
    close(ended.flatMap(({ target }) => [target.nodeId, target.sourceNodeId]));
  } catch (error) {
    notify("error", messageOf(error));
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
