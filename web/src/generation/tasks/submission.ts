import { raceAbort } from "../../lib/race-abort.ts";
import { type Clock, pause } from "../shared/clock.ts";
import { isAbort } from "../shared/errors.ts";
import {
  formatGenerationError,
  isNetworkFailure,
  isPendingSubmission,
  isRetryableStatus,
  isSignedOut,
  wasHeldBack,
  wasNeverTaken,
} from "./errors.ts";

export const REMOTE_TASK_BACKOFF_MS = [3_000, 6_000, 12_000, 24_000, 30_000] as const;
export const backoff = (failures: number): number => REMOTE_TASK_BACKOFF_MS[Math.min(failures, 4)] ?? 30_000;

const RESUBMISSIONS = 3;

export type SubmissionOutcome =
  | { kind: "submitted"; remoteTaskId: string }
  | { kind: "failed"; error: string; wasNeverTaken: boolean }
  /** The service may have accepted it, and may charge for it. */
  | { kind: "unknown" }
  | { kind: "stopped" };

export interface Submission {
  clock: Clock;
  signal: AbortSignal;
  /** Whether anybody still wants it: its node may be made anew. */
  isWanted(): boolean;
  /** The same request each time. */
  send(): Promise<{ taskId: string }>;
  /** The service knows a repeated request by its key; any other one is never sent twice. */
  isIdempotent: boolean;
  /** It was sent before, and nobody knows whether it arrived. */
  isRepeated: boolean;
  /** An id that came when nobody waited for it any more: the service is at work all the same. */
  keepLateId(remoteTaskId: string): void;
}

export async function runSubmission({
  clock,
  signal,
  isWanted,
  send,
  isIdempotent,
  isRepeated,
  keepLateId,
}: Submission): Promise<SubmissionOutcome> {
  let attempt = 0;
  /** Whether it could be sent or not, an earlier one may be paid for. */
  let isAnotherOut = isRepeated;
  for (;;) {
    let delay: number;
    try {
      if (signal.aborted || !isWanted()) return { kind: "stopped" };
      const sent = send();
      sent.then(
        ({ taskId }) => signal.aborted && keepLateId(taskId),
        () => undefined,
      );
      const { taskId } = await raceAbort(sent, signal);
      return { kind: "submitted", remoteTaskId: taskId };
    } catch (error) {
      if (signal.aborted) return { kind: "stopped" };
      if (isIdempotent && isPendingSubmission(error)) delay = error.retryAfterMs;
      else {
        const isOpen =
          isNetworkFailure(error) ||
          isAbort(error) ||
          (isIdempotent && isRetryableStatus(error)) ||
          (isAnotherOut && (isSignedOut(error) || wasHeldBack(error)));
        if (!isOpen) {
          const text = formatGenerationError(error);
          return { kind: "failed", error: text, wasNeverTaken: !isAnotherOut && wasNeverTaken(error) };
        }
        if (!isIdempotent || attempt === RESUBMISSIONS) return { kind: "unknown" };
        delay = backoff(attempt);
        attempt += 1;
      }
      isAnotherOut = true;
    }
    await pause(clock, delay, signal);
  }
}
