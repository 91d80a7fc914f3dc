import type { Board } from "./board.ts";

/** A text that the user is writing, or has written. */
export interface Typing {
  /** Its node and its place there, by the name that `Board.edit` was told. */
  field: string;
  /** When the last letter came, by `performance.now()`. */
  at: number;
}

/**
 * Tells in which text the user writes: the one that has the caret, once something was typed there. With a time also
 * those in which he has typed since then.
 */
export function followTyping(board: Board): (since?: number) => Typing[] {
  const typed = new Map<string, Typing>();
  const boxes = new WeakMap<Element, string>();
  board.onContent(({ typedInto }) => {
    const box = typedInto ? document.activeElement : null;
    if (!typedInto || !box) return;
    typed.set(typedInto, { field: typedInto, at: performance.now() });
    boxes.set(box, typedInto);
  });
  return (since = Number.POSITIVE_INFINITY) => {
    const current = document.activeElement ? boxes.get(document.activeElement) : undefined;
    return [...typed.values()].filter(({ field, at }) => field === current || at >= since);
  };
}
