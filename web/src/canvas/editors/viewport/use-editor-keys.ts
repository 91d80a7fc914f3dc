import { useEffect, useEffectEvent } from "react";
import type { Point } from "../../../types/canvas.ts";
import { isForEditor } from "./listen-to-hand.ts";

export interface EditorKeys {
  undo?(): void;
  redo?(): void;
  remove?(): void;
  confirm?(): void;
  /** Signs that change a tool, pressed by themselves. */
  letters?: Readonly<Record<string, () => void>>;
  /** An arrow key, by 1 or with Shift by 10; told what has the focus. */
  nudge?(by: Point, target: Element | null): void;
}

const ARROWS: Readonly<Record<string, Point>> = {
  ArrowLeft: { x: -1, y: 0 },
  ArrowRight: { x: 1, y: 0 },
  ArrowUp: { x: 0, y: -1 },
  ArrowDown: { x: 0, y: 1 },
};

/** What the key does in the editor, if anything. */
function actionOf(event: KeyboardEvent, keys: EditorKeys): (() => void) | undefined {
  const { code, key, ctrlKey, metaKey, altKey, shiftKey } = event;
  const target = event.target instanceof Element ? event.target : null;
  if (key === "Delete" || key === "Backspace") return keys.remove;
  if (key === "Enter") return target?.closest("button") ? undefined : keys.confirm;
  const arrow = ARROWS[key];
  const { nudge } = keys;
  const length = shiftKey ? 10 : 1;
  if (arrow) return nudge && (() => nudge({ x: arrow.x * length, y: arrow.y * length }, target));
  if (altKey) return undefined;
  if (!(ctrlKey || metaKey)) return keys.letters?.[key.toLowerCase()];
  // Keyboards of other alphabets have their letters at the same places.
  const letter = /^[a-z]$/i.test(key) ? key.toLowerCase() : code.slice(-1).toLowerCase();
  if (letter === "z") return shiftKey ? keys.redo : keys.undo;
  return letter === "y" && !shiftKey ? keys.redo : undefined;
}

/** The keys of an editor for as long as it is open. Text fields keep theirs, and the canvas beneath hears none. */
export function useEditorKeys(keys: EditorKeys): void {
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    const run = isForEditor(event) ? actionOf(event, keys) : undefined;
    if (!run) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    run();
  });
  useEffect(() => {
    const listener = (event: KeyboardEvent) => onKeyDown(event);
    addEventListener("keydown", listener, { capture: true });
    return () => removeEventListener("keydown", listener, { capture: true });
  }, []);
}
