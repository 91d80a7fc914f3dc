import { type Board, type CanvasContent, contentOf, sameContent } from "./board.ts";
import { type CanvasSteps, mapSteps, type NodesUpdate, settleDeletedIn, snapshotsOf } from "./left-steps.ts";
import { contentRebase, rebaseContent } from "./rebase-content.ts";
import { undoneResults } from "./undone-results.ts";

export const COMMIT_DELAY = 180;
export const HISTORY_LIMIT = 50;

export interface HistoryOptions {
  /** Brings nodes from the past up to the present: a run that ended meanwhile must not go on spinning. */
  revive?: (content: CanvasContent) => CanvasContent;
  delay?: (callback: () => void, ms: number) => () => void;
  /** The steps of the last visit, which go on. */
  left?: CanvasSteps;
}

export interface CanvasHistory {
  /** Makes what `change` does a step of its own, whatever is typed or dragged in the same moment. */
  step(change: () => void): void;
  /** Changes nodes that were deleted, in every step that would bring them back. */
  settleDeleted(update: NodesUpdate): void;
  /** True when there was something to undo. */
  undo(): boolean;
  redo(): boolean;
  canUndo(): boolean;
  canRedo(): boolean;
  /** Everything that undo or redo could bring back: their media must stay. */
  snapshots(): CanvasContent[];
  /** Ends it, and gives what the next visit can still take back. */
  dispose(): CanvasSteps;
}

const browserDelay = (callback: () => void, ms: number) => {
  const id = setTimeout(callback, ms);
  return () => clearTimeout(id);
};

/** Whether all is as it was, though nodes were written anew. */
const isUnchanged = (before: CanvasContent | undefined, after: CanvasContent): boolean =>
  before !== undefined &&
  sameContent({ ...before, nodes: after.nodes }, after) &&
  before.nodes.length === after.nodes.length &&
  after.nodes.every((node, index) => {
    const one = before.nodes[index];
    return one === node || JSON.stringify(one) === JSON.stringify(node);
  });

/** The steps about the canvas as it is now. What has changed while it was closed is woven into each of them. */
const rebaseSteps = (steps: CanvasSteps, now: CanvasContent): CanvasSteps =>
  sameContent(steps.committed, now) ? steps : mapSteps(steps, contentRebase(steps.committed, now));

/** Steps back through what the user did. What happened by itself is woven into every step and never undone. */
export function createCanvasHistory(board: Board, options: HistoryOptions = {}): CanvasHistory {
  const { revive = (content) => content, delay = browserDelay, left } = options;
  const now = contentOf(board.getState());
  let { done, committed, undone }: CanvasSteps = left
    ? rebaseSteps(left, now)
    : { done: [], committed: now, undone: [] };
  let cancel: (() => void) | null = null;
  /** The text field that all edits since the last step went into, if it was one, and that of the last step. */
  let field: string | undefined;
  let lastField: string | undefined;

  const stop = () => {
    cancel?.();
    cancel = null;
  };
  const inGesture = () => {
    const { draggingNode, resizingNode } = board.getState();
    return draggingNode || resizingNode;
  };
  /** Once nothing can redo them, results that an undo has taken away count as deleted: a step back has them. */
  const deletedByUndo = (): CanvasContent[] => {
    const results = undone.length > 0 ? undoneResults(undone, committed) : [];
    return results.length > 0 ? [{ ...committed, nodes: [...committed.nodes, ...results] }] : [];
  };
  const keep = (next: CanvasContent) => {
    if (sameContent(next, committed)) return;
    // Somebody who thinks between two letters would soon have used up all steps.
    if (!field || field !== lastField) done = [...done, ...deletedByUndo(), committed].slice(-HISTORY_LIMIT);
    lastField = field;
    undone = [];
    committed = next;
    // Letters that were taken back in their own field are no step: undoing it would change nothing.
    if (!field || !isUnchanged(done.at(-1), next)) return;
    done = done.slice(0, -1);
    lastField = undefined;
  };
  const commit = () => {
    stop();
    if (inGesture()) cancel = delay(commit, COMMIT_DELAY);
    else keep(contentOf(board.getState()));
  };
  const unlisten = board.onContent(({ before, after, origin, typedInto }) => {
    if (origin === "restore") return;
    if (origin === "system") {
      const rebase = contentRebase(before, after);
      committed = sameContent(committed, before) ? after : rebase(committed);
      done = done.map(rebase);
      undone = undone.map(rebase);
      return;
    }
    field = cancel && typedInto !== field ? undefined : typedInto;
    stop();
    if (!sameContent(after, committed)) cancel = delay(commit, COMMIT_DELAY);
  });

  const restore = (snapshot: CanvasContent) => {
    stop();
    lastField = undefined;
    board.restore(revive(snapshot));
    committed = contentOf(board.getState());
    board.set({ selectedNodeIds: new Set(), selectedConnectionId: null, contextMenu: null });
  };

  return {
    step(change) {
      if (!inGesture()) commit();
      const before = contentOf(board.getState());
      change();
      field = undefined;
      // What goes on under the user's hand ends later, and is undone before this.
      if (inGesture()) keep(rebaseContent(committed, before, contentOf(board.getState())));
      else commit();
    },
    settleDeleted(update) {
      const isThere = (id: string) => board.node(id) !== undefined;
      ({ done, committed, undone } = settleDeletedIn({ done, committed, undone }, isThere, update));
    },
    undo() {
      // An edit of the last moments is a step too, or it would be lost without a way back.
      if (inGesture()) return false;
      if (cancel) commit();
      const snapshot = done.pop();
      if (!snapshot) return false;
      undone.push(committed);
      restore(snapshot);
      return true;
    },
    redo() {
      if (inGesture()) return false;
      if (cancel) commit();
      const snapshot = undone.pop();
      if (!snapshot) return false;
      done.push(committed);
      restore(snapshot);
      return true;
    },
    canUndo: () => done.length > 0 || cancel !== null,
    canRedo: () => undone.length > 0,
    snapshots: () => snapshotsOf({ done, committed, undone }),
    dispose() {
      stop();
      unlisten();
      // An edit of the last moments, whatever hand was still on it.
      keep(contentOf(board.getState()));
      return { done, committed, undone };
    },
  };
}
