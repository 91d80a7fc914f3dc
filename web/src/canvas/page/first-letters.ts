import { isImeComposing } from "../../ui/controls/editable/keyboard.ts";
import { isLeft } from "../../ui/controls/key-owner.ts";
import { nodeToWriteIn } from "../nodes/write-in-node.ts";
import type { OpenCanvas } from "../open/open-canvas.ts";
import { createLetterCatcher } from "./letter-catcher.ts";

/** What the browser's own player does something with. */
const PLAYER_KEYS = /^( |Enter|Home|End|Arrow\w+)$/;
const SCROLL_KEYS = /^(Page|Arrow|Home|End)/;

/**
 * Gives the letter catcher the focus while a node is selected and nothing else wants it. Whoever types then means the
 * node's words, and an input method begins only where the focus was before the key came. It is no text field, so all
 * other keys are still the canvas's. What was typed goes on in the node's own field.
 */
export function catchFirstLetters(canvas: OpenCanvas): () => void {
  const listening = new AbortController();
  const { signal } = listening;
  const letters = createLetterCatcher(canvas, signal);
  if (!letters) return () => {};
  const { element: catcher, isComposing } = letters;
  let isPressed = false;
  let isTouched = false;
  /** What was clicked: no input method begins there, but some keys are still its own. */
  let clicked: HTMLElement | null = null;
  let timer = 0;
  const take = () => {
    if (isComposing()) return;
    const node = isPressed || isTouched ? undefined : nodeToWriteIn(canvas);
    const { activeElement } = document;
    if (!node) return activeElement === catcher && catcher.blur();
    catcher.ariaLabel = node.title;
    // A text that was selected to be copied stays so.
    if (!isLeft(activeElement) || getSelection()?.isCollapsed === false) return;
    clicked = activeElement as HTMLElement;
    catcher.focus({ preventScroll: true });
  };
  const takeSoon = () => {
    clearTimeout(timer);
    timer = Number(setTimeout(take));
  };

  const passToPlayer = (event: KeyboardEvent) => {
    if (!(clicked instanceof HTMLMediaElement) || !PLAYER_KEYS.test(event.key) || isImeComposing(event)) return;
    event.stopImmediatePropagation();
    clicked.dispatchEvent(new KeyboardEvent(event.type, event));
  };
  // A notice that closes gives the focus back, whoever has the keys by then.
  catcher.addEventListener("focus", takeSoon);
  for (const type of ["keydown", "keypress", "keyup"] as const) catcher.addEventListener(type, passToPlayer);
  catcher.addEventListener("keydown", (event) => {
    // On a Mac such keys have their names: a Backspace among the letters of a word would delete the node.
    if (isImeComposing(event)) return event.stopPropagation();
    // They scroll what was pressed last, unless something has the focus.
    if (SCROLL_KEYS.test(event.key)) catcher.blur();
    if (event.key !== "Tab" && event.key !== "Enter") return;
    // The browser presses the button again that was clicked, or goes on from there, or else to the node's own controls.
    clicked?.focus({ preventScroll: true });
    const isLost = event.key === "Tab" && document.activeElement === catcher;
    const frame = isLost && canvas.frames.element(nodeToWriteIn(canvas)?.id ?? "");
    if (!frame) return;
    frame.tabIndex = -1;
    frame.focus({ preventScroll: true });
    frame.removeAttribute("tabindex");
  });
  const press = ({ type, pointerType }: PointerEvent) => {
    isPressed = type === "pointerdown";
    // The system would show its keyboard on the screen.
    isTouched = pointerType === "touch";
    if (!isPressed) takeSoon();
  };
  for (const type of ["pointerdown", "pointerup", "pointercancel"] as const)
    addEventListener(type, press, { signal, capture: true });
  addEventListener("focusout", takeSoon, { signal });
  addEventListener(
    "fullscreenchange",
    () => {
      // Nothing outside of that player can have the keys then.
      if (document.fullscreenElement === clicked) clicked?.focus({ preventScroll: true });
      takeSoon();
    },
    { signal },
  );
  const unlisten = canvas.board.subscribe((state, before) => {
    const isSame = (["selectedNodeIds", "dialogNodeId", "editor", "referenceTargetId"] as const).every(
      (field) => state[field] === before[field],
    );
    if (!isSame) takeSoon();
  });
  return () => {
    clearTimeout(timer);
    unlisten();
    listening.abort();
    catcher.remove();
  };
}
