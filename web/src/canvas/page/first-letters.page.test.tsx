/*
 * Runs a real canvas in a browser and checks where keys go once a node is selected: letters into
 * its prompt or text, other keys to the canvas, a button or a player. The tests put nodes on the
 * page with show(), act by clicks, keys or protocol commands, and mostly read the outcome from the
 * board. They share the variables canvas and stop, which show() fills and afterEach clears up.
 * Focus moves in timers, so settled() often stands between an action and the keys that follow.
 */
import type {} from "@vitest/browser-playwright";
import { StrictMode } from "react";
import { afterEach, beforeAll, beforeEach, expect, inject, test } from "vitest";
import { cdp, page, userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import { normalizeChannel } from "../../generation/config/channels.ts";
import { registerBuiltinNodeTypes } from "../../project/model/builtin-node-types.ts";
import type { NodeContext } from "../../project/model/node-context.ts";
import { registerNodeTypes, unregisterNodeTypes } from "../../project/model/node-registry.ts";
import type { CanvasNode, NodeMetadata } from "../../types/canvas.ts";
import { Notices, notify } from "../../ui/controls/notify.tsx";
import { setUiLanguage } from "../../ui/i18n/runtime.ts";
import { NodeFrame } from "../nodes/node-frame.tsx";
import { createBoard } from "../open/board.ts";
import { CanvasContext } from "../open/canvas-context.ts";
import { type OpenCanvas, openCanvas } from "../open/open-canvas.ts";
import { CanvasSurface } from "../surface/canvas-surface.tsx";
import { NodeControls } from "./node-controls.tsx";
import { listenToKeys } from "./shortcuts.ts";
import "../../app/styles.css";

const PIXEL = "data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7";
/**
 * The id is made of type and x, so two nodes of one type need different x values. With a width of
 * 300 the places used here, 0, 300 and 650, lie side by side in the 1000 pixels of the viewport
 * without overlapping.
 */
const node = (type: string, metadata: NodeMetadata = {}, x = 300): CanvasNode => ({
  ...{ id: `${type}${x}`, type, title: type, position: { x, y: 100 }, width: 300, height: 200, metadata },
});

/** As plug-ins have them: one that is written in its node, and one with the panel of all pictures. */
const Note = ({ ctx: { node, updateMetadata } }: { ctx: NodeContext }) =>
  node.metadata.editing ? (
    <textarea
      aria-label="note"
      value={`${node.metadata.content ?? ""}`}
      onChange={({ target }) => updateMetadata({ content: target.value })}
    />
  ) : (
    <p>{node.metadata.content}</p>
  );
const Film = ({ ctx: { node } }: { ctx: NodeContext }) => (
  // biome-ignore lint/a11y/useMediaCaption: nobody speaks in it.
  <video controls data-canvas-media aria-label="film" className="size-full" src={`${node.metadata.content}`} />
);
/**
 * Only the registration asks for a size; nodes made by node() bring their own 300 by 200.
 */
const size = { width: 1, height: 1 };

let canvas: OpenCanvas;
/**
 * Does nothing at first, so afterEach can call it even if show() failed before the keys were
 * connected.
 */
let stop = () => {};
async function show(...nodes: CanvasNode[]) {
  await page.viewport(1000, 800);
  const content = { ...createBoard().getState(), nodes };
  canvas = openCanvas({ projectId: "p", canvasId: "c", content, viewport: { x: 0, y: 0, k: 1 } });
  await render(
    <StrictMode>
      <CanvasContext value={canvas}>
        <div style={{ position: "fixed", inset: 0 }}>
          <CanvasSurface Frame={NodeFrame} onDropFiles={() => undefined} />
          <NodeControls />
        </div>
      </CanvasContext>
    </StrictMode>,
  );
  // Waits until the frames of the nodes are in the page, since click() looks its element up at
  // once and doesn't wait for it.
  await expect.poll(() => document.querySelectorAll("[data-node-id]").length).toBe(nodes.length);
  stop = listenToKeys(canvas);
}
const state = () => canvas.board.getState();
const click = ({ id }: CanvasNode) =>
  page
    .elementLocator(document.querySelector(`[data-node-id="${id}"]`) as HTMLElement)
    .click({ position: { x: 20, y: 20 } });
/**
 * Selects without the pointer and leaves the panel closed, whereas click() also opens the panel of
 * a node that has one. Tests choose between the two by the start they need.
 */
const select = (...nodes: CanvasNode[]) =>
  canvas.board.set({ selectedNodeIds: new Set(nodes.map(({ id }) => id)), dialogNodeId: null });
/** A moment in which nothing more comes. */
const settled = () => new Promise((done) => setTimeout(done, 50));
/**
 * Gives the three places where typed words can end up. They are undefined if the node has no such
 * words, or is gone.
 */
const wordsOf = ({ id }: CanvasNode) => {
  const { content, prompt, composerContent } = canvas.board.node(id)?.metadata ?? {};
  return { content, prompt, composerContent };
};

beforeAll(() => {
  setUiLanguage("en-US");
  registerBuiltinNodeTypes();
});
// The types are registered under the name "test", by which afterEach takes them away again. The
// note hides its panel, the picture borrows the one for images, and the film brings neither
// setting.
beforeEach(() =>
  registerNodeTypes(
    [
      { type: "test:note", title: "Note", defaultSize: size, hidePanel: true, Content: Note },
      { type: "test:picture", title: "Picture", defaultSize: size, useBuiltinPanel: { mode: "image" }, Content: Note },
      { type: "test:film", title: "Film", defaultSize: size, Content: Film },
    ],
    "test",
  ),
);
afterEach(() => {
  stop();
  canvas.dispose();
  unregisterNodeTypes("test");
});

// A row gives the type, what the node starts with, and the field in which the letters must arrive.
// The two image rows differ on purpose: without content the words go to prompt, with content to
// composerContent.
test.each([
  ["text", { content: "A bay." }, "composerContent"],
  ["image", { prompt: "A bay." }, "prompt"],
  ["image", { content: PIXEL, composerContent: "A bay." }, "composerContent"],
  ["video", { prompt: "A bay." }, "prompt"],
  ["audio", { prompt: "A bay." }, "prompt"],
  ["file", { prompt: "A bay." }, "prompt"],
  ["config", { composerContent: "A bay." }, "composerContent"],
  ["3d", { prompt: "A bay." }, "prompt"],
  ["test:picture", { prompt: "A bay." }, "prompt"],
] as const)("letters after a click on a node write at the end of its prompt: %s %o", async (type, metadata, field) => {
  const one = node(type, metadata);
  await show(one);
  await click(one);
  // The space comes before any field is open and must leave no trace. "We see" less two Backspaces
  // is "We s", so "A bay." becomes "A bay.We s". The single node left at the end shows that the
  // Backspaces deleted letters and not the node.
  await userEvent.keyboard(" We see{Backspace}{Backspace}");
  // Widened because the text row starts without the field that it checks; its prompt must be just
  // "We s".
  const before: NodeMetadata = metadata;
  expect(wordsOf(one)[field]).toBe(`${before[field] ?? ""}We s`);
  expect(state().nodes).toHaveLength(1);
});

test("without a panel they write in the text of a node, and else in the prompt that opens", async () => {
  const [text, picture, note] = [
    node("text", { content: "A bay" }),
    node("image", {}, 0),
    node("test:note", { content: "A" }, 650),
  ];
  await show(text, picture, note);
  // The same letters reach three different ends: a text node and the note take them in their
  // content, the picture in a prompt that was empty before.
  for (const [one, field, words] of [
    [text, "content", "A bay, lit"],
    [picture, "prompt", ", lit"],
    [note, "content", "A, lit"],
  ] as const) {
    select(one);
    await settled();
    await userEvent.keyboard(", lit");
    expect(wordsOf(one)[field]).toBe(words);
    // Leaves the field that the letters have opened, so that the next node doesn't start with the
    // focus still in it.
    await userEvent.keyboard("{Escape}");
  }
});

test("an input method begins with the first key, and its word stands in the prompt", async () => {
  const [one, text] = [node("image", { prompt: "A bay" }), node("text", {}, 650)];
  await show(one, text);
  await click(one);
  await settled();
  // Sent through the browser's protocol, as plain key presses can't produce the unfinished word of
  // an input method.
  for (const text of ["n", "ni"]) {
    await cdp().send("Input.imeSetComposition", { text, selectionStart: text.length, selectionEnd: text.length });
  }
  // The unfinished word is still in the catcher, the element with the role application, and not
  // yet in the prompt.
  await expect.element(page.getByRole("application")).toHaveTextContent("ni");
  // As a Mac tells of a key that the input method takes.
  const backspace = { key: "Backspace", code: "Backspace", windowsVirtualKeyCode: 229 };
  // This key belongs to the input method. If the canvas took it for its own, the node would be
  // deleted and its prompt would no longer read "A bay".
  await cdp().send("Input.dispatchKeyEvent", { type: "rawKeyDown", ...backspace });
  expect(wordsOf(one).prompt).toBe("A bay");
  // The first insertion ends the word and opens the real field with it. The second goes straight
  // into that field, so the two characters must follow each other with none lost or doubled.
  await cdp().send("Input.insertText", { text: "你" });
  await expect.element(page.getByRole("textbox")).toHaveFocus();
  await cdp().send("Input.insertText", { text: "好" });
  expect(wordsOf(one).prompt).toBe("A bay你好");

  // Also after a press in its toolbar.
  select(text);
  await page.getByRole("button", { name: "Increase font size" }).click();
  await settled();
  // The press on the toolbar moved the focus to a button. A composition can only begin here if the
  // catcher has taken the focus back.
  await cdp().send("Input.imeSetComposition", { text: "hao", selectionStart: 3, selectionEnd: 3 });
  await cdp().send("Input.insertText", { text: "好" });
  await expect.poll(() => wordsOf(text).content).toBe("好");
});

test("a button that was clicked is pressed again by Enter, and Tab goes on from there", async () => {
  const text = node("text", { fontSize: 14 });
  await show(text);
  select(text);
  const button = (name: string) => page.getByRole("button", { name });
  await button("Decrease font size").click();
  await settled();
  await userEvent.keyboard("{Enter}");
  // The click makes 12 out of 14, and Enter presses the same button again, which makes 10. If
  // Enter were lost, 12 would remain.
  expect(canvas.board.node(text.id)?.metadata.fontSize).toBe(10);
  // The size is already at its lower limit of 10. This click is only there to make the button the
  // last thing pressed, from which Tab goes on to its neighbour.
  await button("Decrease font size").click();
  await settled();
  await userEvent.keyboard("{Tab}");
  await expect.element(button("Increase font size")).toHaveFocus();
});

test("who opens a dialog or a menu by keys goes on from its button", async () => {
  const text = node("text");
  await show(text);
  select(text);
  for (const name of ["View node information", "Add node"]) {
    const button = page.getByRole("button", { name });
    await expect.element(button).toBeVisible();
    // Focused without a pointer, so the focus must come back to this button and not go to the
    // catcher.
    (button.element() as HTMLElement).focus();
    await userEvent.keyboard("{Enter}");
    const layer = page.getByRole("dialog").or(page.getByRole("menu"));
    await expect.element(layer).toBeVisible();
    await userEvent.keyboard("{Escape}");
    await expect.element(layer).not.toBeInTheDocument();
    // Gives a late timer the chance to move the focus away; checked at once, the button might have
    // it only for a moment.
    await settled();
    await expect.element(button).toHaveFocus();
  }
});

test("all other keys are still the canvas's", async () => {
  const [one, other] = [node("image", { prompt: "A bay" }), node("image", {}, 650)];
  await show(one, other);
  await click(one);
  await settled();
  // Named keys, a lone space and letters with Alt or Control aren't typing, so none of them may
  // reach the prompt.
  await userEvent.keyboard("{Enter}{ArrowLeft}{Home} {Alt>}x{/Alt}{Control>}b{/Control}");
  expect(wordsOf(one).prompt).toBe("A bay");
  await userEvent.keyboard("{Tab}");
  // Tab must lead into the controls of the clicked node and not to the start of the page.
  expect(document.activeElement?.closest<HTMLElement>("[data-node-id]")?.dataset.nodeId).toBe(one.id);
  await click(one);
  await settled();
  await userEvent.keyboard("{Control>}cv{/Control}");
  // Copy and paste still work on the selected node: the copy is added at the end with its own
  // title. The undo that follows takes away just that one.
  await expect.poll(() => state().nodes.map(({ title }) => title)).toEqual(["image", "image", "image Copy"]);
  await userEvent.keyboard("{Control>}z{/Control}");
  expect(state().nodes).toHaveLength(2);
  await click(one);
  await settled();
  await userEvent.keyboard("{Delete}");
  expect(state().nodes).toEqual([other]);
  await click(other);
  await settled();
  // Control and A selects the nodes, not the words of a field, so Backspace empties the canvas.
  await userEvent.keyboard("{Control>}a{/Control}{Backspace}");
  expect(state().nodes).toEqual([]);
});

test("a long text that was clicked is scrolled by keys, and hears none that follow a press beside the canvas", async () => {
  // 99 lines are far more than a node 200 high can show, so there is something to scroll.
  const text = node("text", { content: "A bay.\n".repeat(99) });
  await show(text);
  await click(text);
  await settled();
  await userEvent.keyboard("{PageDown}");
  await expect.poll(() => document.querySelector("[data-canvas-scroll]")?.scrollTop).toBeGreaterThan(0);

  // Stands outside the canvas. A button, plain words and the close button of a notice are tried in
  // turn, because a press leaves the focus in a different state on each.
  const aside = document.createElement("aside");
  aside.style.position = "fixed";
  aside.innerHTML = "<button>Settings</button><p>Answer</p>";
  document.body.append(aside);
  await render(<Notices />);
  notify("error", "Not saved", { duration: 0 });
  const close = page.getByRole("button", { name: "Close toast" });
  for (const place of [page.getByText("Settings"), page.getByText("Answer"), close]) {
    await click(text);
    await settled();
    await place.click();
    await settled();
    // If the canvas still listened, "yes" would change the text or Delete would remove the node.
    // The check after the loop expects the node untouched and its panel still open.
    await userEvent.keyboard("yes{Delete}");
  }
  expect(state()).toMatchObject({ nodes: [text], dialogNodeId: text.id });
  // What loses nothing is still done.
  canvas.board.edit({ nodes: [{ ...text, width: 500 }] });
  // Undo is let through although the last press was beside the canvas: the width goes back from
  // 500 to 300.
  await userEvent.keyboard("{Control>}z{/Control}");
  expect(state().nodes).toEqual([text]);
  aside.remove();
  // A press on the node gives the canvas its keys back, so the same Delete now removes it.
  await click(text);
  await settled();
  await userEvent.keyboard("{Delete}");
  expect(state().nodes).toEqual([]);
});

test("a canvas that was left isn't kept in memory", async () => {
  await show(node("text"));
  // A weak reference, since an ordinary one would itself keep the element in memory.
  const catcher = new WeakRef(document.querySelector("[role=application]") as Element);
  stop();
  // The old function can hold the catcher through what it closes over, so the variable has to let
  // go of it too. afterEach then calls one that does nothing.
  stop = () => {};
  await cdp().send("HeapProfiler.collectGarbage");
  expect(catcher.deref()).toBeUndefined();
});

test("with several nodes, while references are chosen and beneath an editor letters do nothing", async () => {
  const [one, other] = [node("image", { content: PIXEL }), node("text", { content: "x" }, 650)];
  await show(one, other);
  // Two nodes are selected, so there is no single one that the letter could be meant for. The next
  // two steps select one node but set something else that must hold the letters back.
  select(one, other);
  await settled();
  await userEvent.keyboard("a");
  select(one);
  canvas.board.set({ referenceTargetId: one.id });
  await settled();
  await userEvent.keyboard("b");
  canvas.board.set({ referenceTargetId: null, editor: { kind: "info", nodeId: one.id } });
  await expect.element(page.getByRole("dialog")).toBeVisible();
  await userEvent.keyboard("c");
  canvas.board.set({ editor: null });
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument();
  // Checked once for the three letters. An image with content would have taken them in
  // composerContent, the text in content.
  expect([wordsOf(one).composerContent, wordsOf(other).content]).toEqual([undefined, "x"]);
  expect(state()).toMatchObject({ dialogNodeId: null, editedTextId: null });
});

test("a text isn't opened while it is written, nor by itself when it is done", async () => {
  const waiting = node("text", {
    status: "loading",
    content: "Once",
    texts: [{ id: "a", status: "loading", content: "Once" }],
  });
  await show(waiting);
  const field = page.getByRole("textbox", { name: "text", exact: true });
  const frame = page.elementLocator(document.querySelector("[data-node-id]") as HTMLElement);
  // Tried by double click and by a letter, the two ways to open a text; neither may work while the
  // status is loading.
  await frame.dblClick();
  select(waiting);
  await settled();
  await userEvent.keyboard("a");
  expect(field.query()).toBeNull();

  const done = { status: "success" as const, content: "Once upon" };
  // Settled as a result of generation would be, with the node still selected. The field must stay
  // closed until the next letter, which then goes on at the end of the new text.
  canvas.board.settle({ nodes: [{ ...waiting, metadata: { ...done, texts: [{ id: "a", ...done }] } }] });
  await expect.element(page.getByText("Once upon")).toBeVisible();
  expect(field.query()).toBeNull();
  await userEvent.keyboard("!");
  expect(wordsOf(waiting).content).toBe("Once upon!");

  // Somebody has it written anew meanwhile.
  canvas.board.settle({ nodes: [waiting] });
  // The letter had opened the field. Loading again must close it, and the second result mustn't
  // bring it back; only the double click does.
  await expect.element(field).not.toBeInTheDocument();
  canvas.board.settle({ nodes: [{ ...waiting, metadata: done }] });
  await expect.element(page.getByText("Once upon")).toBeVisible();
  expect(field.query()).toBeNull();
  await frame.dblClick();
  await expect.element(field).toHaveFocus();
});

test("a film that was clicked keeps its player's keys, and letters write in its prompt", async () => {
  // Only in a whole file can it be moved.
  const file = await fetch(`${inject("standIns")}/media/film.mp4`);
  const src = URL.createObjectURL(await file.blob());
  const film = node("test:film", { content: src });
  await show(film);
  const player = page.getByLabelText("film", { exact: true }).element() as HTMLVideoElement;
  await expect.poll(() => player.readyState).toBeGreaterThan(0);
  // On a busy machine it would end between a key and the look at it.
  player.playbackRate = 0.1;
  await click(film);
  // The browser waits whether another click makes it a double one.
  await expect.poll(() => player.paused).toBe(false);
  // The focus is on the catcher, not on the video, so this works only if the key is passed on to
  // the player. Enter then starts it again in the same way.
  await userEvent.keyboard(" ");
  await expect.poll(() => player.paused).toBe(true);
  await userEvent.keyboard("{Enter}");
  await expect.poll(() => player.paused).toBe(false);
  player.pause();
  await userEvent.keyboard("{End}");
  expect(player.currentTime).toBe(player.duration);
  await userEvent.keyboard("{Home}{ArrowRight}{ArrowDown}");
  // Home goes to the start, ArrowRight moves on by about a hundredth of the length, and ArrowDown
  // lowers the volume from 1 to 0.95.
  expect([player.currentTime / player.duration, player.volume]).toEqual([expect.closeTo(0.01), expect.closeTo(0.95)]);
  await player.requestFullscreen();
  // In full screen the player itself needs the focus, as nothing outside of it gets keys.
  await expect.element(page.getByLabelText("film", { exact: true })).toHaveFocus();
  await document.exitFullscreen();
  await userEvent.keyboard("a bay");
  expect(wordsOf(film).prompt).toBe("a bay");
});

test("who chooses a model with the mouse types on in the prompt of its node, and with the keys goes on from there", async () => {
  const { config } = useAiConfigStore.getState();
  const models = ["one", "two"].map((name) => ({ name, capability: "image" as const }));
  // The channel c with the models one and two gives the values "c::one" and "c::two" that the
  // nodes hold.
  useAiConfigStore.setState({ config: { ...config, channels: [normalizeChannel({ id: "c", models })] } });
  const [picture, recipe] = [
    node("image", { model: "c::one", prompt: "A bay" }),
    node("config", { model: "c::one" }, 0),
  ];
  await show(picture, recipe);
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  const choose = async (nodeId: string, name: string) => {
    const frame = page.elementLocator(document.querySelector(`[data-node-id="${nodeId}"]`) as HTMLElement);
    // Matches whichever model is chosen at the moment, so the helper works before and after a
    // change. It searches within one frame because both nodes have such a button.
    await frame.getByRole("button", { name: /^(one|two)$/ }).click();
    await page
      .getByRole("dialog")
      .getByText(new RegExp(`^${name}`))
      .click();
    await settled();
  };
  await click(picture);
  await choose(picture.id, "two");
  await userEvent.keyboard(", lit");
  expect(canvas.board.node(picture.id)?.metadata).toMatchObject({ model: "c::two", prompt: "A bay, lit" });

  // First without a panel, then with the one that the letters have opened.
  await choose(recipe.id, "two");
  await userEvent.keyboard("A fox");
  await choose(recipe.id, "one");
  await userEvent.keyboard(" in snow");
  // The space before "in" is kept, as the field was already open when the second model was chosen.
  expect(canvas.board.node(recipe.id)?.metadata).toMatchObject({ model: "c::one", composerContent: "A fox in snow" });

  // By now the picture has model two, so this name finds the button of the recipe. After the
  // choice by keys both nodes have two, hence first() below.
  await button("one").click();
  await userEvent.keyboard("two{Enter}");
  await expect.element(button("two").first()).toHaveFocus();
  // The store outlives the test, so the earlier config is put back.
  useAiConfigStore.setState({ config });
});
