import { knownNode } from "../../project/model/node-fields.ts";
import { closeItems } from "../../project/model/node-results.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import { isActiveRemoteStatus, type NodeRemoteTaskSummary } from "../../types/remote-task.ts";
import { translate } from "../../ui/i18n/runtime.ts";

function tasksOf(node: CanvasNode): NodeRemoteTaskSummary[] {
  const { metadata } = knownNode(node);
  return [metadata, ...(metadata.images ?? [])].flatMap(({ remoteTask }) => remoteTask ?? []);
}

/** The nodes that wait for a task which goes on without this page: its own, and the one it was started from. */
function nodesWithTasks(nodes: readonly CanvasNode[]): ReadonlySet<string> {
  const running = new Set<string>();
  for (const node of nodes) {
    for (const task of tasksOf(node)) {
      if (!isActiveRemoteStatus(task.status)) continue;
      running.add(node.id);
      if (task.sourceNodeId) running.add(task.sourceNodeId);
    }
  }
  return running;
}

/** Nodes whose generation ended with the page that ran it, and that no task goes on with, say so. */
export function markInterruptedGenerations(
  nodes: readonly CanvasNode[],
  isRunning: (nodeId: string) => boolean = () => false,
): readonly CanvasNode[] {
  const withTasks = nodesWithTasks(nodes);
  const isCutOff = ({ id, metadata }: CanvasNode) =>
    metadata.status === "loading" && !withTasks.has(id) && !isRunning(id);
  if (!nodes.some(isCutOff)) return nodes;
  const errorDetails = translate("canvas.generation.interrupted");
  return nodes.map((node) =>
    isCutOff(node)
      ? { ...node, metadata: { ...closeItems(node.metadata, errorDetails), status: "error", errorDetails } }
      : node,
  );
}

/** A node from the past may wait for a run that is over, and would wait for ever. */
export function closeLostRuns(
  nodes: readonly CanvasNode[],
  isRunning: (nodeId: string) => boolean,
): readonly CanvasNode[] {
  const withTasks = nodesWithTasks(nodes);
  return nodes.map((node) => (withTasks.has(node.id) || isRunning(node.id) ? node : closeStoppedNode(node)));
}

/** What a stopped generation leaves: a node at rest, and its open items marked as cancelled. */
export function closeStoppedNode(node: CanvasNode): CanvasNode {
  const hasTask = tasksOf(node).some(({ status }) => isActiveRemoteStatus(status));
  if (node.metadata.status !== "loading" || hasTask) return node;
  const { errorDetails: _, ...metadata } = closeItems(node.metadata, translate("common.requestCanceled"));
  return { ...node, metadata: { ...metadata, status: "idle" } };
}
