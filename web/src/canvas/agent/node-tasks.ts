import { isRefetchable } from "../../generation/tasks/node-task.ts";
import { useRemoteTaskStore } from "../../generation/tasks/task-store.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import { isActiveRemoteStatus, type RemoteMediaTask } from "../../types/remote-task.ts";
import { translate } from "../../ui/i18n/runtime.ts";

/** A long generation that still says how its node is doing. */
export interface NodeTask {
  task: RemoteMediaTask;
  /** Tasks that share it count as one generation, as the pictures of one run do. */
  runId?: string;
}

const shownIn = ({ metadata }: CanvasNode): string[] =>
  [metadata, ...(metadata.images ?? [])].flatMap(({ remoteTask }) => remoteTask?.id ?? []);

/** Leaves out tasks whose node has begun something newer since: what became of them says nothing any more. */
export function listNodeTasks(tasks: readonly RemoteMediaTask[]): NodeTask[] {
  const { findCanvas } = useProjectStore.getState();
  const targets = new Set(tasks.map(({ target }) => target.nodeId));
  const canvasIds = new Set(tasks.map(({ target }) => target.canvasId));
  const nodes = [...canvasIds].flatMap(
    (id) => findCanvas(id)?.canvas.nodes.filter((node) => targets.has(node.id)) ?? [],
  );
  const shown = new Map(nodes.map((node) => [node.id, shownIn(node)]));
  return tasks.flatMap((task): NodeTask[] => {
    const { nodeId } = task.target;
    const ids = shown.get(nodeId);
    if (ids?.includes(task.id)) return [{ task, runId: nodeId }];
    return !ids || isActiveRemoteStatus(task.status) ? [{ task }] : [];
  });
}

/** Whether it ended without its result, which its service may still have. */
export const isLost = ({ status, wasNeverTaken }: RemoteMediaTask): boolean =>
  status === "timed_out" || (status === "failed" && !wasNeverTaken);

/** What its node offers to the user then, in his language. */
export const offerOf = (task: RemoteMediaTask): string =>
  translate(isRefetchable(task) ? "canvas.remoteTask.retryResult" : "canvas.node.retry");

/** The newest generation that writes into the node or was started from it, as far as it has tasks. */
export function latestTaskOf(canvasId: string, nodeId: string): RemoteMediaTask | undefined {
  const isOfNode = ({ target }: RemoteMediaTask) =>
    target.canvasId === canvasId && (target.nodeId === nodeId || target.sourceNodeId === nodeId);
  // A result that the user has deleted holds nobody back: nothing is left of it that could be fetched again.
  const isHere = ({ task, runId }: NodeTask) => runId !== undefined || isActiveRemoteStatus(task.status);
  const own = listNodeTasks(useRemoteTaskStore.getState().tasks.filter(isOfNode)).filter(isHere);
  const [newest] = own.toSorted((a, b) => b.task.submittedAt - a.task.submittedAt);
  if (!newest?.runId) return newest?.task;
  const run = own.filter(({ runId }) => runId === newest.runId).map(({ task }) => task);
  return (
    run.find(({ status }) => isActiveRemoteStatus(status)) ??
    run.find(({ status }) => status === "succeeded") ??
    run.find(({ status }) => status === "submission_unknown") ??
    run.find(isLost) ??
    newest.task
  );
}
