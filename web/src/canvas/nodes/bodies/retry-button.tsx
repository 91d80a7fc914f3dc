import { RotateCcw } from "lucide-react";
import { canRetryRemoteTask } from "../../../generation/tasks/node-task.ts";
import { useRemoteTaskStore } from "../../../generation/tasks/task-store.ts";
import type { CanvasNode } from "../../../types/canvas.ts";
import { useTranslation } from "../../../ui/i18n/runtime.ts";
import { retryNode } from "../../generation/retry.ts";
import { currentCanvas } from "../../open/canvas-session.ts";
import { useNodeFeature } from "../../open/features.ts";
import { NodeButton } from "./face.tsx";

/** Makes a failed node, or one of its pictures, again. */
export function RetryButton({ node, itemId }: { node: CanvasNode; itemId?: string }) {
  const { t } = useTranslation();
  const canRetry = useNodeFeature("retry") !== undefined;
  const isFetch = useRemoteTaskStore(({ tasks }) => canRetryRemoteTask(node, tasks, itemId));
  if (!canRetry) return null;
  const retry = () => {
    const session = currentCanvas();
    if (session) void retryNode(session.host, node.id, itemId);
  };
  return (
    <NodeButton icon={RotateCcw} onClick={retry}>
      {t(isFetch ? "canvas.remoteTask.retryResult" : "canvas.node.retry")}
    </NodeButton>
  );
}
