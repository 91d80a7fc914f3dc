import { canRetryRemoteTask, findNodeRemoteTask } from "../../generation/tasks/node-task.ts";
import { useRemoteTaskStore } from "../../generation/tasks/task-store.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import { confirm } from "../../ui/controls/confirm.tsx";
import { translate } from "../../ui/i18n/runtime.ts";

/** Whether an empty node still leads to a result that is paid for, perhaps. What is made in its place hides that. */
function leadsToResult(node: CanvasNode): boolean {
  const { content, images = [] } = node.metadata;
  const { tasks } = useRemoteTaskStore.getState();
  const isOpen = (itemId?: string) => {
    const shown = findNodeRemoteTask(node, itemId);
    const record = tasks.find(({ id }) => id === shown?.id);
    // Of an order without an answer the service may know nothing; then the node says so, and there is no other way.
    if (shown?.status === "submission_unknown") return Boolean(record?.remoteTaskId || record?.error);
    return canRetryRemoteTask(node, tasks, itemId);
  };
  return !content && (isOpen() || images.some(({ id }) => isOpen(id)));
}

/** Whether the user wants something new from the node, though its last result can perhaps be fetched. */
export async function wantsAnew(node: CanvasNode): Promise<boolean> {
  if (!leadsToResult(node)) return true;
  return confirm({
    title: translate("canvas.projectPage.anewTitle"),
    description: translate("canvas.projectPage.anewDescription"),
    confirmText: translate("canvas.projectPage.anew"),
    danger: true,
  });
}
