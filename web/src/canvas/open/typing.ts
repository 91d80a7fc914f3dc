import type { Board } from "./board.ts";

/** A text that the user is writing. */
export interface Typing {
  /** Its node and its place there, by the name that `Board.edit` was told. */
  field: string;
  /** When the last letter came, by `performance.now()`. */
  at: number;
}

/** Tells in which text the user writes: the one that has the caret, once something was typed there. */
export function followTyping(board: Board): () => Typing | undefined {
  const typed = new WeakMap<Element, Typing>();
  board.onContent(({ typedInto }) => {
    const box = typedInto ? document.activeElement : null;
    if (typedInto && box) typed.set(box, { field: typedInto, at: performance.now() });
  });
  return () => (document.activeElement ? typed.get(document.activeElement) : undefined);
}
