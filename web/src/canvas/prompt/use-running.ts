import { useSyncExternalStore } from "react";
import { isTaskOfNode, useRemoteTaskStore } from "../../generation/tasks/task-store.ts";
import { isActiveRemoteStatus } from "../../types/remote-task.ts";
import { useCanvas } from "../open/canvas-context.ts";

/** Whether something is being made for the node, here or by a service that takes its time. */
export function useIsRunning(nodeId: string): boolean {
  const { aborts, canvasId } = useCanvas();
  const isDirect = useSyncExternalStore(aborts.subscribe, () => aborts.isRunning(nodeId));
  const isRemote = useRemoteTaskStore(({ tasks }) =>
    tasks.some((task) => isActiveRemoteStatus(task.status) && isTaskOfNode(task, canvasId, nodeId)),
  );
  return isDirect || isRemote;
}
