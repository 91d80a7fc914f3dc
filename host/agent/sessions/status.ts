/*
 * Derives an item's status from what it waits for and what its running session reports, and uses
 * the caller's proposal only when neither shows anything.
 */
import type { AgentSessionStatus } from "#lib/desktop/agent.ts";
import type { SessionRuntimeItem } from "../types.ts";

const BUSY: readonly AgentSessionStatus[] = ["running", "queued", "compacting", "waiting_approval", "waiting_input"];

/** A busy status is kept only while the session itself shows it. */
export function refreshStatus(item: SessionRuntimeItem, otherwise: AgentSessionStatus = "idle"): void {
  // With nothing shown, a proposed "running" becomes "idle", while a status outside BUSY is taken
  // over.
  item.status = shownStatus(item) ?? (BUSY.includes(otherwise) ? "idle" : otherwise);
  item.updatedAt = Date.now();
}

function shownStatus({ waiting, running }: SessionRuntimeItem): AgentSessionStatus | undefined {
  // The order ranks them: a session that streams while an approval is open shows
  // "waiting_approval".
  if (waiting.approval) return "waiting_approval";
  if (waiting.input) return "waiting_input";
  if (running?.session.isCompacting) return "compacting";
  if (running?.session.isStreaming) return "running";
  return running?.session.pendingMessageCount ? "queued" : undefined;
}
