/*
 * Offers a button that retries a node's remote task instead of ordering a new one, and draws
 * nothing where no such task can be retried. Whether it appears follows the task store, so it
 * comes and goes as tasks change.
 */
import { RotateCcw } from "lucide-react";
import { retryNode } from "../../canvas/generation/retry.ts";
import { canRetryRemoteTask } from "../../generation/tasks/node-task.ts";
import { useRemoteTaskStore } from "../../generation/tasks/task-store.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import { Button } from "../../ui/controls/button.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { useStudio } from "../studio-context.ts";

/** Fetches a film or frame that its service may still have: another one would have to be paid again. */
export function FetchButton({ node, size }: { node: CanvasNode | undefined; size?: "sm" }) {
  const { t } = useTranslation();
  const { host } = useStudio();
  // The selector gives a plain boolean, so other changes to the tasks don't draw the button again.
  // A missing node counts as not waiting.
  const isWaiting = useRemoteTaskStore(({ tasks }) => node !== undefined && canRetryRemoteTask(node, tasks));
  if (!node || !isWaiting) return null;
  return (
    <Button size={size} title={t("canvas.remoteTask.retryResultHint")} onClick={() => void retryNode(host, node.id)}>
      <RotateCcw aria-hidden />
      {t("canvas.remoteTask.retryResult")}
    </Button>
  );
}
