export interface BoxState {
  value: string;
  caret: number;
}

const LONGEST = 200;
/** Letters typed in a row, and letters deleted in a row, are one step each; a blank begins the next. */
const joins = (kind: string) => kind === "insertText" || kind.startsWith("deleteContent");

/**
 * The steps of undo in one box. The browser's own are lost with every chip that is put in or taken out.
 */
export function createEditHistory(value: string) {
  let past: BoxState[] = [];
  let future: BoxState[] = [];
  let present: BoxState = { value, caret: value.length };
  let lastKind = "";
  /** What could be redone before another text came from outside. */
  let left: { value: string; future: BoxState[] } | undefined;
  const move = (from: BoxState[], to: BoxState[]): BoxState | null => {
    const next = from.pop();
    if (!next) return null;
    to.push(present);
    present = next;
    lastKind = "";
    return next;
  };
  return {
    /** What came from outside is where undo ends. Redo goes on once the text is there again that it ended with. */
    restart(next: string) {
      if (future.length > 0) left = { value: present.value, future };
      past = [];
      future = left?.value === next ? left.future : [];
      present = { value: next, caret: next.length };
      lastKind = "";
    },
    record(next: BoxState, kind: string) {
      if (next.value === present.value) {
        present = next;
        return;
      }
      if (kind !== lastKind || !joins(kind)) past = [...past, present].slice(-LONGEST);
      future = [];
      left = undefined;
      present = next;
      lastKind = /\s/.test(next.value[next.caret - 1] ?? "") && kind === "insertText" ? "" : kind;
    },
    undo: () => move(past, future),
    redo: () => move(future, past),
  };
}
