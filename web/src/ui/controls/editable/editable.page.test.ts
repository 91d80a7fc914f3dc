/*
 * Tests the Editable with real keys, clipboard, dragging and input method in a browser. Each test
 * gets a new box in the document, whose chips are drawn from "[x]" markers by the small helpers
 * below. Edits are checked through the mocked callbacks, mostly as the last value that onChange
 * was given, and chips by looking into the DOM. Typed keys go to whatever has the focus, so most
 * tests begin with showAndEnter.
 */
import type {} from "@vitest/browser-playwright";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { cdp, userEvent } from "vitest/browser";
import { createEditable, type Editable, type UndoDirection } from "./editable.ts";

/** A box that shows every "[x]" of its value as a chip with the text x. */
const chip = (name: string) => {
  // The name in the dataset is what markerOf and nameOf go by, so a copy of the element still
  // counts as the same chip.
  const element = document.createElement("span");
  element.contentEditable = "false";
  element.style.cssText = "display: inline-block; user-select: all";
  element.dataset.name = name;
  element.textContent = name;
  return element;
};
/**
 * The group in the pattern keeps the markers among the pieces: "see [pic]" gives "see ", "[pic]"
 * and an empty string, and the middle one becomes a chip.
 */
const draw = (value: string) =>
  value.split(/(\[\w+\])/).map((piece) => (piece.startsWith("[") ? chip(piece.slice(1, -1)) : piece));
const markerOf = (element: HTMLElement) => element.dataset.name && `[${element.dataset.name}]`;

const nameOf = (element: HTMLElement) => element.dataset.name ?? "";

const onChange = vi.fn<(value: string) => void>();
const onCaret = vi.fn<(before: string | null) => void>();
const undoBeyond = vi.fn<(direction: UndoDirection) => boolean>();
let box: HTMLDivElement;
let editable: Editable;
let keepsFocused = false;
/**
 * What was reported last, not what the box holds now; undefined as long as onChange hasn't been
 * called in this test.
 */
const value = () => onChange.mock.lastCall?.[0];
const chips = () => [...box.querySelectorAll("[data-name]")].map((one) => one.textContent);

beforeEach(() => {
  box = document.createElement("div");
  box.setAttribute("contenteditable", "plaintext-only");
  box.style.whiteSpace = "pre-wrap";
  document.body.append(box);
  keepsFocused = false;
  // The options are built anew at each call, so a test can change keepsFocused while the box is in
  // use.
  editable = createEditable(box, () => ({ draw, markerOf, nameOf, onChange, onCaret, undoBeyond, keepsFocused }));
});
afterEach(() => {
  editable.dispose();
  box.remove();
  // Forgets the calls but not the implementations. A test that sets one has to reset it itself.
  vi.clearAllMocks();
});

const showAndEnter = (text: string) => {
  editable.show(text);
  editable.focus();
};

test("what is typed on several lines is the value, with a chip as its marker", async () => {
  showAndEnter("");
  await userEvent.keyboard("one{Enter}");
  expect(value()).toBe("one\n");
  await userEvent.keyboard("two{Shift>}{Enter}{/Shift}{Enter}three\uFEFF");
  expect(value()).toBe("one\ntwo\n\nthree");
  await userEvent.keyboard("{Enter} ");
  editable.insertChip(chip("pic"));
  expect(value()).toBe("one\ntwo\n\nthree\n [pic] ");
  await userEvent.keyboard("x");
  expect(value()).toBe("one\ntwo\n\nthree\n [pic] x");
});

// Texts whose end is easily misread: readBox drops one line break at the end, so a line break of
// the user's own must survive that. With the extra break that drawBox appends, "a\n" is read as
// "a\n\n" and cut back to "a\n".
test.each(["a\n", "[pic]", "[pic][pic]\n\n[pic]b\n", " \n"])("%j is read as it was drawn", async (text) => {
  showAndEnter(text);
  await userEvent.keyboard("!");
  expect(value()).toBe(`${text}!`);
});

test.each(["see [pic]", "[pic][pic]\nand [pic]"])(
  "who clicks behind the last chip of %j writes there",
  async (text) => {
    // Makes room below the text, so that the click further down hits neither a letter nor a chip.
    box.style.minHeight = "80px";
    editable.show(text);
    await userEvent.click(box, { position: { x: 300, y: 70 } });
    await userEvent.keyboard("!");
    expect(value()).toBe(`${text}!`);
    await userEvent.keyboard("{Backspace}{End}?");
    expect(value()).toBe(`${text}?`);
  },
);

