import {
  CHIP_CHARACTER,
  chipBesideCaret,
  drawBox,
  holdLastLine,
  leaveChip,
  type MarkerOf,
  placeCaret,
  readBox,
  selectionIn,
  textBeforeCaret,
} from "./box-text.ts";
import { CARRIED_TEXT, packText, unpackText } from "./carried-text.ts";
import { createEditHistory } from "./edit-history.ts";
import { isImeComposing } from "./keyboard.ts";

export type UndoDirection = "undo" | "redo";

export interface EditableOptions {
  /** The value in pieces: its texts, and an element for each chip. */
  draw(value: string): (string | Node)[];
  markerOf: MarkerOf;
  /** How a chip reads where its marker means nothing, as in other programs. By default that is its marker. */
  nameOf?(chip: HTMLElement): string;
  onChange(value: string): void;
  /** Told after every edit and every move; each chip before the caret is one `CHIP_CHARACTER`. */
  onCaret?(textBefore: string | null): void;
  /** Sees a key first, outside of input methods; true when it took it. */
  onKeyDown?(event: KeyboardEvent): boolean;
  /**
   * Undo and redo of what lies around the box, which takes each of its edits for one of its own; true when there was
   * something. It undoes what came before them, and redoes what was undone after them.
   */
  undoBeyond?(direction: UndoDirection): boolean;
  /** Draws nothing that comes from outside while the user is in the box. */
  keepsFocused?: boolean;
}

export interface Editable {
  /** Draws the value, unless it is the one that the user just typed. */
  show(value: string): void;
  /** Puts the value in the place of all that stands there. Undo brings that back. */
  replace(value: string): void;
  /** Puts a chip and a blank in the place of the last typed characters, or at the end without a caret here. */
  insertChip(chip: HTMLElement, replaced?: number): void;
  /** How much of the value stands before the caret; all of it while that is elsewhere. */
  caret(): number;
  /** Puts the caret there, or at the end. */
  focus(caret?: number | null): void;
  dispose(): void;
}

/** Brought in at once: by the browser line by line in blocks, and with markers as plain text. */
const IS_FOREIGN = new Set(["insertFromPaste", "insertFromDrop"]);

/**
 * A text box whose value is a plain string and which shows parts of it as chips. The browser edits the text; chips
 * go in and out whole. The options are asked for at each event, so they may change at any time.
 */
