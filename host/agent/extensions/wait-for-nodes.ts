/*
 * Polls a status source until a set of nodes is settled, and words the result for the model. Each
 * round reads the entries, adds one for every id the source left out, tests the possible endings
 * in a fixed order and only then sleeps. Time and sleep come from a clock that is passed in, so a
 * wait can be played without real time. A source that reports an error makes the wait throw
 * instead of giving an outcome.
 */
import { setTimeout as delay } from "node:timers/promises";
import type { GenerationStatusEntry } from "../canvas/generation-status.ts";

/** A generation as the page told it last, or a node of which nothing is known. */
export type WaitEntry = GenerationStatusEntry;
export type WaitStatusSource = (
  nodeIds: readonly string[],
) => Promise<{ ok: true; entries: readonly WaitEntry[] } | { ok: false; error: string }>;
export interface WaitClock {
  now(): number;
  /** Ends early, without failing, with the signal. */
  sleep(milliseconds: number, signal: AbortSignal): Promise<void>;
}
export const SYSTEM_CLOCK: WaitClock = {
  now: Date.now,
  // The timer rejects when aborted. That is swallowed here because the callers look at the signal
  // themselves after the sleep.
  sleep: (milliseconds, signal) => delay(milliseconds, undefined, { signal }).catch(() => {}),
};

const POLL_MS = 5000;
/** A new generation needs a moment before the page tells of it. */
const NOT_FOUND_GRACE_MS = 30_000;

export type WaitOutcome = "completed" | "failed" | "not_found" | "timeout" | "cancelled";
export interface WaitResult {
  outcome: WaitOutcome;
  elapsedMs: number;
  entries: readonly WaitEntry[];
  trigger?: { nodeId: string; status: string; error?: string };
}

interface Wait {
  nodeIds: readonly string[];
  allowedMs: number;
  status: WaitStatusSource;
  clock: WaitClock;
  signal: AbortSignal;
  onPoll(elapsedMs: number): void;
}

/** Looks at the nodes until all are done or one failed. The last look falls on the deadline. */
export async function waitForNodes({ nodeIds, allowedMs, status, clock, signal, onPoll }: Wait): Promise<WaitResult> {
  const start = clock.now();
  let missingSince: number | undefined;
  for (;;) {
    const entries = await readEntries(status, nodeIds);
    // Read after the look, so the time that a slow status source takes counts as waited.
    const now = clock.now();
    const elapsedMs = now - start;
    const end = (outcome: WaitOutcome): WaitResult => ({ outcome, elapsedMs, entries });

    // Tested first, so a failure seen on the deadline is told as such and not as a timeout. A node
    // that timed out is no failure here; it counts as done if its entry is terminal.
    const failure = entries.find(({ status }) => status === "failed" || status === "interrupted");
    if (failure) return { ...end("failed"), trigger: triggerOf(failure) };
    // Entries added for unknown ids have no terminal flag, hence the test by status before it.
    const unresolved = entries.filter((entry) => entry.status === "not_found" || !entry.terminal);
    if (unresolved.length === 0) return end("completed");
    // The grace period runs only while every open node is unknown; finished nodes don't matter.
    // One running node clears it, so after that the 30 s start again from zero.
    missingSince = unresolved.every(({ status }) => status === "not_found") ? (missingSince ?? now) : undefined;
    if (missingSince !== undefined && now - missingSince >= NOT_FOUND_GRACE_MS) return end("not_found");
    if (elapsedMs >= allowedMs) return end("timeout");

    onPoll(elapsedMs);
    // The last sleep is cut to what is left: of 7 s allowed, it sleeps 5 and then 2. The deadline
    // test above keeps this above zero.
    if (!signal.aborted) await clock.sleep(Math.min(POLL_MS, allowedMs - elapsedMs), signal);
    // The time is taken anew because the sleep has passed since the look; the entries are still
    // those of that look.
    if (signal.aborted) return { outcome: "cancelled", elapsedMs: clock.now() - start, entries };
  }
}

async function readEntries(status: WaitStatusSource, nodeIds: readonly string[]): Promise<WaitEntry[]> {
  const reply = await status(nodeIds);
  if (!reply.ok) throw new Error(`等待失败：${reply.error}`);
  // The source may answer under another id and name the asked one as sourceNodeId, so either
  // counts as found.
  const found = new Set(
    reply.entries.flatMap((entry) => [entry.nodeId, "sourceNodeId" in entry ? entry.sourceNodeId : undefined]),
  );
  const missing = nodeIds.filter((id) => !found.has(id));
  return [...reply.entries, ...missing.map((nodeId) => ({ nodeId, status: "not_found" }) as const)];
}

function triggerOf(entry: WaitEntry): WaitResult["trigger"] {
  const error = "error" in entry ? entry.error : undefined;
  return { nodeId: entry.nodeId, status: entry.status, ...(error ? { error } : {}) };
}

export function formatDuration(milliseconds: number): string {
  // Rounded before it is split, so 59.6 s become 1m0s and not 60s.
  const seconds = Math.round(milliseconds / 1000);
  return seconds < 60 ? `${seconds}s` : `${Math.floor(seconds / 60)}m${seconds % 60}s`;
}

/** What the model reads: one line on what happened, then the record. */
export function describeWait({ outcome, elapsedMs, entries, trigger }: WaitResult): string {
  const record = { outcome, waitedMs: elapsedMs, ...(trigger ? { trigger } : {}), tasks: entries };
  return `${summaryLine({ outcome, elapsedMs, entries, trigger })}\n${JSON.stringify(record)}`;
}

function summaryLine({ outcome, elapsedMs, entries, trigger }: WaitResult): string {
  const elapsed = formatDuration(elapsedMs);
  const count = (...statuses: string[]) => entries.filter(({ status }) => statuses.includes(status)).length;
  switch (outcome) {
    case "completed":
      return `等待结束（${elapsed}）：${entries.length} 个节点全部到终态（成功 ${count("succeeded")}、失败 ${count("failed", "interrupted")}、超时 ${count("timed_out")}）。`;
    case "failed":
      return `节点 ${trigger?.nodeId} 失败（${trigger?.error ?? trigger?.status}），等待提前结束（${elapsed}）；可对剩余节点带其余 nodeIds 继续 wait。`;
    case "timeout":
      return `已等待 ${elapsed} 未全部到终态；可带相同 nodeIds 再次 wait 续等，若已多次续等仍超时，请向用户报告当前状态。`;
    case "not_found":
      return `连续 ${formatDuration(NOT_FOUND_GRACE_MS)} 未找到生成记录；先用 generation_get_status 排查或向用户确认，勿直接重新提交（防双计费）。`;
    case "cancelled":
      return `等待已取消（${elapsed}）；生成任务本身未受影响。`;
  }
}