test("a chip takes the place of what was typed for it, and one Backspace takes it back but not the blank", async () => {
  showAndEnter("see ");
  await userEvent.keyboard("@pi");
  expect(onCaret).toHaveBeenLastCalledWith("see @pi");
  editable.insertChip(chip("pic"), 3);
  expect(value()).toBe("see [pic] ");
  expect(onCaret).toHaveBeenLastCalledWith("see \uFFFC ");
  await userEvent.keyboard("{Backspace}");
  // The blank before the chip and the one that came with it are both left. The caret stands
  // between them, which is why "on" then gives "see on ".
  expect(value()).toBe("see  ");
  await userEvent.keyboard("on");
  expect(value()).toBe("see on ");
});

test("Backspace on a new line after a chip takes the line, Delete before a chip takes the chip", async () => {
  showAndEnter("[pic] ");
  // The new line lies between caret and chip, so the first Backspace ends there and the chip
  // stays.
  await userEvent.keyboard("{Enter}{Backspace}");
  expect(value()).toBe("[pic] ");
  await userEvent.keyboard("{Control>}{Home}{/Control}{Delete}");
  expect(value()).toBe(" ");
});

test("a word that an input method composes behind a chip replaces its letters", async () => {
  box.after("something below the box");
  showAndEnter("");
  await userEvent.keyboard("@");
  editable.insertChip(chip("pic"), 1);
  // The composition is sent over the DevTools protocol: first the unfinished letters, then the
  // finished word that must replace all three of them. A letter left behind would show up in the
  // last value.
  await cdp().send("Input.imeSetComposition", { text: "hao", selectionStart: 3, selectionEnd: 3 });
  expect(box.dataset.composing).toBeDefined();
  expect(value()).toBe("[pic] hao");
  await cdp().send("Input.insertText", { text: "好" });
  expect(value()).toBe("[pic] 好");
  // The text was put beside the box, so removing the box afterwards wouldn't take it along.
  box.nextSibling?.remove();
});

test("undo and redo go over typing and chips alike", async () => {
  showAndEnter("");
  await userEvent.keyboard("a b");
  editable.insertChip(chip("pic"));
  await userEvent.keyboard("{Control>}z{/Control}");
  expect(value()).toBe("a b");
  // The blank ends a step, so "a b" was recorded as "a " and then "b". The first undo took the
  // chip, this one takes the "b".
  await userEvent.keyboard("{Control>}z{/Control}");
  expect(value()).toBe("a ");
  await userEvent.keyboard("{Control>}{Shift>}zz{/Shift}{/Control}");
  expect(value()).toBe("a b[pic] ");
  expect(chips()).toEqual(["pic"]);
  await userEvent.keyboard("{Control>}zzz{/Control}");
  expect(value()).toBe("");
});

test("redo takes back the last undo first, the box's own or one beyond it", async () => {
  // What lies around the box: each edit of the box is one of its own, and ends its redo.
  const [done, undone]: [string[], string[]] = [["shot", "older text"], []];
  onChange.mockImplementation(() => void undone.splice(0));
  // Plays a page with two steps of its own. "older text" is one that changes the text of the box
  // from outside, "shot" one that doesn't touch it; the answer says whether there was a step to
  // take.
  undoBeyond.mockImplementation((direction) => {
    const step = (direction === "undo" ? done : undone).pop();
    if (step) (direction === "undo" ? undone : done).push(step);
    if (step === "older text") editable.show(direction === "undo" ? "" : "a ");
    return step !== undefined;
  });
  showAndEnter("a ");
  const press = async (keys: string) => {
    await userEvent.keyboard(`{Control>}${keys}{/Control}`);
    // The text of the box, then the outer steps that are done: ",shot" is an empty box with one
    // step.
    return [box.textContent, ...done].join();
  };
  await userEvent.keyboard("b");
  // Twice too often, also where nothing is left.
  expect(await press("zzzzz")).toBe("");
  expect([await press("y"), await press("y"), await press("y"), await press("y")]).toEqual([
    ",shot",
    "a ,shot,older text",
    "a b,shot,older text",
    "a b,shot,older text",
  ]);
  // A new edit is all there is to go on from.
  await press("zz");
  // The two undos took "b" and "older text". Typing "c" empties the outer redo through onChange,
  // so the three redos that follow change nothing.
  await userEvent.keyboard("c");
  expect(await press("yyy")).toBe("c,shot");
  onChange.mockReset();
  undoBeyond.mockReset();
});

