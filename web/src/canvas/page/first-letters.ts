import { isImeComposing } from "../../ui/controls/editable/keyboard.ts";
import { Z_LAYERS } from "../../ui/controls/layers.ts";
import { fieldToWriteIn, nodeToWriteIn } from "../nodes/write-in-node.ts";
import { isEditableTarget } from "../open/gestures/editable.ts";
import type { OpenCanvas } from "../open/open-canvas.ts";
import { goOnIn, openPrompt } from "../prompt/open-prompt.ts";

/** Takes text for an element that is no text field. Only Chromium has it. */
interface EditContext extends EventTarget {
  readonly text: string;
  updateText(start: number, end: number, text: string): void;
  updateSelection(start: number, end: number): void;
  updateControlBounds(bounds: DOMRect): void;
  updateSelectionBounds(bounds: DOMRect): void;
}
declare global {
  var EditContext: (new () => EditContext) | undefined;
  interface HTMLElement {
    editContext?: EditContext | null;
  }
}

/** Whether letters that are typed there find their way by themselves. */
export const hasFirstLetters = (target: EventTarget | null): boolean =>
  target instanceof HTMLElement && Boolean(target.editContext);

/** What the browser's own player does something with. */
const PLAYER_KEYS = /^( |Enter|Home|End|Arrow\w+)$/;
const SCROLL_KEYS = /^(Page|Arrow|Home|End)/;
const LINE = 24;

/** Where the next letter of a node's words will stand, on the page. */
function endOfWords(canvas: OpenCanvas, nodeId: string): { left: number; top: number } {
  const prompt = openPrompt(canvas, nodeId);
  if (!prompt) {
    const { left, top, height } = canvas.frames.element(nodeId)?.getBoundingClientRect() ?? new DOMRect();
    return { left: left + 16, top: top + (height - LINE) / 2 };
  }
  prompt.scrollTop = prompt.scrollHeight;
  const words = document.createRange();
  words.selectNodeContents(prompt);
  const last = [...words.getClientRects()].at(-1);
  return last ? { left: last.right, top: last.top + (last.height - LINE) / 2 } : prompt.getBoundingClientRect();
}

/** Whether nothing is done there with the keys: it was clicked, and has the focus only for that. */
function isLeft(element: Element | null): boolean {
  if (element === document.body) return true;
  const isClicked = element?.matches(":is(button,video,audio):not(:focus-visible,[aria-expanded=true])");
  return isClicked === true && !isEditableTarget(element);
}

/**
 * Has the focus while a node is selected and nothing else wants it. Whoever types then means the node's words, and an
 * input method begins only where the focus was before the key came. It is no text field, so all other keys are still the
 * canvas's. What was typed goes on in the node's own field.
 */
export function catchFirstLetters(canvas: OpenCanvas): () => void {
  const { EditContext } = globalThis;
  if (!EditContext) return () => {};
  const { board } = canvas;
  const catcher = document.createElement("div");
  catcher.className =
    "absolute whitespace-pre text-foreground text-sm underline caret-transparent outline-none empty:opacity-0";
  catcher.style.lineHeight = `${LINE}px`;
  catcher.style.zIndex = `${Z_LAYERS.canvasOverlay}`;
  catcher.role = "application";
  catcher.tabIndex = -1;
  // As the prompts have it: where anything differs, the next word would begin anew.
  catcher.spellcheck = false;
  const letters = new EditContext();
  catcher.editContext = letters;
  document.body.append(catcher);

  let isPressed = false;
  let isTouched = false;
  let composedFor: string | null = null;
  /** What was clicked: no input method begins there, but some keys are still its own. */
  let clicked: HTMLElement | null = null;
  let timer = 0;
  const take = () => {
    if (composedFor) return;
    const node = isPressed || isTouched || isEditableTarget(document.body) ? undefined : nodeToWriteIn(canvas);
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

  const passOn = (nodeId: string | undefined) => {
    const { text } = letters;
    letters.updateText(0, text.length, "");
    letters.updateSelection(0, 0);
    catcher.textContent = "";
    const node = board.node(nodeId);
    if (node) delete openPrompt(canvas, node.id)?.dataset.composing;
    const field = text.trim() && node && fieldToWriteIn(canvas, node);
    if (!field) return;
    goOnIn(field);
    document.execCommand("insertText", false, text);
  };
  const showComposed = (nodeId: string) => {
    const { left, top } = endOfWords(canvas, nodeId);
    const prompt = openPrompt(canvas, nodeId);
    if (prompt) prompt.dataset.composing = "";
    // Elsewhere other words may stand below.
    catcher.classList.toggle("bg-popover", !prompt);
    Object.assign(catcher.style, { left: `${left}px`, top: `${top}px` });
    catcher.textContent = letters.text;
    // The list of words to choose from stands there.
    const bounds = catcher.getBoundingClientRect();
    letters.updateControlBounds(bounds);
    letters.updateSelectionBounds(bounds);
  };

  const listening = new AbortController();
  const { signal } = listening;
  letters.addEventListener("compositionstart", () => {
    composedFor = nodeToWriteIn(canvas)?.id ?? null;
  });
  letters.addEventListener("textupdate", () => {
    if (composedFor) showComposed(composedFor);
    else passOn(nodeToWriteIn(canvas)?.id);
  });
  letters.addEventListener("compositionend", () => {
    const nodeId = composedFor ?? undefined;
    composedFor = null;
    passOn(nodeId);
  });
  const passToPlayer = (event: KeyboardEvent) => {
    if (!(clicked instanceof HTMLMediaElement) || !PLAYER_KEYS.test(event.key) || isImeComposing(event)) return;
    event.stopImmediatePropagation();
    clicked.dispatchEvent(new KeyboardEvent(event.type, event));
  };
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
  const unlisten = board.subscribe((state, before) => {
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
