import { CanvasPersistenceTransactionError } from "../../project/store/node-transactions.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import type { RemoteMediaTask, RemoteTaskRunContext } from "../../types/remote-task.ts";
import type { GenerationResult } from "../adapters/contract.ts";
import { emitCanvasEvent, onCanvasEvent } from "../shared/canvas-events.ts";
import { TemporaryDeliveryError } from "./errors.ts";
import {
  applyTaskDelivery,
  applyTaskStateToNodes,
  getEmbeddedTask,
  isTaskOutputShown,
  isTaskTargetPresent,
  type TaskDelivery,
  type TaskState,
} from "./node-state.ts";
import type { TaskOutput, TaskPlace, TaskServices } from "./services.ts";

const DELIVERY_EVENT = "remote-media-task";

/** Hears of everything that a task has written into a canvas, when it is kept there. */
export const onRemoteTaskDelivery = (handler: (delivery: TaskDelivery) => void): (() => void) =>
  onCanvasEvent(DELIVERY_EVENT, (payload) => handler(payload as TaskDelivery));

export type CommitAnswer = "applied" | "unchanged" | "missing_target";

type Canvases = Pick<TaskServices, "projects">;

const nodesOf = ({ projects }: Canvases, { target }: TaskState): readonly CanvasNode[] =>
  projects.getState().findCanvas(target.canvasId)?.canvas.nodes ?? [];

export const shownTask = (services: Canvases, task: TaskState): ReturnType<typeof getEmbeddedTask> =>
  getEmbeddedTask(nodesOf(services, task), task);

/** A task belongs to its canvas; the project that holds it now is looked up whenever it is needed. */
function whereToStore(services: Canvases, task: RemoteMediaTask): TaskPlace | undefined {
  const { canvasId, nodeId } = task.target;
  const found = services.projects.getState().findCanvas(canvasId);
  if (!found || !isTaskTargetPresent(found.canvas.nodes, task)) return undefined;
  return { projectId: found.project.id, projectTitle: found.project.title, canvasId, nodeId };
}

const emit = (services: Canvases, task: TaskState, output?: TaskOutput) => {
  const { canvasId, projectId } = task.target;
  const delivery: TaskDelivery = {
    projectId: services.projects.getState().findCanvas(canvasId)?.project.id ?? projectId,
    canvasId,
    task,
    ...(output && { output: { capability: task.capability, value: output.media } }),
  };
  emitCanvasEvent(DELIVERY_EVENT, delivery);
};

/** Shows how tasks of one canvas go, in one durable change. */
export async function commitTaskStates(services: Canvases, tasks: readonly TaskState[]): Promise<CommitAnswer> {
  const [first] = tasks;
  if (!first) return "unchanged";
  const { projectId, canvasId } = first.target;
  if (tasks.some((task) => task.target.canvasId !== canvasId)) {
    throw new Error("Remote task batch must target one canvas");
  }
  const isPresent = (nodes: readonly CanvasNode[]) => tasks.some((task) => isTaskTargetPresent(nodes, task));
  const answer = await services.projects
    .getState()
    .transactCanvasNodes(projectId, canvasId, (nodes) => tasks.reduce(applyTaskStateToNodes, nodes), {
      isTargetPresent: isPresent,
      onCommitted: () => {
        for (const task of tasks) emit(services, task);
      },
    });
  if (!isPresent(nodesOf(services, first))) return "missing_target";
  return answer.applied ? "applied" : "unchanged";
}

export const commitTaskState = (services: Canvases, task: TaskState): Promise<CommitAnswer> =>
  commitTaskStates(services, [task]);

/** What becomes of a stored result whose node could not be written. */
async function settleOutput(output: TaskOutput, error: unknown): Promise<void> {
  if (!(error instanceof CanvasPersistenceTransactionError)) return output.discard();
  const isKept = error.pendingMediaDisposition
    ? (await error.pendingMediaDisposition) === "retain"
    : error.preserveMedia;
  return isKept ? output.keep() : output.discard();
}

const reportCleanup = (error: unknown) =>
  console.error("[remote-media-task] stored result could not be removed", error);

async function commitOutput(
  services: Canvases,
  task: RemoteMediaTask,
  output: TaskOutput,
  context: RemoteTaskRunContext,
): Promise<CommitAnswer> {
  const { projectId, canvasId } = task.target;
  const delivered = { task, output: { capability: task.capability, value: output.media } };
  const isShown = (nodes: readonly CanvasNode[]) => isTaskOutputShown(nodes, task, output.media);
  let isApplied: boolean;
  try {
    const { transactCanvasNodes } = services.projects.getState();
    const answer = await transactCanvasNodes(projectId, canvasId, (nodes) => applyTaskDelivery(nodes, delivered), {
      context,
      // When there was nothing left to change, only the medium that the node shows is worth keeping.
      isTargetPresent: isShown,
      onCommitted: () => emit(services, task, output),
    });
    isApplied = answer.applied;
  } catch (error) {
    // A journal that can't be written either decides later, and nobody waits for it here.
    settleOutput(output, error).catch(reportCleanup);
    throw context.signal.aborted ? error : new TemporaryDeliveryError(error);
  }
  const nodes = nodesOf(services, task);
  if (isApplied || isShown(nodes)) {
    output.keep();
    return "applied";
  }
  await output.discard().catch(reportCleanup);
  return isTaskTargetPresent(nodes, task) ? "unchanged" : "missing_target";
}

/** Stores a finished result and puts it into its node. */
export async function deliverResult(
  services: Pick<TaskServices, "projects" | "storeResult">,
  task: RemoteMediaTask,
  result: GenerationResult,
  context: RemoteTaskRunContext,
): Promise<CommitAnswer> {
  // An earlier attempt may have arrived although it was said to have failed.
  if (shownTask(services, task)?.status === "succeeded") return "unchanged";
  const place = () => whereToStore(services, task);
  const output = place() && (await services.storeResult(task, result, place, context));
  return output ? commitOutput(services, task, output, context) : "missing_target";
}
