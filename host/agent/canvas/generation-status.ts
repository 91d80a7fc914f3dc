import type { AgentGenerationTask } from "#lib/desktop/agent.ts";
import type { AgentCanvasNode, AgentCanvasSnapshot } from "#lib/desktop/agent-canvas.ts";
import { isActiveRemoteStatus } from "../../../web/src/types/remote-task.ts";

export type GenerationStatusEntry =
  | Omit<AgentGenerationTask, "runId">
  /** What the page itself waits for has no task: its node tells how it goes. */
  | {
      nodeId: string;
      source: "node_status";
      status: "running" | "succeeded" | "failed";
      error?: string;
      terminal: boolean;
      updatedAt: string;
    }
  | { nodeId: string; status: "not_found" };

export interface GenerationStatusQuery {
  canvasId: string;
  tasks: readonly AgentGenerationTask[];
  snapshot: AgentCanvasSnapshot;
  /** Without them the newest tasks are told, up to the limit. */
  nodeIds?: readonly string[] | undefined;
  limit?: number;
}

/** How the generations of a canvas go, one entry for each node. */
export function reportGenerations({
  canvasId,
  tasks,
  snapshot,
  nodeIds,
  limit = 20,
}: GenerationStatusQuery): GenerationStatusEntry[] {
  const asked = new Set(nodeIds);
  const isAsked = ({ nodeId, sourceNodeId }: AgentGenerationTask) =>
    !nodeIds || asked.has(nodeId) || (sourceNodeId !== undefined && asked.has(sourceNodeId));
  const byNode = Map.groupBy(
    tasks.filter((task) => task.canvasId === canvasId && isAsked(task)),
    ({ nodeId }) => nodeId,
  );
  const kept = [...byNode.values()].map(newestRun);
  if (!nodeIds) return kept.toSorted((a, b) => compare(b.updatedAt, a.updatedAt)).slice(0, limit);

  const sources = new Set(kept.map(({ sourceNodeId }) => sourceNodeId));
  const ofNodes = snapshot.nodes
    .filter(({ id }) => asked.has(id) && !byNode.has(id))
    .flatMap(statusOfNode)
    // A node from which a task was started tells nothing of that task.
    .filter(({ nodeId, status }) => status === "running" || !sources.has(nodeId));
  const found = new Set([...byNode.keys(), ...sources, ...ofNodes.map(({ nodeId }) => nodeId)]);
  const missing = [...asked].filter((id) => !found.has(id));
  return [...kept, ...ofNodes, ...missing.map((nodeId) => ({ nodeId, status: "not_found" }) as const)];
}

const compare = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0);
const submissionOf = ({ submittedAt, updatedAt }: AgentGenerationTask) => submittedAt ?? updatedAt;

/** The tasks of one run count together: it goes on while one of them does, and has succeeded when one has. */
function newestRun(tasks: readonly AgentGenerationTask[]): Omit<AgentGenerationTask, "runId"> {
  const newest = tasks.reduce((held, task) => (compare(submissionOf(task), submissionOf(held)) > 0 ? task : held));
  const run = newest.runId === undefined ? [newest] : tasks.filter(({ runId }) => runId === newest.runId);
  const { runId: _, ...told } =
    run.find(({ status }) => isActiveRemoteStatus(status)) ??
    run.find(({ status }) => status === "succeeded") ??
    run.find(({ terminal }) => !terminal) ??
    newest;
  return told;
}

const OUTCOMES = { idle: undefined, loading: "running", success: "succeeded", error: "failed" } as const;

function statusOfNode({ id, metadata }: AgentCanvasNode): GenerationStatusEntry[] {
  const { status, images = [], texts = [], errorDetails } = metadata;
  const parts = [...images, ...texts];
  const isRunning = parts.some((part) => part.status === "loading");
  const outcome = isRunning ? "running" : status && OUTCOMES[status];
  if (!outcome) return [];
  // The node itself only says that all of them failed.
  const reasons = new Set([errorDetails, ...parts.map((part) => part.errorDetails)].filter(Boolean));
  const error = outcome === "failed" && [...reasons].join("；");
  return [
    {
      nodeId: id,
      source: "node_status",
      status: outcome,
      ...(error && { error }),
      terminal: outcome !== "running",
      updatedAt: new Date().toISOString(),
    },
  ];
}