test("what is cut and pasted keeps its chips and lines", async () => {
  showAndEnter("a\n[pic] b");
  await userEvent.keyboard("{Control>}ax{/Control}");
  expect(value()).toBe("");
  // The arrow puts the caret between the two signs. The "!" typed later shows that it stands
  // behind the pasted text, not at its start.
  await userEvent.keyboard("<>{ArrowLeft}{Control>}v{/Control}");
  expect(value()).toBe("<a\n[pic] b>");
  expect(chips()).toEqual(["pic"]);
  await userEvent.keyboard("!");
  expect(value()).toBe("<a\n[pic] b!>");
  await userEvent.keyboard("{Control>}axv{/Control}");
  expect(value()).toBe("<a\n[pic] b!>");
});

test("what is copied reads as it is shown, for other programs and for boxes that don't know its chips", async () => {
  const field = document.createElement("textarea");
  // A shallow copy has the attributes of the box but none of its content.
  const foreign = box.cloneNode() as HTMLElement;
  document.body.append(field, foreign);
  // It draws everybody as a stranger.
  const other = createEditable(foreign, () => ({ draw: (text) => draw(text), markerOf, nameOf: () => "?", onChange }));
  showAndEnter("[Tom] opens\nthe door");
  await userEvent.keyboard("{Control>}ac{/Control}");
  field.focus();
  await userEvent.keyboard("{Control>}v{/Control}");
  expect(field.value).toBe("Tom opens\nthe door");
  other.show("so ");
  other.focus();
  await userEvent.keyboard("{Control>}v{/Control}");
  // Both boxes report to the same onChange, so this is the value of the other one. The name "Tom"
  // arrives without brackets, as plain text.
  expect(value()).toBe("so Tom opens\nthe door");
  other.dispose();
  field.remove();
  foreign.remove();
});

test("text is dragged to another place even where the page around the box takes what is dropped", async () => {
  const refuse = (event: Event) => event.preventDefault();
  for (const type of ["dragover", "drop"]) document.body.addEventListener(type, refuse);
  // A fixed size makes the positions below hold: 10 pixels in lies on the chip, 300 is well behind
  // the last letter.
  box.style.font = "20px monospace";
  showAndEnter("[pic] one two");
  // From child 0 to child 1 of the box, which is the chip and nothing else.
  getSelection()?.setBaseAndExtent(box, 0, box, 1);
  await userEvent.dragAndDrop(box, box, { sourcePosition: { x: 10, y: 10 }, targetPosition: { x: 300, y: 10 } });
  // Polled, because the drop may be handled after the call has returned. No blank is added to a
  // chip that is dragged.
  await expect.poll(value).toBe(" one two[pic]");
  expect(chips()).toEqual(["pic"]);
  for (const type of ["dragover", "drop"]) document.body.removeEventListener(type, refuse);
});

test("a value from outside is drawn unless the user just typed it or the box keeps its own", async () => {
  showAndEnter("ab");
  // The doubled bracket is how userEvent types a single "[", so the box holds "ab[pic]" as plain
  // letters. Showing that same value leaves them as they are, and no chip appears.
  await userEvent.keyboard("[[pic]");
  editable.show("ab[pic]");
  expect(chips()).toEqual([]);
  editable.show("new [pic]");
  expect(chips()).toEqual(["pic"]);
  keepsFocused = true;
  editable.show("other");
  expect(chips()).toEqual(["pic"]);
  // Without the focus keepsFocused no longer holds, and the value refused just before is drawn.
  box.blur();
  editable.show("other");
  expect(box.textContent).toBe("other");
});

test("a word that becomes a chip while the caret stands in it has the caret behind it", async () => {
  editable.show("pic at night");
  // The caret stands behind "pi". In the new value that offset falls inside the marker: findPlace
  // counts 2 - 5 = -3 over the chip and raises it to 0 in the text after it.
  editable.focus(2);
  editable.show("[pic] at night");
  await userEvent.keyboard("!");
  expect(value()).toBe("[pic]! at night");
});

test("keys of an input method do nothing but write, and no key reaches the page but an Escape that is left", async () => {
  const onPage = vi.fn();
  addEventListener("keydown", onPage);
  showAndEnter("[pic]");
  // The browser does no editing for events made by a script, so whatever changes is the work of
  // the box's own key handler.
  const key = (init: KeyboardEventInit) => box.dispatchEvent(new KeyboardEvent("keydown", { bubbles: true, ...init }));
  key({ key: "Backspace", isComposing: true });
  // Browsers report the key code 229 for a key that an input method is handling, even where
  // isComposing isn't set.
  key({ key: "Backspace", keyCode: 229 });
  expect(chips()).toEqual(["pic"]);
  key({ key: "Backspace" });
  expect(value()).toBe("");
  key({ key: "Escape", isComposing: true });
  expect(onPage).not.toHaveBeenCalled();
  key({ key: "Escape" });
  expect(onPage).toHaveBeenCalledOnce();
  removeEventListener("keydown", onPage);
});
