import type { CanvasNode, ImageItem } from "../../types/canvas.ts";
import type { NodeRemoteTaskSummary, RemoteMediaTask } from "../../types/remote-task.ts";
import { type MessageKey, translate } from "../../ui/i18n/runtime.ts";

/** Adapters whose finished pictures can be asked for as often as one likes. */
const REFETCHABLE_IMAGES = ["fal.image", "lumavane.managed-image", "hiapi.image"];

const itemOf = ({ metadata }: CanvasNode, itemId = metadata.primaryImageId): ImageItem | undefined =>
  metadata.images?.find(({ id }) => id === itemId) ?? metadata.images?.[0];

/** The task that writes into the node, or into one of its pictures. */
export const findNodeRemoteTask = (node: CanvasNode, itemId?: string): NodeRemoteTaskSummary | undefined =>
  itemId
    ? node.metadata.images?.find(({ id }) => id === itemId)?.remoteTask
    : (node.metadata.remoteTask ?? itemOf(node)?.remoteTask);

export const getNodeRemoteTask = (node: CanvasNode): { task?: NodeRemoteTaskSummary; errorDetails?: string } => ({
  task: findNodeRemoteTask(node),
  errorDetails: itemOf(node)?.errorDetails ?? node.metadata.errorDetails,
});

/** Whether its service keeps the result for whoever comes late. */
export const isKeptThere = ({ capability, adapterId }: RemoteMediaTask): boolean =>
  capability === "video" || (capability === "image" && REFETCHABLE_IMAGES.includes(adapterId ?? ""));

/**
 * Whether the service is to be asked for this result again. Without the task's id there is nothing to ask for. Where
 * results may be gone soon it is asked once: what is there needn't be paid again, and what isn't can be made anew.
 */
export const isRefetchable = (task: RemoteMediaTask): boolean =>
  task.remoteTaskId !== undefined && !task.hasNoResult && (isKeptThere(task) || task.queryRetryStartedAt === undefined);

/** Whether its result is asked for once more. What its service was still at work on by then is a fresh one all the same. */
export const isAskedAgain = ({ recoveryPhase }: RemoteMediaTask): boolean => recoveryPhase === "fetching";

/** Whether a retry fetches the result that exists already, instead of paying for another one. */
export function canRetryRemoteTask(node: CanvasNode, tasks: readonly RemoteMediaTask[], itemId?: string): boolean {
  const task = findNodeRemoteTask(node, itemId);
  if (task?.status === "submission_unknown") return true;
  if (task?.status !== "failed" && task?.status !== "timed_out") return false;
  const record = tasks.find(({ id }) => id === task.id);
  return record !== undefined && isRefetchable(record);
}

const ERRORS: Readonly<Record<string, MessageKey>> = {
  upstream_failed: "canvas.remoteTask.errorUpstreamFailed",
  rejected_before_submit: "canvas.remoteTask.errorRejectedBeforeSubmit",
  delivery_failed: "canvas.remoteTask.errorDeliveryFailed",
};
const STATUSES: Readonly<Record<string, MessageKey>> = {
  timed_out: "canvas.remoteTask.timedOut",
  interrupted: "canvas.remoteTask.interrupted",
  submission_unknown: "canvas.remoteTask.submissionUnknown",
  failed: "canvas.remoteTask.failed",
};

export function remoteTaskErrorText(
  task: NodeRemoteTaskSummary | undefined,
  errorDetails: string | undefined,
  t = translate,
): string {
  const known = ERRORS[errorDetails ?? ""] ?? STATUSES[errorDetails || (task?.status ?? "")];
  return known ? t(known) : errorDetails || t("canvas.node.failed");
}
