import { messageOf } from "../../lib/message-of.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import type { RemoteMediaTask } from "../../types/remote-task.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { RequestError } from "../shared/errors.ts";
import { commitTaskStates } from "./canvas-delivery.ts";
import { canRetryRemoteTask, findNodeRemoteTask } from "./node-task.ts";
import type { TaskPatch } from "./record.ts";
import type { RemoteMediaTaskRunner } from "./runner.ts";
import { isActiveTask, type SendAgain, type TaskDesk } from "./task-desk.ts";
import { isTaskOfNode } from "./task-store.ts";

export interface TaskRoom {
  desk: TaskDesk;
  /** Nothing before the stores are read. */
  runner: RemoteMediaTaskRunner | undefined;
}

/**
 * Goes on with what a node's failed task has left: its result is fetched again, or its submission repeated with the
 * same key. Answers false when there is nothing to go on with, and the node may be generated anew.
 */
export async function retryNodeTask(
  { desk, runner }: TaskRoom,
  node: CanvasNode,
  canvasId: string,
  itemId?: string,
): Promise<boolean> {
  const shown = findNodeRemoteTask(node, itemId);
  if (!shown) return false;
  const unavailable = (cause?: unknown) => new RequestError(translate("canvas.remoteTask.retryUnavailable"), { cause });
  // Without its record nobody knows whether the task was paid for.
  await desk.services.records
    .getState()
    .flush()
    .catch((error: unknown) => {
      throw unavailable(error);
    });
  const task = desk.find(shown.id);
  const isOwn = task?.target.canvasId === canvasId && task.target.nodeId === node.id;
  // The first press of a double click has set it going again, though its node may not show that yet.
  if (isOwn && isActiveTask(task)) return true;
  if (!canRetryRemoteTask(node, desk.services.records.getState().tasks, itemId)) return false;
  if (shown.status === "submission_unknown" && !task?.remoteTaskId) {
    if (!isOwn || !runner) throw new RequestError(translate("canvas.remoteTask.submissionUnknown"));
    await runner.retrySubmission(task.id);
  } else {
    if (!isOwn || !runner) throw unavailable();
    await runner.retryResult(task.id);
  }
  return true;
}

interface Stopped {
  task: RemoteMediaTask;
  again: SendAgain | undefined;
}

/** Puts tasks back whose stop could not be kept. */
async function restore({ desk, runner }: TaskRoom, stopped: readonly Stopped[], cause: unknown): Promise<void> {
  const { records } = desk.services;
  const changes = stopped.map(({ task, again }) => {
    const { id, status, phase, progress } = task;
    if (again) desk.sendAgain.set(id, again);
    const isCutOff = status === "submitting" && !task.remoteTaskId;
    const patch: TaskPatch = isCutOff
      ? desk.unknownSubmission(id)
      : { status, phase, progress, error: `停止状态保存失败：${messageOf(cause)}` };
    return { id, patch, when: (now: RemoteMediaTask) => isActiveTask(now) || now.status === "interrupted" };
  });
  try {
    await records.getState().persistTaskPatches(changes);
  } catch {
    for (const { id, patch } of changes) records.getState().patchTask(id, patch);
  }
  const restored = stopped.flatMap(({ task }) => desk.find(task.id) ?? []);
  await commitTaskStates(desk.services, restored).catch((error: unknown) =>
    console.error(`[remote-media-task] restored stop state could not be applied to target: ${messageOf(error)}`),
  );
  for (const { id } of restored.filter(isActiveTask)) runner?.wake(id);
}

/** Ends every task that writes into the node or was started from it: all of them, or none when that can't be kept. */
export async function stopNodeTasks(room: TaskRoom, canvasId: string, nodeId: string): Promise<RemoteMediaTask[]> {
  const { desk, runner } = room;
  const { tasks, persistTaskPatches } = desk.services.records.getState();
  const running = tasks.filter(
    (task) => isActiveTask(task) && isTaskOfNode(task, canvasId, nodeId) && !desk.isEnding(task.id),
  );
  if (running.length === 0) return [];
  const stopped = running.map((task) => ({ task, again: desk.sendAgain.get(task.id) }));
  for (const { id } of running) {
    desk.submitting.get(id)?.abort(new DOMException("Remote media task stopped", "AbortError"));
    runner?.abort(id);
  }
  const patch: TaskPatch = { status: "interrupted", error: undefined, phase: undefined, lastPolledAt: desk.now };
  try {
    const ended = await persistTaskPatches(running.map(({ id }) => ({ id, patch, when: isActiveTask })));
    await commitTaskStates(desk.services, ended);
    for (const { id } of ended) desk.sendAgain.delete(id);
    return ended;
  } catch (error) {
    await restore(room, stopped, error);
    throw error;
  }
}
