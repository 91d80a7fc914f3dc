import type { Board } from "../board.ts";

/** What the user has selected, and what stands in the panel that he may be writing in. */
function inHand(board: Board): string {
  const { selectedNodeIds, dialogNodeId } = board.getState();
  const { prompt, composerContent } = board.node(dialogNodeId)?.metadata ?? {};
  return JSON.stringify([[...selectedNodeIds], dialogNodeId, prompt, composerContent]);
}

/** What came to hand by itself last, on each open canvas. */
const brought = new WeakMap<Board, string>();

export interface LateArrival {
  /** Whether the user still waits for it, or has gone on elsewhere. */
  isAwaited(): boolean;
  /** Tells that it was selected: what comes after it may take its place. */
  taken(): void;
}

/**
 * For whatever is selected when it is there, like the nodes of large files. A panel that closed under the user's hands
 * would leave his next letters to the canvas, and Backspace would delete what has just come.
 */
export function awaitArrival(board: Board): LateArrival {
  const before = inHand(board);
  return {
    isAwaited() {
      const now = inHand(board);
      return now === before || now === brought.get(board);
    },
    taken: () => void brought.set(board, inHand(board)),
  };
}
