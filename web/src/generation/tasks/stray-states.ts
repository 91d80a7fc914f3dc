import type { Canvas, CanvasNode } from "../../types/canvas.ts";
import { isActiveRemoteStatus, type NodeRemoteTaskSummary, type RemoteMediaTask } from "../../types/remote-task.ts";
import type { TaskState } from "./node-state.ts";
import { NODE_GONE } from "./record.ts";

export interface Strays {
  /** States that nodes have missed, or that nobody else will tell them. */
  ended: TaskState[];
  /** Results that their nodes have lost, or that came while these were deleted. */
  undelivered: RemoteMediaTask[];
}

const CAPABILITIES = ["image", "video", "audio"] as const;

function* shownTasks({ metadata }: CanvasNode): Generator<{ itemId?: string; shown: NodeRemoteTaskSummary }> {
  if (metadata.remoteTask) yield { shown: metadata.remoteTask };
  for (const { id, remoteTask } of metadata.images ?? []) if (remoteTask) yield { itemId: id, shown: remoteTask };
}

/**
 * Finds nodes that wait for a task which has ended, or which is not theirs: they came with an undo, an import or a
 * synchronisation. Each state of a canvas is looked through once.
 */
export class StrayStates {
  readonly #seen = new WeakSet<readonly CanvasNode[]>();
  readonly #redelivered = new Set<string>();

  find({ id: canvasId, nodes }: Canvas, tasks: readonly RemoteMediaTask[]): Strays {
    const strays: Strays = { ended: [], undelivered: [] };
    if (this.#seen.has(nodes)) return strays;
    this.#seen.add(nodes);
    for (const node of nodes) {
      const capability = CAPABILITIES.find((one) => one === node.type);
      if (!capability) continue;
      for (const { itemId, shown } of shownTasks(node)) {
        if (!isActiveRemoteStatus(shown.status)) continue;
        const task = tasks.find(({ id }) => id === shown.id);
        const target = { projectId: "", canvasId, nodeId: node.id, itemId, sourceNodeId: shown.sourceNodeId };
        const isOwn =
          task?.target.canvasId === canvasId && task.target.nodeId === node.id && task.target.itemId === itemId;
        const { id, submittedAt } = shown;
        // One that is lost again and again isn't fetched for ever.
        const isLost = isOwn && (task.status === "succeeded" || task.error === NODE_GONE);
        if (isLost && task.remoteTaskId && !this.#redelivered.has(id)) {
          this.#redelivered.add(id);
          strays.undelivered.push(task);
        } else if (!isOwn || isLost) strays.ended.push({ id, submittedAt, capability, target, status: "interrupted" });
        else if (!isActiveRemoteStatus(task.status)) strays.ended.push(task);
      }
    }
    return strays;
  }

  /** Lets strays be found once more that could not be dealt with. */
  forget({ nodes }: Canvas, { undelivered }: Strays): void {
    this.#seen.delete(nodes);
    for (const { id } of undelivered) this.#redelivered.delete(id);
  }
}
