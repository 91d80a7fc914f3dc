import { type MessageKey, translate } from "../../ui/i18n/runtime.ts";
import { record, textOf } from "../shared/json.ts";

/** A long task as the plan tells it. */
export interface ManagedTask {
  state: string;
  /** What would set a task going that stands still. */
  recovery: string;
  error: string;
}

export function readTask(answer: unknown): ManagedTask {
  const { state, recovery_action, error_code } = record(answer);
  return { state: textOf(state), recovery: textOf(recovery_action), error: textOf(error_code) };
}

export const taskPath = (taskId: string): string => `/v1/media/tasks/${encodeURIComponent(taskId)}`;

const UNCONFIRMED: Readonly<Record<string, MessageKey>> = {
  recovery_snapshot_missing: "canvas.remoteTask.confirmationMissing",
  recovery_unsupported: "canvas.remoteTask.confirmationMissing",
  recovery_snapshot_invalid: "canvas.remoteTask.confirmationInvalid",
  idempotency_mismatch: "canvas.remoteTask.confirmationInvalid",
  idempotency_expired: "canvas.remoteTask.confirmationExpired",
  recovery_configuration_changed: "canvas.remoteTask.confirmationConfiguration",
};

/** Why nobody knows whether a task was ordered, and what can be done. */
export function unknownSubmissionText({ error, recovery }: ManagedTask, taskId: string): string {
  const key = UNCONFIRMED[error];
  if (key) return translate(key, { taskId });
  return recovery === "confirm_submission"
    ? translate("canvas.remoteTask.confirmationAvailable", { taskId })
    : translate("canvas.remoteTask.submissionUnknown");
}
