/*
 * Joins a run's abort signal and its activity check into one answer, which callers can inspect or
 * have thrown.
 */
import type { RemoteTaskRunContext } from "../../types/remote-task.ts";

export type StopContext = Pick<RemoteTaskRunContext, "signal" | "isActive">;

/** Why the run was stopped; nothing while it still goes on. */
export function stopReason(context: StopContext | undefined): Error | undefined {
  if (!context || (!context.signal.aborted && context.isActive())) return undefined;
  const { reason } = context.signal;
  // A run that turned inactive without an abort has no reason, and `abort("x")` leaves a text;
  // both become an AbortError.
  return reason instanceof Error ? reason : new DOMException("Remote media task stopped", "AbortError");
}

export function throwIfStopped(context: StopContext | undefined): void {
  const reason = stopReason(context);
  if (reason) throw reason;
}
