import { followKeyOwner, isLetterCatcher, keyOwner } from "../../ui/controls/key-owner.ts";
import { keepPageUnselected } from "../../ui/controls/select-all.ts";
import { fieldToWriteIn, nodeToWriteIn } from "../nodes/write-in-node.ts";
import { copySelection } from "../open/gestures/clipboard.ts";
import { deleteConnection } from "../open/gestures/connection-drag.ts";
import { deleteNodes } from "../open/gestures/delete-nodes.ts";
import { pasteFromSystem } from "../open/gestures/paste.ts";
import { finishReferenceSelection } from "../open/gestures/reference-selection.ts";
import { clearSelection, selectAll } from "../open/gestures/selection.ts";
import type { OpenCanvas } from "../open/open-canvas.ts";
import { goOnIn } from "../prompt/open-prompt.ts";
import { catchFirstLetters } from "./first-letters.ts";

interface Shortcut {
  key: string;
  mod?: boolean;
  shift?: boolean;
  /** Holds as well under an editor that covers the whole window. */
  isEverywhere?: boolean;
  /** False leaves the key to the browser. */
  run(canvas: OpenCanvas): boolean | undefined;
}

const done = (run: (canvas: OpenCanvas) => void) => (canvas: OpenCanvas) => {
  run(canvas);
  return true;
};
const deleteSelected = (canvas: OpenCanvas) => {
  if (keyOwner() !== "canvas") return false;
  const { selectedNodeIds, selectedConnectionId } = canvas.board.getState();
  if (selectedNodeIds.size > 0) deleteNodes(canvas, selectedNodeIds);
  else if (selectedConnectionId) deleteConnection(canvas.board, selectedConnectionId);
  return true;
};
const selectAllNodes = done(({ board }) => {
  // What was selected last is what Ctrl+C copies.
  getSelection()?.removeAllRanges();
  selectAll(board);
});
const hasTextSelection = () => !(getSelection()?.isCollapsed ?? true);

const SHORTCUTS: readonly Shortcut[] = [
  { key: "z", mod: true, shift: false, isEverywhere: true, run: done(({ history }) => history.undo()) },
  { key: "z", mod: true, shift: true, isEverywhere: true, run: done(({ history }) => history.redo()) },
  { key: "y", mod: true, isEverywhere: true, run: done(({ history }) => history.redo()) },
  { key: "a", mod: true, run: selectAllNodes },
  { key: "delete", run: deleteSelected },
  { key: "backspace", run: deleteSelected },
  {
    key: "escape",
    isEverywhere: true,
    run: done(({ board }) => {
      clearSelection(board);
      board.set({ editor: null });
    }),
  },
];

/** What is selected on the canvas isn't seen then, and must not be deleted by a key that was meant for something else. */
const isCovered = ({ board }: OpenCanvas) => board.getState().editor !== null;

const findShortcut = ({ key, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent, canvas: OpenCanvas) =>
  SHORTCUTS.find(
    (one) =>
      (one.isEverywhere || !isCovered(canvas)) &&
      one.key === key.toLowerCase() &&
      (!one.mod || ((ctrlKey || metaKey) && !altKey)) &&
      (one.shift === undefined || one.shift === shiftKey),
  );

/** Escape leads out of a node's controls and its panel, back to the canvas; the next one closes the panel. */
function leaveNode({ key, target, isComposing }: KeyboardEvent): void {
  if (key !== "Escape" || isComposing || !(target instanceof HTMLElement)) return;
  if (target.closest(".canvas-node, .node-panel")) target.blur();
}

/**
 * Whoever types with a node selected means its text or prompt: letters that went nowhere would be followed by a
 * Backspace, which deletes the node. A player or a button may have the focus, so the letter goes where it is after this.
 */
function typeInNode(canvas: OpenCanvas, { key, ctrlKey, metaKey, altKey }: KeyboardEvent): void {
  if (key.length > 1 || key === " " || ctrlKey || metaKey || altKey) return;
  const node = nodeToWriteIn(canvas);
  const field = node && fieldToWriteIn(canvas, node);
  if (field) goOnIn(field);
}

/** On Linux, letting go of the middle button pastes whatever text is selected anywhere, this long after it at most. */
const MIDDLE_PASTE = 150;

/** A sign of it in the system's clipboard drops what was there, so that a paste brings what was copied last. */
function copy(canvas: OpenCanvas, event: ClipboardEvent): void {
  if (hasTextSelection() || !copySelection(canvas)) return;
  event.clipboardData?.setData("application/x-lumavane-nodes", "1");
  event.preventDefault();
}

/** The keys and pastes of the canvas, for as long as no text field or menu has the focus. */
export function listenToKeys(canvas: OpenCanvas): () => void {
  const listening = new AbortController();
  const { signal } = listening;
  addEventListener(
    "keydown",
    (event) => {
      if (event.key !== "Escape" || !canvas.board.getState().referenceTargetId) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      finishReferenceSelection(canvas.board);
    },
    { signal, capture: true },
  );
  addEventListener(
    "keydown",
    (event) => {
      if (event.defaultPrevented) return;
      if (keyOwner(event.target) === "focused") leaveNode(event);
      else if (findShortcut(event, canvas)?.run(canvas)) event.preventDefault();
      else if (!isLetterCatcher(event.target)) typeInNode(canvas, event);
      keepPageUnselected(event);
    },
    { signal },
  );
  // With the focus on no text field, the browser undoes in the one that was typed into last, also beneath a dialog.
  addEventListener(
    "beforeinput",
    (event) => {
      const isFocused = event.target instanceof Node && event.target.contains(document.activeElement);
      if (event.inputType.startsWith("history") && !isFocused) event.preventDefault();
    },
    { signal, capture: true },
  );
  let middleReleased = Number.NEGATIVE_INFINITY;
  addEventListener(
    "pointerup",
    ({ button, timeStamp }) => {
      if (button === 1) middleReleased = timeStamp;
    },
    { signal, capture: true },
  );
  addEventListener(
    "copy",
    (event) => {
      if (keyOwner(event.target) !== "focused" && !isCovered(canvas)) copy(canvas, event);
    },
    { signal },
  );
  addEventListener(
    "paste",
    (event) => {
      if (keyOwner(event.target) === "focused" || isCovered(canvas) || event.timeStamp - middleReleased < MIDDLE_PASTE)
        return;
      pasteFromSystem(canvas, event);
    },
    { signal },
  );
  signal.addEventListener("abort", followKeyOwner());
  signal.addEventListener("abort", catchFirstLetters(canvas));
  return () => listening.abort();
}
