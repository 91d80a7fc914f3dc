import { messageOf } from "../../lib/message-of.ts";
import type { RemoteMediaTask } from "../../types/remote-task.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { atTime, pause } from "../shared/clock.ts";
import { backoff, runSubmission, type SubmissionOutcome } from "./submission.ts";
import type { SendAgain, TaskDesk } from "./task-desk.ts";

const SAVES = 4;

/** The id is what a paid result is found by: it is kept whatever else has happened to the task. */
async function keepRemoteId(desk: TaskDesk, { id }: RemoteMediaTask, remoteTaskId: string): Promise<void> {
  for (let attempt = 0; ; attempt += 1) {
    try {
      const kept = await desk.update(id, { remoteTaskId, status: "pending", error: undefined });
      if (!kept) await desk.services.records.getState().persistTaskPatches([{ id, patch: { remoteTaskId } }]);
      return;
    } catch (error) {
      if (attempt === SAVES) {
        const text = translate("canvas.remoteTask.remoteIdPersistFailed", { message: messageOf(error) });
        return desk.end(id, { status: "failed", error: text, remoteTaskId });
      }
      await pause(desk.services.clock, backoff(attempt), desk.life);
    }
  }
}

async function conclude(desk: TaskDesk, task: RemoteMediaTask, outcome: SubmissionOutcome): Promise<void> {
  const { id } = task;
  switch (outcome.kind) {
    case "submitted":
      return keepRemoteId(desk, task, outcome.remoteTaskId);
    case "failed":
      return desk.end(id, { status: "failed", error: outcome.error, wasNeverTaken: outcome.wasNeverTaken });
    case "unknown":
      return desk.end(id, desk.unknownSubmission(id));
    case "stopped":
      // Whoever stopped it says how it ends; a deadline doesn't. What can be sent again safely stays open for that.
      if (desk.now < task.deadlineAt) return;
      if (desk.sendAgain.has(id)) return desk.end(id, desk.unknownSubmission(id));
      return desk.end(id, { status: "timed_out", error: translate("canvas.remoteTask.submissionUnknown") });
  }
}

/** Sends a task that is kept and shown already, and keeps what becomes of it. Its submission was opened before. */
export async function submitTask(
  desk: TaskDesk,
  task: RemoteMediaTask,
  send: SendAgain,
  stop: AbortController,
): Promise<void> {
  const { clock, records } = desk.services;
  const { id, deadlineAt, idempotencyKey } = task;
  const isIdempotent = idempotencyKey !== undefined;
  const isRepeated = desk.sendAgain.has(id);
  // The machine slept while the request was made ready. Nothing was sent, so that a retry costs nothing more.
  if (desk.now >= deadlineAt) return desk.end(id, { status: "interrupted" });
  if (isIdempotent) desk.sendAgain.set(id, send);
  const cancelDeadline = atTime(clock, deadlineAt, () =>
    stop.abort(new DOMException("Remote media task submission timed out", "TimeoutError")),
  );
  try {
    const outcome = await runSubmission({
      clock,
      signal: stop.signal,
      isWanted: () => desk.findActive(id) !== undefined,
      send: () => send(stop.signal),
      isIdempotent,
      isRepeated,
      keepLateId: (remoteTaskId) => records.getState().patchTask(id, { remoteTaskId }),
    });
    await conclude(desk, task, outcome);
  } finally {
    cancelDeadline();
    desk.closeSubmission(id, stop);
    if (desk.find(id)?.status !== "submission_unknown") desk.sendAgain.delete(id);
  }
}
