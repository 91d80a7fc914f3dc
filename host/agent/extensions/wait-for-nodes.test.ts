/*
 * Plays whole waits on a clock that moves only when waitForNodes sleeps, so minutes pass without
 * real waiting. Each case gives nodes a timeline of states, then compares the outcome, the
 * formatted duration and the first line of the description.
 */
import { expect, test } from "vitest";
import { describeWait, formatDuration, type WaitEntry, waitForNodes } from "./wait-for-nodes.ts";

const films = (...states: [status: string, from: number][]) => ({ states });
const SECOND = 1000;

/** Each node has its states with the second from which they hold; one without is unknown. */
async function play(nodes: Record<string, ReturnType<typeof films>>, allowedSeconds: number, stopAt = Infinity) {
  let now = 0;
  const stop = new AbortController();
  // Takes the latest state that has begun by now; before the first one, or with none, the node is
  // unknown.
  const stateOf = (id: string) => nodes[id]?.states.findLast(([, from]) => from * SECOND <= now)?.[0];
  const result = await waitForNodes({
    nodeIds: Object.keys(nodes),
    allowedMs: allowedSeconds * SECOND,
    signal: stop.signal,
    onPoll: () => {},
    clock: {
      now: () => now,
      async sleep(milliseconds) {
        now += milliseconds;
        // The stop comes within the sleep, so the wait must notice it on waking and not look
        // again.
        if (now >= stopAt * SECOND) stop.abort();
      },
    },
    status: async (ids) => ({
      ok: true,
      entries: ids.flatMap((nodeId) => {
        // An unknown node gets no entry at all, which leaves it to waitForNodes to add one. The
        // entry's own id differs from the one asked for, so matching has to work by the source id.
        const status = stateOf(nodeId);
        return status
          ? [{ nodeId: `${nodeId}-task`, sourceNodeId: nodeId, status, terminal: status !== "running" } as WaitEntry]
          : [];
      }),
    }),
  });
  return [result.outcome, formatDuration(result.elapsedMs), describeWait(result).split("\n")[0]];
}

const running = films(["running", 0]);
const unknown = films();
// Looks fall on every fifth second and on the deadline. A success at 61 s is therefore seen at 65
// s, 7 s are slept as 5 and 2, and an interruption at 9 s is found at 10 s, where failure wins
// over timeout.
test.each([
  [
    "all are done",
    { a: films(["running", 0], ["succeeded", 61]), b: films(["timed_out", 0]) },
    300,
    "completed",
    "1m5s",
    "2 个节点全部到终态（成功 1、失败 0、超时 1）",
  ],
  ["the time is over", { a: running, b: unknown }, 7, "timeout", "7s", "已等待 7s"],
  ["nothing is known for half a minute", { a: unknown }, 300, "not_found", "30s", "连续 30s 未找到"],
  ["a late one is known", { a: films(["running", 25]) }, 40, "timeout", "40s", "已等待 40s"],
  [
    "one failed at the last look",
    { a: running, b: films(["running", 0], ["interrupted", 9]) },
    10,
    "failed",
    "10s",
    "节点 b-task 失败（interrupted）",
  ],
] as const)("a wait ends when %s", async (_, nodes, seconds, outcome, elapsed, line) => {
  expect(await play(nodes, seconds)).toEqual([outcome, elapsed, expect.stringContaining(line)]);
});

test("a cancelled wait says so", async () => {
  expect(await play({ a: running }, 300, 10)).toEqual([
    "cancelled",
    "10s",
    "等待已取消（10s）；生成任务本身未受影响。",
  ]);
});
