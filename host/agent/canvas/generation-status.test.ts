/*
 * Checks how the tasks and nodes of a canvas become one status for a node. Small builders make
 * tasks a few minutes apart and flatten the answer to strings, so an expectation shows both the
 * outcomes and their order. The first test covers which of several tasks speaks for a node, the
 * second which nodes are answered for and from what.
 */
import { expect, test } from "vitest";
import type { AgentGenerationTask } from "#lib/desktop/agent.ts";
import type { AgentCanvasNode } from "#lib/desktop/agent-canvas.ts";
import { reportGenerations } from "./generation-status.ts";
import { node } from "./played-canvas.ts";

/**
 * The minute must be a single digit: 10 would give "00:010".
 */
const at = (minute: number) => `2026-01-01T00:0${minute}:00.000Z`;
const task = (
  nodeId: string,
  status: AgentGenerationTask["status"],
  submitted: number,
  more: Partial<AgentGenerationTask> = {},
): AgentGenerationTask => ({
  nodeId,
  source: "remote_media",
  status,
  canvasId: "board",
  submittedAt: at(submitted),
  updatedAt: at(submitted),
  terminal: ["succeeded", "failed", "timed_out", "interrupted"].includes(status),
  ...more,
});
const report = (tasks: AgentGenerationTask[], nodeIds?: string[], nodes: AgentCanvasNode[] = [], limit?: number) =>
  reportGenerations({
    canvasId: "board",
    tasks,
    nodeIds,
    limit,
    snapshot: {
      projectId: "film",
      canvasId: "board",
      title: "",
      nodes,
      connections: [],
      selectedNodeIds: [],
      viewport: { x: 0, y: 0, k: 1 },
      viewportSize: { width: 1, height: 1 },
    },
  }).map((entry) => `${entry.nodeId} ${entry.status}${"error" in entry ? ` (${entry.error})` : ""}`);

test("of a node's runs the newest counts, with all its pictures together", () => {
  const run = (runId: string, submitted: number, ...statuses: AgentGenerationTask["status"][]) =>
    statuses.map((status) => task("a", status, submitted, { runId }));
  const old = run("1", 1, "pending", "succeeded");
  // The later run decides even when listed first, and its pending task outweighs the one that
  // succeeded.
  expect(report([...run("2", 2, "succeeded", "pending", "failed"), ...old], ["a"])).toEqual(["a pending"]);
  expect(report([...old, ...run("2", 2, "failed", "succeeded", "submission_unknown")], ["a"])).toEqual(["a succeeded"]);
  expect(report([...old, ...run("2", 2, "failed", "timed_out")], ["a"])).toEqual(["a failed"]);
  // Without a runId each task is a run of its own, and of two submitted in the same minute the
  // first listed is kept.
  expect(report([task("a", "failed", 2), task("a", "succeeded", 1), task("a", "pending", 2)], ["a"])).toEqual([
    "a failed",
  ]);
});

test("every node that was asked for is answered for, by its task, by what it shows, or as not found", () => {
  const tasks = [
    task("film", "pending", 1, { sourceNodeId: "source" }),
    task("elsewhere", "succeeded", 1, { canvasId: "other" }),
  ];
  const nodes = [
    node("source", "image", { status: "error", errorDetails: "old" }),
    node("own", "image", { status: "success", images: [{ status: "loading" }] as never }),
    node("text", "text", { status: "error", errorDetails: "no credit" }),
    node("idle", "text", { status: "idle" }),
    node("none", "image", {
      status: "error",
      errorDetails: "all failed",
      images: ["too dark", "too dark", "too long"].map((errorDetails) => ({ status: "error", errorDetails })) as never,
    }),
  ];
  // "source" gets no line of its own: "film" was started from it and answers for it, so its old
  // error stays out. The repeated "too dark" is told once. Tasks come first, then nodes in canvas
  // order, then the missing in the order asked.
  expect(report(tasks, ["idle", "elsewhere", "text", "own", "none", "source"], nodes)).toEqual([
    "film pending",
    "own running",
    "text failed (no credit)",
    "none failed (all failed；too dark；too long)",
    "idle not_found",
    "elsewhere not_found",
  ]);
  // An empty list asks for nothing, unlike no list, which asks for the newest tasks.
  expect(report(tasks, [], nodes)).toEqual([]);
  expect(report([...tasks, task("new", "failed", 3)], undefined, nodes, 1)).toEqual(["new failed"]);
});
