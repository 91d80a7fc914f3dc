import { Z_LAYERS } from "../../ui/controls/layers.ts";
import { fieldToWriteIn, nodeToWriteIn } from "../nodes/write-in-node.ts";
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

export interface LetterCatcher {
  readonly element: HTMLElement;
  /** Whether an input method is at work in it. */
  isComposing(): boolean;
}

/**
 * An unseen element that takes text while it has the focus, and hands each word to the node that letters are meant for.
 * Where browsers have no such thing there is none.
 */
export function createLetterCatcher(canvas: OpenCanvas, signal: AbortSignal): LetterCatcher | undefined {
  const { EditContext } = globalThis;
  if (!EditContext) return undefined;
  const element = document.createElement("div");
  element.className =
    "absolute whitespace-pre text-foreground text-sm underline caret-transparent outline-none empty:opacity-0";
  element.style.lineHeight = `${LINE}px`;
  element.style.zIndex = `${Z_LAYERS.canvasOverlay}`;
  element.role = "application";
  element.dataset.canvasShortcuts = "";
  element.tabIndex = -1;
  // As the prompts have it: where anything differs, the next word would begin anew.
  element.spellcheck = false;
  const letters = new EditContext();
  element.editContext = letters;
  document.body.append(element);

  let composedFor: string | null = null;
  const passOn = (nodeId: string | undefined) => {
    const { text } = letters;
    letters.updateText(0, text.length, "");
    letters.updateSelection(0, 0);
    element.textContent = "";
    const node = canvas.board.node(nodeId);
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
    element.classList.toggle("bg-popover", !prompt);
    Object.assign(element.style, { left: `${left}px`, top: `${top}px` });
    element.textContent = letters.text;
    // The list of words to choose from stands there.
    const bounds = element.getBoundingClientRect();
    letters.updateControlBounds(bounds);
    letters.updateSelectionBounds(bounds);
  };

  // The browser never lets go of one that still has somebody to call.
  const on = (type: string, call: () => void) => letters.addEventListener(type, call, { signal });
  on("compositionstart", () => {
    composedFor = nodeToWriteIn(canvas)?.id ?? null;
  });
  on("textupdate", () => {
    if (composedFor) showComposed(composedFor);
    else passOn(nodeToWriteIn(canvas)?.id);
  });
  on("compositionend", () => {
    const nodeId = composedFor ?? undefined;
    composedFor = null;
    passOn(nodeId);
  });
  return { element, isComposing: () => composedFor !== null };
}
