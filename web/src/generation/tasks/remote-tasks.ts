import { copyProjects, useProjectStore } from "../../project/store/project-store.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import type { RemoteMediaTask } from "../../types/remote-task.ts";
import { getMediaAdapter } from "../adapters/registry.ts";
import { useAiConfigStore } from "../config/ai-config-store.ts";
import { systemClock } from "../shared/clock.ts";
import { forgetNoRoom, tellOfNoRoom } from "../shared/media-answer.ts";
import { retryNodeTask, stopNodeTasks } from "./controls.ts";
import { RemoteMediaTaskRunner } from "./runner.ts";
import { type RemoteGenerationRequest, startGeneration } from "./start.ts";
import { storeTaskResult } from "./store-result.ts";
import { TaskDesk } from "./task-desk.ts";
import { useRemoteTaskStore } from "./task-store.ts";

const desk = new TaskDesk({
  clock: systemClock,
  isOffline: () => !navigator.onLine,
  tellOfNoRoom,
  forgetNoRoom,
  freeSpace: async () => window.lumavane?.tasks.freeSpace().catch(() => undefined),
  records: useRemoteTaskStore,
  projects: useProjectStore,
  getAdapter: getMediaAdapter,
  config: () => useAiConfigStore.getState().config,
  storeResult: storeTaskResult,
});
let runner: RemoteMediaTaskRunner | undefined;

const REPAIR_DELAY_MS = 1_000;

/** Follows the page's tasks from now on; call it once all stores are read. Returns how to stop. */
export function followRemoteTasks(): () => void {
  const own = new RemoteMediaTaskRunner(desk);
  let timer: ReturnType<typeof setTimeout> | undefined;
  const stopWatching = useProjectStore.subscribe(({ projects }, before) => {
    if (projects === before.projects || timer) return;
    timer = setTimeout(() => {
      timer = undefined;
      void own.repair();
    }, REPAIR_DELAY_MS);
  });
  runner = own;
  void own.start();
  return () => {
    clearTimeout(timer);
    stopWatching();
    own.dispose();
    if (runner === own) runner = undefined;
  };
}

/** Starts a long generation for a node that is kept already. Resolves when the service has it, or surely hasn't. */
export async function startRemoteGeneration(request: RemoteGenerationRequest): Promise<RemoteMediaTask> {
  const task = await startGeneration(desk, {
    ...request,
    onRecorded(recorded) {
      copyProjects();
      request.onRecorded?.(recorded);
    },
  });
  runner?.wake(task.id);
  return task;
}

/** Whether the node's old task goes on, so that nothing has to be generated anew. */
export const retryNodeRemoteTask = (
  node: CanvasNode,
  { canvasId }: { canvasId: string },
  itemId?: string,
): Promise<boolean> => retryNodeTask({ desk, runner }, node, canvasId, itemId);

/** Stops what runs for a node, and answers with the tasks that it ended. */
export const stopNodeRemoteTasks = (_projectId: string, canvasId: string, nodeId: string): Promise<RemoteMediaTask[]> =>
  stopNodeTasks({ desk, runner }, canvasId, nodeId);
