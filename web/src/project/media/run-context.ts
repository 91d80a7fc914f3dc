import type { RemoteTaskRunContext } from "../../types/remote-task.ts";
import { stopReason as reasonOf } from "../store/run-context.ts";

/** What can stop a piece of work: a signal, or a run that another one has replaced. */
export type RunContext = Partial<Pick<RemoteTaskRunContext, "signal" | "isActive">>;

const NEVER = new AbortController().signal;

export const stopReason = ({ signal = NEVER, isActive = () => true }: RunContext): Error | undefined =>
  reasonOf({ signal, isActive });

/** Called before and after every awaited step, so that a stopped run leaves nothing behind. */
export function assertRunning(context: RunContext): void {
  const reason = stopReason(context);
  if (reason) throw reason;
}
