/*
 * Draws the button that starts retryNode for a node or one of its items, and words it by what can
 * be retried: fetching the result of a remote task, or the generation itself.
 */
import { RotateCcw } from "lucide-react";
import { canRetryRemoteTask } from "../../../generation/tasks/node-task.ts";
import { useRemoteTaskStore } from "../../../generation/tasks/task-store.ts";
import type { CanvasNode } from "../../../types/canvas.ts";
import { useTranslation } from "../../../ui/i18n/runtime.ts";
import { retryNode } from "../../generation/retry.ts";
import { useCanvas } from "../../open/canvas-context.ts";
import { canvasHost } from "../../open/canvas-host.ts";
import { NodeButton } from "./face.tsx";

/** Makes a failed node, or one of its pictures, again. */
export function RetryButton({ node, itemId }: { node: CanvasNode; itemId?: string }) {
  const { t } = useTranslation();
  const { canvasId } = useCanvas();
  // Asked inside the selector, so the wording follows the task store while the button is on the
  // screen.
  const isFetch = useRemoteTaskStore(({ tasks }) => canRetryRemoteTask(node, tasks, itemId));
  return (
    <NodeButton icon={RotateCcw} onClick={() => void retryNode(canvasHost(canvasId), node.id, itemId)}>
      {t(isFetch ? "canvas.remoteTask.retryResult" : "canvas.node.retry")}
    </NodeButton>
  );
}
