import { collectEveryKey, registerStorageReferences } from "../../project/media/storage-references.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import type { CanvasContent } from "./board.ts";

/** What undo and redo can bring back of a canvas, about the state that it is in. */
export interface CanvasSteps {
  done: CanvasContent[];
  committed: CanvasContent;
  undone: CanvasContent[];
}
export type NodesUpdate = (nodes: readonly CanvasNode[]) => readonly CanvasNode[];

export const snapshotsOf = ({ done, committed, undone }: CanvasSteps): CanvasContent[] => [
  ...done,
  committed,
  ...undone,
];

export const mapSteps = (steps: CanvasSteps, change: (content: CanvasContent) => CanvasContent): CanvasSteps => ({
  done: steps.done.map(change),
  committed: change(steps.committed),
  undone: steps.undone.map(change),
});

/** Changes nodes that were deleted, in every step that would bring them back. */
export function settleDeletedIn(
  steps: CanvasSteps,
  isThere: (nodeId: string) => boolean,
  update: NodesUpdate,
): CanvasSteps {
  return mapSteps(steps, (content) => {
    const deleted = content.nodes.filter(({ id }) => !isThere(id));
    if (deleted.length === 0) return content;
    const changed = new Map(update(deleted).map((node) => [node.id, node]));
    return { ...content, nodes: content.nodes.map((node) => changed.get(node.id) ?? node) };
  });
}

/** So many nodes stand in all steps together, at 4 bytes each, before those of the canvas that was left first go. */
const MOST_NODES = 10_000_000;

/** The steps of canvases that were left, for as long as the program runs; the last one left comes last. */
const left = new Map<string, CanvasSteps>();
/** Whoever cleans up the media asks each time, and these steps rest. */
const mediaOf = new WeakMap<CanvasSteps, readonly object[]>();

function heldMedia(steps: CanvasSteps): readonly object[] {
  const media = mediaOf.get(steps) ?? [...collectEveryKey(steps)].map((storageKey) => ({ storageKey }));
  mediaOf.set(steps, media);
  return media;
}
registerStorageReferences("left-canvases", () => [...left.values()].flatMap(heldMedia));

// A deleted canvas may come back from another machine, but its media may have gone by then.
useProjectStore.subscribe(({ projects, findCanvas }, before) => {
  if (projects === before.projects) return;
  for (const canvasId of left.keys()) if (!findCanvas(canvasId)) left.delete(canvasId);
});

/** Keeps the steps of a canvas that closes until it opens again. */
export function leaveSteps(canvasId: string, steps: CanvasSteps): void {
  const isEmpty = steps.done.length + steps.undone.length === 0;
  if (isEmpty || !useProjectStore.getState().findCanvas(canvasId)) return;
  left.set(canvasId, steps);
  let count = 0;
  for (const [id, one] of [...left].reverse()) {
    for (const { nodes } of snapshotsOf(one)) count += nodes.length;
    if (count > MOST_NODES) left.delete(id);
  }
}

export function takeSteps(canvasId: string): CanvasSteps | undefined {
  const steps = left.get(canvasId);
  left.delete(canvasId);
  return steps;
}

/** A result whose node was deleted before the canvas was left is there when an undo brings the node back. */
export function settleLeftSteps(canvasId: string, update: NodesUpdate): void {
  const steps = left.get(canvasId);
  if (!steps) return;
  const there = new Set(steps.committed.nodes.map(({ id }) => id));
  left.set(
    canvasId,
    settleDeletedIn(steps, (id) => there.has(id), update),
  );
}
