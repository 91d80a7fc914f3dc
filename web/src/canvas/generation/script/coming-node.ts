import { isRefetchable } from "../../../generation/tasks/node-task.ts";
import { useRemoteTaskStore } from "../../../generation/tasks/task-store.ts";
import { pictureFileOf } from "../../../lib/script/node-picture.ts";
import type { CanvasNode, Connection } from "../../../types/canvas.ts";
import type { NodeRemoteTaskSummary } from "../../../types/remote-task.ts";
import type { CanvasHost } from "../../open/host-contract.ts";
import { freeSpotBelow } from "../results/result-node.ts";
import { findNode } from "../run.ts";

/** Whether nothing comes of a task any more, as its service has said. */
function isOver(task: NodeRemoteTaskSummary | undefined): boolean {
  if (!task) return true;
  const record = useRemoteTaskStore.getState().tasks.find(({ id }) => id === task.id);
  return task.status === "failed" && record !== undefined && !isRefetchable(record);
}

/** A place that an earlier run left empty is used again. One that a service may still have something for isn't. */
export function isEmptyPlace({ metadata }: CanvasNode): boolean {
  const { content, remoteTask, images = [] } = metadata;
  return !content && !pictureFileOf(metadata) && [{ remoteTask }, ...images].every((one) => isOver(one.remoteTask));
}

/**
 * The canvas as if a node with its connections stood on it already. It comes there with the first thing that its run
 * writes, where nothing stands then, so that a run which never begins leaves nothing behind. A place that is used again
 * stays where it is. The user's selection and panels stay as they are.
 */
export function withComingNode(host: CanvasHost, node: CanvasNode, lines: readonly Connection[]): CanvasHost {
  let isThere = false;
  const others = (nodes: readonly CanvasNode[]) => nodes.filter(({ id }) => id !== node.id);
  const otherLines = (connections: readonly Connection[]) => connections.filter(({ toNodeId }) => toNodeId !== node.id);
  return {
    ...host,
    getNodes: () => (isThere ? host.getNodes() : [...others(host.getNodes()), node]),
    getConnections: () => (isThere ? host.getConnections() : [...otherLines(host.getConnections()), ...lines]),
    setNodes(update) {
      if (isThere) {
        host.setNodes(update);
        return;
      }
      isThere = true;
      host.setNodes((nodes) => {
        const place = nodes.find(({ id }) => id === node.id);
        const position = place?.position ?? freeSpotBelow(node.position, node, others(nodes));
        return update([...others(nodes), { ...node, position }]);
      });
      // What it was to be connected with may have gone meanwhile.
      const sound = lines.filter(({ fromNodeId }) => findNode(host, fromNodeId));
      host.setConnections((connections) => [...otherLines(connections), ...sound]);
    },
    select: () => {},
    selectConnection: () => {},
    openPanel: () => {},
  };
}
