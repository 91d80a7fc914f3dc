/*
 * Draws the faces that stand in for content a node can't show: work under way, a failure, an empty
 * answer or an absent plugin. Work with a remote task gets the badge with its activity and time,
 * other work a plain line of text. Failures of pictures and whole nodes take their words from
 * remoteTaskErrorText, those of texts from the item itself.
 */
import { CircleAlert, Puzzle } from "lucide-react";
import { findNodeRemoteTask, getNodeRemoteTask, remoteTaskErrorText } from "../../../generation/tasks/node-task.ts";
import type { CanvasNode, ImageItem, TextItem } from "../../../types/canvas.ts";
import { useTranslation } from "../../../ui/i18n/runtime.ts";
import { Face, Spinner } from "./face.tsx";
import { RemoteTaskBadge } from "./remote-task-badge.tsx";
import { RetryButton } from "./retry-button.tsx";

/** Errors of services can be long: they scroll. The node's information has them for copying. */
const ErrorText = ({ children }: { children: string }) => (
  <p
    data-canvas-scroll
    className="max-h-full min-h-0 w-full overflow-y-auto whitespace-pre-wrap break-words text-(--node-text)"
  >
    {children}
  </p>
);

/** A long task counts as generating only once it outlives the page. */
function Generating({ isSubmitting = false }: { isSubmitting?: boolean }) {
  const { t } = useTranslation();
  return (
    <p className="text-(--node-placeholder) text-xs uppercase tracking-[0.18em]">
      {t(isSubmitting ? "canvas.remoteTask.submitting" : "canvas.node.generating")}
    </p>
  );
}

export function GeneratingOverlay({ node }: { node: CanvasNode }) {
  // The task's own badge goes first; isSubmitting only chooses the words when no task is found.
  const task = findNodeRemoteTask(node);
  return (
    <Face>
      <Spinner />
      {task ? <RemoteTaskBadge task={task} /> : <Generating isSubmitting={node.metadata.isSubmitting} />}
    </Face>
  );
}

/** Sounds have such nodes: a message between its sign and its button, one above the other, has a single line there. */
const isLow = ({ width, height }: CanvasNode) => height < 180 && width > 2 * height;

export function FailedOverlay({ node }: { node: CanvasNode }) {
  const { t } = useTranslation();
  const { task, errorDetails } = getNodeRemoteTask(node);
  // A node of 300 by 100 is low, as 100 < 180 and 300 > 200, and its parts go side by side. One of
  // 200 by 100 isn't, since the width has to be more than twice the height.
  return (
    <Face className={isLow(node) ? "flex-row text-left" : undefined}>
      <CircleAlert className="size-6 shrink-0 text-danger" strokeWidth={1.75} aria-hidden />
      <ErrorText>{remoteTaskErrorText(task, errorDetails, t)}</ErrorText>
      <RetryButton node={node} />
    </Face>
  );
}

/** One picture of several that isn't there yet, or won't be. */
export function ImageItemState({ item }: { item: ImageItem }) {
  const { t } = useTranslation();
  const { status, remoteTask, errorDetails } = item;
  // Unlike FailedOverlay this has no RetryButton: one for a single picture has to come from
  // whoever draws this.
  if (status === "error") {
    return (
      <Face>
        <CircleAlert className="size-6 shrink-0 text-danger" strokeWidth={1.75} aria-hidden />
        <ErrorText>{remoteTaskErrorText(remoteTask, errorDetails, t)}</ErrorText>
      </Face>
    );
  }
  // Whatever isn't an error counts as under way, so a finished picture must not be given to this
  // component: it would show a spinner.
  return (
    <Face>
      <Spinner />
      {remoteTask ? <RemoteTaskBadge task={remoteTask} /> : <Generating />}
    </Face>
  );
}

export function TextItemState({ item }: { item: TextItem }) {
  const { t } = useTranslation();
  if (item.status === "loading") {
    return (
      <Face>
        <Spinner />
        <Generating />
      </Face>
    );
  }
  // An empty errorDetails also falls back to the general message, so the face is never without
  // words.
  if (item.status === "error") {
    return (
      <Face>
        <CircleAlert className="size-6 shrink-0 text-danger" strokeWidth={1.75} aria-hidden />
        <ErrorText>{item.errorDetails || t("canvas.node.failed")}</ErrorText>
      </Face>
    );
  }
  // Neither loading nor failed: the caller comes here only when the item has no text, so the
  // answer was empty.
  return <Face>{t("apiErrors.noContent")}</Face>;
}

export function MissingPluginBody({ type }: { type: string }) {
  const { t } = useTranslation();
  return (
    <Face icon={Puzzle}>
      <p className="font-medium text-(--node-text) text-sm">{t("canvas.node.missingPlugin")}</p>
      <p>{t("canvas.node.missingPluginDescription", { type })}</p>
    </Face>
  );
}
