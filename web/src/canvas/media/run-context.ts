import type { RemoteTaskRunContext } from "../../types/remote-task.ts";

/** What can stop a piece of work: a signal, or a run that another one has replaced. */
export type RunContext = Partial<Pick<RemoteTaskRunContext, "signal" | "isActive">>;

export function stopReason({ signal, isActive }: RunContext): Error | undefined {
  if (!signal?.aborted && isActive?.() !== false) return undefined;
  return signal?.reason instanceof Error ? signal.reason : new DOMException("Remote media task stopped", "AbortError");
}

/** Called before and after every awaited step, so that a stopped run leaves nothing behind. */
export function assertRunning(context: RunContext): void {
  const reason = stopReason(context);
  if (reason) throw reason;
}