export function createEditable(box: HTMLElement, options: () => EditableOptions): Editable {
  const markerOf: MarkerOf = (element) => options().markerOf(element);
  const history = createEditHistory("");
  const listening = new AbortController();
  let current = "";
  let isComposing = false;
  /** What is being pasted or dropped, when it comes from such a box. */
  let carried = "";

  const caret = () => Math.min(textBeforeCaret(box, markerOf)?.length ?? current.length, current.length);
  const draw = (value: string, at?: number) => {
    drawBox(box, options().draw(value));
    if (at !== undefined) placeCaret(box, at, markerOf);
  };
  const tellCaret = () => options().onCaret?.(textBeforeCaret(box, () => CHIP_CHARACTER));
  const report = (value: string) => {
    current = value;
    options().onChange(value);
    tellCaret();
  };
  const edited = (kind: string) => {
    holdLastLine(box, markerOf);
    const value = readBox(box, markerOf);
    current = value;
    const at = caret();
    if (IS_FOREIGN.has(kind)) draw(value, at);
    history.record({ value, caret: at }, kind);
    report(value);
  };
  const travel = (direction: UndoDirection) => {
    // Every edit here ends the redo out there: what that still has was undone last, and would be lost.
    if (direction === "redo" && options().undoBeyond?.(direction)) return;
    const state = history[direction]();
    if (!state) {
      if (direction === "undo") options().undoBeyond?.(direction);
      return;
    }
    draw(state.value, state.caret);
    report(state.value);
  };

  const takesKey = (event: KeyboardEvent): boolean => {
    if (options().onKeyDown?.(event)) return true;
    const { key, shiftKey, altKey } = event;
    const withCommand = (event.ctrlKey || event.metaKey) && !altKey;
    if (withCommand && key.toLowerCase() === "z") {
      travel(shiftKey ? "redo" : "undo");
      return true;
    }
    if (withCommand && key.toLowerCase() === "y") {
      travel("redo");
      return true;
    }
    if (key !== "Backspace" && key !== "Delete") return false;
    const chip = chipBesideCaret(box, markerOf, key === "Backspace" ? "backward" : "forward");
    if (!chip) return false;
    const place = new Text("");
    chip.replaceWith(place);
    getSelection()?.collapse(place, 0);
    edited("deleteChip");
    return true;
  };

  const nameOf = (chip: HTMLElement) => options().nameOf?.(chip) ?? markerOf(chip) ?? "";
  /** Other programs get the names of chips; what is cut in one box and pasted in another is still a chip. */
  const writeSelection = (data: DataTransfer | null): boolean => {
    const selection = selectionIn(box);
    if (!data || !selection || selection.isCollapsed) return false;
    // A drag brings the look of the chips along, which would come before the text.
    data.clearData();
    const packed = packText(selection.getRangeAt(0).cloneContents(), markerOf, nameOf);
    data.setData(
      "text/plain",
      unpackText(packed, () => false),
    );
    data.setData(CARRIED_TEXT, packed);
    return true;
  };
  /** Somebody who is unknown here would lose his name. */
  const isKnown = (marker: string, name: string) =>
    options()
      .draw(marker)
      .some((piece) => piece instanceof HTMLElement && markerOf(piece) === marker && nameOf(piece) === name);
  const carry = (data: DataTransfer | null) => {
    carried = data?.getData(CARRIED_TEXT) ?? "";
  };

  const on = <K extends keyof HTMLElementEventMap>(type: K, listener: (event: HTMLElementEventMap[K]) => void) =>
    box.addEventListener(type, listener, { signal: listening.signal });
  on("beforeinput", (event) => {
    const range = carried && IS_FOREIGN.has(event.inputType) && selectionIn(box)?.getRangeAt(0);
    if (!range) return;
    event.preventDefault();
    range.deleteContents();
    range.insertNode(new Text(unpackText(carried, isKnown)));
    range.collapse();
    edited(event.inputType);
  });
  on("input", (event) => {
    if (!isComposing) return edited(event instanceof InputEvent ? event.inputType : "");
    // Its letters count too: whoever composes is writing here. Nothing may be drawn before the word stands.
    current = readBox(box, markerOf);
    options().onChange(current);
  });
  on("compositionstart", () => {
    isComposing = true;
    box.dataset.composing = "";
  });
  on("compositionend", () => {
    isComposing = false;
    delete box.dataset.composing;
    edited("insertComposition");
  });
  on("keydown", (event) => {
    if (!isComposing) leaveChip(box, markerOf);
    const isWriting = isImeComposing(event);
    const isTaken = !isWriting && takesKey(event);
    // No key may reach the page's shortcuts but those that lead out of the box.
    const leadsOut = event.key === "Tab" || (event.key === "Escape" && !isWriting && !isTaken);
    if (!leadsOut) event.stopPropagation();
    if (isWriting) return;
    if (isTaken) event.preventDefault();
    else requestAnimationFrame(() => !isComposing && !listening.signal.aborted && tellCaret());
  });
  on("click", () => {
    leaveChip(box, markerOf);
    tellCaret();
  });
  on("copy", (event) => {
    if (writeSelection(event.clipboardData)) event.preventDefault();
  });
  on("cut", (event) => {
    if (!writeSelection(event.clipboardData)) return;
    event.preventDefault();
    document.execCommand("delete");
  });
  on("paste", (event) => carry(event.clipboardData));
  on("dragstart", (event) => void writeSelection(event.dataTransfer));
  // Whatever lies around the box takes files that are dropped on it, and would take text that belongs here too.
  const keepText = (event: DragEvent) => !event.dataTransfer?.types.includes("Files") && event.stopPropagation();
  on("dragover", keepText);
  on("drop", keepText);
  on("drop", (event) => carry(event.dataTransfer));

  return {
    show(value) {
      const isFocused = document.activeElement === box;
      if (isFocused && (options().keepsFocused || value === current)) return;
      const at = isFocused ? caret() : undefined;
      if (value !== current) history.restart(value);
      current = value;
      draw(value, at);
    },
    replace(value) {
      draw(value, value.length);
      history.record({ value, caret: value.length }, "replace");
      report(value);
    },
    insertChip(chip, replaced = 0) {
      const selection = selectionIn(box);
      const space = new Text(" ");
      if (selection?.rangeCount) {
        const { focusNode, focusOffset } = selection;
        const range = selection.getRangeAt(0);
        if (focusNode instanceof Text) range.setStart(focusNode, Math.max(0, focusOffset - replaced));
        range.deleteContents();
        range.insertNode(space);
        space.before(chip);
      } else {
        const last = box.lastChild;
        if (last instanceof HTMLBRElement) last.before(chip, space);
        else box.append(chip, space);
      }
      // Behind the blank's node and not inside of it: from there one Backspace takes the chip.
      const range = document.createRange();
      range.setStartAfter(space);
      getSelection()?.setBaseAndExtent(
        range.startContainer,
        range.startOffset,
        range.startContainer,
        range.startOffset,
      );
      edited("insertChip");
    },
    caret,
    focus(at) {
      box.focus({ preventScroll: true });
      placeCaret(box, at ?? current.length, markerOf);
    },
    dispose: () => listening.abort(),
  };
}
