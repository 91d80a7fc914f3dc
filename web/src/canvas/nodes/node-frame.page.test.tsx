/*
 * Drives node frames in a browser page and checks what clicks, keys and drags leave on the board,
 * in the camera and on the screen. `show` opens a canvas on the given nodes and mounts the surface
 * with its controls; the tests then act through the page and read back through `state`, `metadata`
 * and `frame`. They share one `canvas`, which `show` replaces and `afterEach` disposes of. It
 * starts at the origin with a zoom of 1, where board and window coordinates are the same, and many
 * expected numbers rest on that. Types and key listeners that a test adds it removes at its end.
 */
import { afterEach, beforeAll, expect, inject, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { emptyPdf } from "../../../../tests/support/pdf.ts";
import { useAssetLibraryStore } from "../../generation/library/asset-library-store.ts";
import { registerBuiltinNodeTypes } from "../../project/model/builtin-node-types.ts";
import type { NodeContext } from "../../project/model/node-context.ts";
import { registerNodeTypes, unregisterNodeTypes } from "../../project/model/node-registry.ts";
import { resizeAboutCentre } from "../../project/model/node-size.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import type { CanvasNode, Connection, NodeMetadata, Point } from "../../types/canvas.ts";
import { takeDoubleClicksForOne } from "../../ui/controls/double-click.ts";
import { setUiLanguage } from "../../ui/i18n/runtime.ts";
import { writeText } from "../open/actions/change-node.ts";
import { focusNode } from "../open/actions/focus-node.ts";
import { createBoard } from "../open/board.ts";
import { CanvasContext } from "../open/canvas-context.ts";
import { type OpenCanvas, openCanvas } from "../open/open-canvas.ts";
import { revealNodes, revealResult } from "../open/view/reveal-panel.ts";
import { NodeControls } from "../page/node-controls.tsx";
import { listenToKeys } from "../page/shortcuts.ts";
import { CanvasSurface } from "../surface/canvas-surface.tsx";
import { NodeFrame } from "./node-frame.tsx";
import "../../app/styles.css";

const PIXEL = "data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7";
/**
 * Measures 300 by 200 and starts at y 150, so `node("t", "text", 100)` covers 100 to 400 across
 * and 150 to 350 down. The id is the title too, and by that title the tests find a node's toolbar
 * and text field.
 */
const node = (id: string, type: string, x: number, metadata: NodeMetadata = {}): CanvasNode => ({
  id,
  type,
  title: id,
  position: { x, y: 150 },
  width: 300,
  height: 200,
  metadata,
});

let canvas: OpenCanvas;
async function show(nodes: CanvasNode[], connections: Connection[] = []) {
  await page.viewport(1000, 800);
  canvas = openCanvas({
    projectId: "p",
    canvasId: "c",
    content: { ...createBoard().getState(), nodes, connections },
    viewport: { x: 0, y: 0, k: 1 },
  });
  await render(
    <CanvasContext value={canvas}>
      <div style={{ position: "fixed", inset: 0 }}>
        <CanvasSurface Frame={NodeFrame} onDropFiles={() => undefined} />
        <NodeControls />
      </div>
    </CanvasContext>,
  );
  // Holds the test back until there is a frame for each given node, since `frame` looks its
  // element up just once and doesn't wait.
  await expect.poll(() => document.querySelectorAll("[data-node-id]").length).toBe(nodes.length);
}
const OwnPage = () => <iframe title="page" srcDoc="<p>" className="size-full" />;
const onOwnClick = vi.fn();
/**
 * Takes the pointer over the whole body, so any press that gets through to it is counted by
 * `onOwnClick`.
 */
const OwnButton = () => (
  <button type="button" aria-label="own" className="pointer-events-auto size-full" onClick={onOwnClick} />
);
const OwnControl = () => <input data-canvas-no-zoom aria-label="own" />;
// biome-ignore lint/a11y/useMediaCaption: it plays nothing.
const Player = () => <video controls data-canvas-media aria-label="player" className="node-face" />;
/**
 * Reads its neighbours while it is drawn and subscribes to nothing, so it can show a change only
 * when it is given a new `ctx`.
 */
const Reader = ({ ctx }: { ctx: NodeContext }) => (
  <p>got {ctx.getUpstream().map(({ metadata }) => metadata.content)}</p>
);
const state = () => canvas.board.getState();
const frame = (id: string) => page.elementLocator(document.querySelector(`[data-node-id="${id}"]`) as HTMLElement);
const metadata = (id: string) => canvas.board.node(id)?.metadata;

beforeAll(() => {
  setUiLanguage("en-US");
  registerBuiltinNodeTypes();
});
afterEach(() => canvas.dispose());

test("text is edited in its node, and a mention writes the label of a connected node", async () => {
  await show(
    [node("t", "text", 100), node("harbour", "image", 500, { content: PIXEL, status: "success" })],
    [{ id: "l", fromNodeId: "harbour", toNodeId: "t" }],
  );
  await frame("t").dblClick();
  const field = page.getByRole("textbox", { name: "t", exact: true });
  await expect.element(field).toHaveFocus();
  await userEvent.keyboard("a@b like @");
  await expect.element(page.getByRole("dialog", { name: "mention candidates" })).toBeVisible();
  // The first @ follows a letter and stays plain text; the second, after a blank, opened the list.
  // Enter puts `Image 1` and a blank in its place, which is why `now` needs no blank of its own to
  // give `a@b like Image 1 now`.
  await userEvent.keyboard("{Enter}now{Escape}");
  expect(metadata("t")?.content).toBe("a@b like Image 1 now");
  await expect.element(field).not.toBeInTheDocument();
  // The keys belonged to the text.
  expect(state().nodes).toHaveLength(2);
});

test("an input method's Enter chooses no candidate", async () => {
  await show([node("t", "text", 100, { content: "x" })]);
  await frame("t").dblClick();
  await userEvent.keyboard(" @");
  await expect.element(page.getByRole("dialog", { name: "mention candidates" })).toBeVisible();
  // `isComposing` marks an Enter that belongs to the input method. The list must leave it alone in
  // both ways: its default isn't prevented, and the @ stays where it was.
  const composing = new KeyboardEvent("keydown", { key: "Enter", isComposing: true, bubbles: true, cancelable: true });
  page.getByRole("textbox", { name: "t", exact: true }).element().dispatchEvent(composing);
  expect([composing.defaultPrevented, metadata("t")?.content]).toEqual([false, "x @"]);
});

test("a text that arrives after a double click on its waiting node opens no editor", async () => {
  await show([node("t", "text", 100, { status: "loading" })]);
  // There is no text to edit yet while the node is loading. The double click must be dropped, not
  // kept until the text arrives.
  await frame("t").dblClick();
  canvas.board.settle({ nodes: [node("t", "text", 100, { status: "success", content: "arrived" })] });
  await expect.element(page.getByText("arrived")).toBeVisible();
  expect(page.getByRole("textbox", { name: "t", exact: true }).query()).toBeNull();
});

test("a panel that opens below the window comes into view, but never under the second press of a double click", async () => {
  await show([node("p", "image", 300), node("t", "text", 650, { content: "x" })]);
  // A surface that has just got its size brings an open panel into view by itself.
  await new Promise((done) => setTimeout(done, 400));
  // Puts the node `p` at 550 to 750 in a window 800 high, so that the panel below it has no room
  // until the view moves up.
  canvas.camera.set({ x: 0, y: 400, k: 1 });
  const [released, moved]: [number[], number[]] = [[], []];
  // Listens on the window in the capture phase, where no handler further down can stop the event
  // first. `once` leaves the later clicks of this test out.
  addEventListener("pointerup", () => released.push(performance.now()), { capture: true, once: true });
  // Setting the view to 400 doesn't count, only a move up from there does. The first one has to
  // come more than 490 ms after the release, which leaves the time for a second press.
  canvas.camera.subscribe(({ y }) => y < 400 && moved.push(performance.now()));
  await frame("p").click();
  expect(state().dialogNodeId).toBe("p");
  await expect.poll(() => canvas.camera.get().y).toBeLessThan(300);
  // The camera tells its listeners with the next frame.
  await expect.poll(() => (moved[0] ?? 0) - (released[0] ?? 0)).toBeGreaterThan(490);
  const generate = page.getByRole("button", { name: "Generate", exact: true });
  // The lowest 84 px of the window have to stay free, so the button must end above 716.
  await expect.poll(() => generate.element().getBoundingClientRect().bottom).toBeLessThan(800 - 84);

  canvas.camera.set({ x: 0, y: 400, k: 1 });
  await frame("t").dblClick();
  await expect.element(page.getByRole("textbox", { name: "t", exact: true })).toHaveFocus();
  // Well over the delay that a single click has, so a move that was only late would show up here.
  await new Promise((done) => setTimeout(done, 900));
  expect(canvas.camera.get().y).toBe(400);

  // It comes once the text is left.
  await userEvent.keyboard("{Escape}");
  await expect.poll(() => canvas.camera.get().y).toBeLessThan(300);

  // What lies over the canvas at first holds the panel up.
  canvas.camera.set({ x: 0, y: 400, k: 1 });
  await frame("p").click();
  canvas.board.set({ editor: { kind: "preview", nodeId: "p" } });
  await new Promise((done) => setTimeout(done, 900));
  expect(canvas.camera.get().y).toBe(400);
  // Closing the editor lets the panel come into view. The change of size right after it must not
  // cancel that move.
  canvas.board.set({ editor: null });
  // Its picture arrives just then.
  canvas.board.settle(({ nodes }) => ({
    nodes: nodes.map((one) => resizeAboutCentre(one, { width: 200, height: 200 })),
  }));
  await expect.poll(() => canvas.camera.get().y).toBeLessThan(300);
});

test("a result out of sight comes into view as far as its source's panel stays whole", async () => {
  await show([node("p", "image", 400)]);
  const results = [node("near", "image", 900), node("partly", "image", 1100), node("far", "image", 4000)];
  canvas.board.settle(({ nodes }) => ({ nodes: [...nodes, ...results] }));
  canvas.board.set({ selectedNodeIds: new Set(["p"]), dialogNodeId: "p" });
  await expect.element(page.getByText("References")).toBeVisible();
  // The surface has just got its size, and the panel comes into view.
  await new Promise((done) => setTimeout(done, 900));
  const left = () => frame("p").element().querySelector(".node-panel")?.getBoundingClientRect().left;
  const before = canvas.camera.get();
  // Source and result are the same node here. The next expectation counts from `before`, so this
  // call must not shift the view sideways.
  revealResult(canvas, "p", "p");
  revealResult(canvas, "p", "near");
  // `near` ends at 1200, and the window at 1000 less a margin of 16, which is 984. The view
  // therefore goes 216 to the left, and the panel, 600 wide and centred below `p`, comes from 250
  // to 34.
  await expect.poll(() => canvas.camera.get().x).toBe(before.x - 216);
  expect(left()).toBeGreaterThan(16);
  // Lets the move come to rest, so that the next one starts from its end.
  await new Promise((done) => setTimeout(done, 300));
  revealResult(canvas, "p", "partly");
  // `partly` ends at 1400 and would need a shift of 416, which would put the panel's left edge at
  // 250 - 416 = -166. The view stops where that edge reaches the margin of 16, and the result is
  // seen in part.
  await expect.poll(left).toBe(16);
  await new Promise((done) => setTimeout(done, 300));
  revealResult(canvas, "p", "far");
  // No part of `far` could be seen beside a whole panel, so the panel is given up and the result
  // shown in full: its right edge at 4300 goes to 984, which makes x -3316.
  await expect.poll(() => canvas.camera.get().x).toBe(1000 - 16 - 4300);
});

test("an open panel has the same size and place below its node at every zoom, and lies on top of all nodes", async () => {
  const picture = { status: "success" as const, content: PIXEL, naturalWidth: 1, naturalHeight: 1, bytes: 1 };
  const images = ["a", "b", "c"].map((id) => ({ ...picture, id, mimeType: "" }));
  const [stack, later] = [node("stack", "image", 250, { ...picture, images }), node("later", "text", 320)];
  await show([
    node("p", "image", 300),
    { ...stack, position: { x: 250, y: 360 } },
    { ...later, position: { x: 320, y: 360 } },
  ]);
  // Gives the other nodes what could raise them above the panel: `later` is selected and `stack`
  // is expanded. Both begin 10 below `p`, right where its panel opens.
  canvas.board.set({
    selectedNodeIds: new Set(["later"]),
    dialogNodeId: "p",
    expandedBatchNodeIds: new Set(["stack"]),
  });
  const panel = page.elementLocator(document.body).getByText("References");
  await expect.element(panel).toBeVisible();
  for (const k of [0.06, 0.41, 1, 3.24]) {
    // Keeps the middle of the lower edge of `p`, (450, 350) on the board, at (500, 200) in the
    // window. For a zoom of 0.41 this gives x = 315.5 and y = 56.5, and 315.5 + 450 * 0.41 is 500
    // again.
    canvas.camera.set({ x: 500 - 450 * k, y: 200 - 350 * k, k });
    // Listeners otherwise hear of the camera with the next frame, and the boxes would be measured
    // at the zoom before.
    canvas.camera.flush();
    const box = panel.element().closest(".node-panel") as HTMLElement;
    const { x, y, width, height } = box.getBoundingClientRect();
    // A panel 600 wide around 500 starts at 200, and 216 leaves 16 below the node. `offsetHeight`
    // knows nothing of transforms, so a panel that was scaled with the canvas would differ from it
    // in height.
    expect([x, y, width, height].map(Math.round), `${k}`).toEqual([200, 216, 600, box.offsetHeight]);
    // Asks the page what is on top at five places across the panel, 40 px below its upper edge; a
    // node lying over it would be found instead.
    const points = [20, 150, 300, 450, 580].map((dx) => document.elementFromPoint(x + dx, y + 40));
    expect(
      points.map((element) => box.contains(element)),
      `${k}`,
    ).not.toContain(false);
  }
});

test("a node that was brought into view has its toolbar above its title, and one out of view has none", async () => {
  await show([node("t", "text", 300)]);
  canvas.board.set({ selectedNodeIds: new Set(["t"]) });
  const bar = page.getByRole("toolbar", { name: "t", exact: true });
  await expect.element(bar).toBeVisible();
  const toolbar = bar.element();
  for (const k of [0.4, 1, 2]) {
    // Puts the node above the window at each of these zooms: even at 2 it ends at 350 * 2 - 1000 =
    // -300.
    canvas.camera.set({ x: 0, y: -1000, k });
    canvas.camera.flush();
    expect(getComputedStyle(toolbar).visibility).toBe("hidden");
    revealNodes(canvas, { x: 300, y: 150, width: 300, height: 200 });
    await new Promise((done) => setTimeout(done, 400));
    await expect.element(bar).toBeVisible();
    const title = page.getByTitle("Double-click to rename the node").element();
    // The bar may touch the title but not cover it, at small zooms as well as large ones.
    expect(toolbar.getBoundingClientRect().bottom).toBeLessThanOrEqual(title.getBoundingClientRect().top);
  }
});

test("a double click opens a node whose toolbar comes under the pointer, and presses nothing there", async () => {
  await show([node("t", "text", 300)]);
  canvas.camera.set({ x: 0, y: -250, k: 1 });
  canvas.camera.flush();
  const { x, y, width } = frame("t").element().getBoundingClientRect();
  // The node now reaches from -100 to 100 in the window. The press goes to a height of 36, and
  // since a click position counts from the frame's own corner, 36 turns into 136 there.
  const [middle, top] = [x + width / 2, 36];
  await frame("t").dblClick({ position: { x: width / 2, y: top - y } });
  await expect.element(page.getByRole("textbox", { name: "t", exact: true })).toHaveFocus();
  const bar = page.getByRole("toolbar", { name: "t", exact: true }).element();
  // Shows that the test meets its case: the bar does stand where both presses went, so the second
  // one could have hit a button.
  await expect.poll(() => bar.contains(document.elementFromPoint(middle, top))).toBe(true);
});

test("Space moves the view after a click on the tool's button, and presses it when the keyboard led there", async () => {
  await show([]);
  const tool = () => document.querySelector(".canvas-surface")?.getAttribute("data-tool");
  // The button bears the name of the tool in use and changes to the other one: a click on `Move`
  // leaves `select`, a click on `Select` leaves `pan`.
  await page.getByRole("button", { name: "Move", exact: true }).click();
  // Holds Space down without letting go. The surface pans for as long as that lasts, while the
  // tool on the board stays `select`.
  await userEvent.keyboard("{ >}");
  expect([state().tool, tool()]).toEqual(["select", "pan"]);
  await userEvent.keyboard("{/ }");
  expect([state().tool, tool()]).toEqual(["select", "select"]);
  // Tab and Shift with Tab leave the button and come back to it. The focus is now the keyboard's
  // doing, so Space presses the button instead of moving the view.
  await userEvent.keyboard("{Tab}{Shift>}{Tab}{/Shift} ");
  expect(state().tool).toBe("pan");
  await userEvent.keyboard(" ");
  canvas.dispose();
  await show([]);
  // The tool chosen last holds for a canvas that is opened afterwards as well.
  expect(state().tool).toBe("select");
  await page.getByRole("button", { name: "Select", exact: true }).last().click();
  expect(state().tool).toBe("pan");
});

test("on a narrow stack the count leaves the other buttons their place", async () => {
  const picture = {
    status: "success" as const,
    content: PIXEL,
    naturalWidth: 1,
    naturalHeight: 4,
    bytes: 1,
    mimeType: "",
  };
  const images = ["a", "b", "c"].map((id) => ({ ...picture, id }));
  await show([{ ...node("i", "image", 300, { ...picture, images }), width: 150, height: 600 }]);
  await frame("i").hover();
  const [download, count] = [
    page.getByRole("button", { name: "Download" }),
    page.getByRole("button", { name: "Image group collapsed" }),
  ];
  const [a, b] = [download, count].map((button) => button.element().getBoundingClientRect());
  // The boxes are apart if the download button ends before the count begins, either across or
  // down. The other order, with the count first, would fail.
  expect(a && b && (a.right <= b.left || a.bottom <= b.top)).toBe(true);
});

test("a double click copies, chooses and saves a picture once", async () => {
  // In force for this test only, until `stop`. The counts below rest on it: with two clicks on
  // `Create copy` getting through, there would be a third node.
  const stop = takeDoubleClicksForOne();
  const picture = { status: "success" as const, content: PIXEL, naturalWidth: 300, naturalHeight: 200 };
  const images = ["a", "b"].map((id) => ({ ...picture, bytes: 1, mimeType: "", id }));
  await show([node("i", "image", 100, { ...picture, images, primaryImageId: "a" })]);
  await page.getByRole("button", { name: "Image group collapsed" }).click();
  await page.getByRole("button", { name: "Create copy" }).dblClick();
  expect(state().nodes).toHaveLength(2);
  focusNode(canvas, "i");
  const choose = page.getByRole("button", { name: "Set as primary" });
  // With two pictures just one can be made primary at a time, so the button's name is enough to
  // find it: `a` gives way to `b`, then `b` to `a`.
  for (const chosen of ["b", "a"]) {
    await choose.dblClick();
    expect(metadata("i")?.primaryImageId).toBe(chosen);
  }
  await page.getByRole("button", { name: "Image group expanded" }).click();
  await page.getByRole("button", { name: "Add to My Assets" }).dblClick();
  await expect.poll(() => useAssetLibraryStore.getState().assets.length).toBe(1);
  // The library is a store of the whole page, not of the canvas, so disposing of the canvas
  // wouldn't empty it.
  useAssetLibraryStore.setState({ assets: [] });
  stop();
});

test("the frame of a group keeps a line that can be seen from further away", async () => {
  await show([node("chapter", "group", 100)]);
  const lineAt = (k: number) => {
    canvas.camera.set({ x: 0, y: 0, k });
    const line = document.querySelector(".node-line") as HTMLElement;
    // The border is measured in board units, and times the zoom it gives the pixels on screen. At
    // 0.25 a width of 2 would come to half a pixel, so it has to grow to 4 or more. The poll is
    // returned without its matcher, which the caller adds and awaits.
    return expect.poll(() => Number.parseFloat(getComputedStyle(line).borderTopWidth) * k);
  };
  await lineAt(0.25).toBeGreaterThanOrEqual(1);
  await lineAt(1).toBe(2);
});

test("a title is renamed by a double click; blanks and Escape keep the old one", async () => {
  await show([node("t", "text", 100)]);
  const rename = async (keys: string) => {
    await frame("t").hover();
    await page.getByTitle("Double-click to rename the node").dblClick();
    await userEvent.keyboard(keys);
    return canvas.board.node("t")?.title;
  };
  // Blanks around a name are cut off, and a name of nothing but blanks counts as none. In each
  // case the keys replace the old title as a whole.
  expect(await rename("  Harbour {Enter}")).toBe("Harbour");
  expect(await rename("   {Enter}")).toBe("Harbour");
  expect(await rename("other{Escape}")).toBe("Harbour");
  // The pointer comes to the title without leaving the node.
  const { bottom } = page.getByTitle("Double-click to rename the node").element().getBoundingClientRect();
  expect(bottom).toBeGreaterThanOrEqual(frame("t").element().getBoundingClientRect().top);
});

test("a failed text node says why and offers what can be done", async () => {
  await show([node("t", "text", 300, { status: "error", errorDetails: "HTTP 500" })]);
  await expect.element(frame("t").getByText("HTTP 500")).toBeVisible();
  canvas.board.set({ selectedNodeIds: new Set(["t"]) });
  const bar = page.getByRole("toolbar", { name: "t" });
  await expect.element(bar).toBeVisible();
  // Read in document order, so the list below fixes the place of each button as well as its label.
  const labels = [...bar.element().querySelectorAll("button")].map((button) => button.textContent);
  expect(labels).toEqual(["Info", "Delete", "Retry", "Save asset", "Generate", "Smaller", "Larger"]);
});

test("the toolbar of a picture shows what was chosen", async () => {
  // The chosen tools are kept in `localStorage` and outlive the canvas. They are cleared before
  // the test and after it, so that neither an earlier choice nor this one changes what is offered.
  localStorage.removeItem("canvas-image-quick-tools-v7");
  await show([node("i", "image", 300, { content: PIXEL, status: "success" })]);
  canvas.board.set({ selectedNodeIds: new Set(["i"]) });
  const bar = page.getByRole("toolbar", { name: "i" });
  await bar.getByRole("button", { name: "Configure quick tools" }).click();
  // The two clicks work in opposite directions: this one adds a tool to the bar, the next takes
  // one away. Nothing holds until `Save`.
  await page.getByRole("checkbox", { name: "Lock ratio" }).click();
  await page.getByRole("checkbox", { name: "Delete" }).click();
  await page.getByRole("button", { name: "Save" }).click();
  // The label says what a press will do, not what is the case now, so it changes with
  // `freeResize`.
  await bar.getByRole("button", { name: "Switch to free resizing" }).click();
  expect(metadata("i")?.freeResize).toBe(true);
  await expect.element(bar.getByRole("button", { name: "Switch to proportional scaling" })).toBeVisible();
  expect(bar.getByRole("button", { name: "Remove node" }).query()).toBeNull();
  localStorage.removeItem("canvas-image-quick-tools-v7");
});

test("a node's menu closes when the view moves under it; who goes to another node leaves the open panel", async () => {
  await show([node("a", "text", 100), node("b", "text", 500)]);
  await frame("a").click({ button: "right" });
  await expect.element(page.getByRole("menu")).toBeVisible();
  canvas.camera.set({ x: 0, y: -50, k: 1 });
  await expect.element(page.getByRole("menu")).not.toBeInTheDocument();

  canvas.board.set({ selectedNodeIds: new Set(["a"]), dialogNodeId: "a" });
  // The open panel belongs to `a`. Going to `b` has to close it, not hand it on to `b`.
  focusNode(canvas, "b");
  expect(state().dialogNodeId).toBeNull();
});

test("the canvas has its keys back after a click on one of its bars", async () => {
  await show([node("t", "text", 300)]);
  // `show` doesn't mount the shortcuts. Who starts them must call `stop`, or a later test would
  // have its keys heard by the canvas of this one too.
  const stop = listenToKeys(canvas);
  canvas.board.set({ selectedNodeIds: new Set(["t"]) });
  await page.getByRole("button", { name: "Increase font size" }).click();
  expect(metadata("t")?.fontSize).toBe(16);
  // Reaches the canvas only if the click on the bar didn't keep the keyboard there. The size was
  // never set before, so the undo takes the field away instead of putting a number back.
  await userEvent.keyboard("{Control>}z{/Control}");
  expect(metadata("t")?.fontSize).toBeUndefined();
  stop();
});

test("who leaves a prompt to choose references goes on writing where he was", async () => {
  await show([node("p", "image", 300, { prompt: "see Image 1 here" }), node("sun", "image", 650, { content: PIXEL })]);
  const stop = listenToKeys(canvas);
  await frame("p").click();
  await page.getByRole("textbox").click();
  // Control with End goes to the end of the prompt. Five steps back over ` here` leave the caret
  // right behind `Image 1`.
  await userEvent.keyboard("{Control>}{End}{/Control}{ArrowLeft}{ArrowLeft}{ArrowLeft}{ArrowLeft}{ArrowLeft}");
  await page.getByRole("button", { name: "Select references from canvas" }).click();
  await frame("sun").click();
  await userEvent.keyboard("{Escape}");
  await expect.element(page.getByRole("textbox")).toHaveFocus();
  // The `!` is typed and taken back, so Backspace has to work on the text and not on the node.
  // Then `, lit,` goes in where the caret was left, not at the end.
  await userEvent.keyboard("!{Backspace}, lit,");
  expect(metadata("p")?.prompt).toBe("see Image 1, lit, here");

  // The picture may lie far away.
  await page.getByRole("button", { name: "Select references from canvas" }).click();
  // Moves the prompt's node far above the window, as if a distant picture had been looked for.
  // Leaving the choice has to bring the view back to it.
  canvas.camera.set({ x: 0, y: -3000, k: 1 });
  await userEvent.keyboard("{Escape}");
  await expect.element(page.getByRole("textbox")).toBeInViewport();
  await expect.poll(() => frame("p").element().getBoundingClientRect().top).toBeGreaterThan(0);
  stop();
});

test("the keys belong to a node that was chosen in the toolbar, and to its button when none was", async () => {
  await show([]);
  const stop = listenToKeys(canvas);
  const button = page.getByRole("button", { name: "Add node" });
  const entry = page.getByRole("menuitem", { name: "Text" });
  await button.click();
  await entry.click();
  await expect.element(entry).not.toBeInTheDocument();
  // With the focus back on the button, Space would open the menu again. The keys belong to the new
  // node instead, and Delete removes it.
  await userEvent.keyboard(" {Delete}");
  expect(state().nodes).toEqual([]);
  await expect.element(entry).not.toBeInTheDocument();
  await button.click();
  // Nothing was chosen this time, so the focus returns to the button that opened the menu.
  await userEvent.keyboard("{Escape}");
  await expect.element(button).toHaveFocus();
  stop();
});

test("a film that was clicked can be deleted with the keyboard", async () => {
  const size = { width: 1, height: 1 };
  registerNodeTypes([{ type: "test:film", title: "Film", defaultSize: size, Content: Player }], "test");
  await show([node("film", "test:film", 300)]);
  const stop = listenToKeys(canvas);
  // A click can give a video with controls the focus. The node must be selected all the same, and
  // the Delete that follows must reach the canvas, not end at the player.
  await page.getByLabelText("player").click({ position: { x: 40, y: 40 } });
  await userEvent.keyboard("{Delete}");
  expect(canvas.board.node("film")).toBeUndefined();
  stop();
  unregisterNodeTypes("test");
});

test("a press on a player's own button means its node, and leaves the canvas its keys", async () => {
  const content = `${inject("standIns")}/media/film.mp4`;
  await show([node("t", "text", 100), node("film", "video", 500, { content })]);
  canvas.board.set({ selectedNodeIds: new Set(["t"]) });
  const stop = listenToKeys(canvas);
  const film = page.getByLabelText("film").element() as HTMLVideoElement;
  // Above 0 the browser has read the film's metadata, so a press on play meets a film that can
  // run.
  await expect.poll(() => film.readyState).toBeGreaterThan(0);
  // The browser's own controls are no elements that a query could find, so the play button is hit
  // by its place in the player.
  const play = () => page.elementLocator(film).click({ position: { x: 22, y: 155 } });
  await play();
  await expect.poll(() => film.paused).toBe(false);
  // One press does both: the film runs, and the selection goes from `t` to the film. Delete later
  // removes the film, which shows that the canvas kept its keys.
  expect([...state().selectedNodeIds]).toEqual(["film"]);
  await play();
  await expect.poll(() => film.paused).toBe(true);
  await userEvent.keyboard("{Delete}");
  expect(state().nodes.map(({ id }) => id)).toEqual(["t"]);
  stop();
});

// The last number is the height in the window at which the player has its buttons: 335 is 15 above
// the lower edge of the film's node, 267 is 17 below the middle of the sound's.
test.each([
  ["film", "video", "film.mp4", 335],
  ["sound", "audio", "tone.mp3", 267],
])("a line ends on the buttons of a %s, and the view is moved from there", async (id, type, file, y) => {
  await show([node("t", "text", 100), node(id, type, 500, { content: `${inject("standIns")}/media/${file}` })]);
  const player = page.getByLabelText(id).element() as HTMLMediaElement;
  await expect.poll(() => player.readyState).toBeGreaterThan(0);
  const drag = (sourcePosition: Point, targetPosition: Point) => {
    const surface = page.elementLocator(document.querySelector(".canvas-surface") as HTMLElement);
    return userEvent.dragAndDrop(surface, surface, { sourcePosition, targetPosition });
  };
  await frame("t").hover();
  // Starts in the middle of the right edge of `t`: 100 + 300 across and 150 + 100 down. It ends on
  // the player's buttons, which mustn't swallow the release.
  await drag({ x: 400, y: 250 }, { x: 650, y });
  expect(state()).toMatchObject({ connecting: null, connections: [{ fromNodeId: "t", toNodeId: id }] });

  canvas.board.set({ tool: "select" });
  // With the tool `select` a drag would draw a box. Space and Control each turn it into a move of
  // the view for as long as they are held.
  for (const key of [" ", "Control"]) {
    canvas.camera.set({ x: 0, y: 0, k: 1 });
    await userEvent.keyboard(`{${key}>}`);
    await drag({ x: 650, y }, { x: 700, y });
    await userEvent.keyboard(`{/${key}}`);
    // The drag goes 50 to the right and so does the view. A time of 0 shows that the player
    // neither started nor jumped to another place.
    expect([key, canvas.camera.get(), player.currentTime]).toEqual([key, { x: 50, y: 0, k: 1 }, 0]);
  }
});

test("a box ends where the hand lets go, also over a page that a node shows", async () => {
  const size = { width: 1, height: 1 };
  registerNodeTypes([{ type: "test:page", title: "Page", defaultSize: size, Content: OwnPage }], "test");
  await show([node("page", "test:page", 300)]);
  canvas.board.set({ tool: "select" });
  const surface = page.elementLocator(document.querySelector(".canvas-surface") as HTMLElement);
  // The hand lets go at (450, 250), inside the iframe that fills the node. A page in an iframe
  // takes pointer events for itself, so the release could be missed and the box left open.
  const way = { sourcePosition: { x: 100, y: 500 }, targetPosition: { x: 450, y: 250 } };
  await userEvent.dragAndDrop(surface, surface, way);
  expect([state().boxSelection, [...state().selectedNodeIds]]).toEqual([null, ["page"]]);
  unregisterNodeTypes("test");
});

test("a double click on the canvas makes a film node there, with the keyboard too", async () => {
  await show([node("t", "text", 100)]);
  await page.elementLocator(document.querySelector(".canvas-surface") as HTMLElement).dblClick({
    position: { x: 600, y: 500 },
  });
  await expect.element(page.getByRole("menu")).toBeVisible();
  expect(page.getByRole("menuitem", { name: "File" }).query()).toBeNull();
  // A letter moves the focus to the entry that begins with it, and Enter then takes that entry.
  await userEvent.keyboard("V");
  await expect.element(page.getByRole("menuitem", { name: "Video" })).toHaveFocus();
  await userEvent.keyboard("{Enter}");
  const film = state().nodes.at(-1);
  // The node is centred on the pressed point: 600 - 420 / 2 = 390 and 500 - 236 / 2 = 382.
  expect(film).toMatchObject({ type: "video", position: { x: 390, y: 382 }, width: 420, height: 236 });
  expect([[...state().selectedNodeIds], state().dialogNodeId]).toEqual([[film?.id], film?.id]);
});

test("a double click opens a node that its first press draws anew, seen from afar, and presses nothing in it", async () => {
  const size = { width: 1, height: 1 };
  registerNodeTypes([{ type: "test:own", title: "Own", defaultSize: size, Content: OwnButton }], "test");
  await show([node("t", "text", 300), node("own", "test:own", 800)]);
  canvas.board.set({ tool: "select" });
  // Makes the nodes tiny: `t` covers 324 to 348 across and 312 to 328 down, with its middle at
  // (336, 320), and the middle of `own` is at (376, 320).
  canvas.camera.set({ x: 300, y: 300, k: 0.08 });
  canvas.camera.flush();
  // From this far away nodes are drawn in tiles. The test has to start from there, as the first
  // press is meant to take the node out and draw it anew.
  await expect.poll(() => document.querySelector(".canvas-tile > [data-node-id=t]")).not.toBeNull();
  const surface = page.elementLocator(document.querySelector(".canvas-surface") as HTMLElement);
  // Each press is held for 150 ms, long enough for the node to be drawn anew before the second
  // one. `force` presses at the point whatever lies over the surface there.
  await surface.dblClick({ position: { x: 336, y: 320 }, force: true, delay: 150 });
  await expect.element(page.getByRole("textbox", { name: "t", exact: true })).toHaveFocus();
  await surface.dblClick({ position: { x: 376, y: 320 }, force: true, delay: 150 });
  await expect.element(page.getByRole("button", { name: "own" })).toBeInTheDocument();
  // The button is in the page by now and fills its node, so the second press could have landed on
  // it.
  expect(onOwnClick).not.toHaveBeenCalled();
  unregisterNodeTypes("test");
});

// In the second row `below` covers 100 to 400 across and -60 to 140 down. That is just above `t`,
// where the bar with the button stands.
test.each([
  ["the canvas", []],
  ["another node", [{ ...node("below", "text", 300), position: { x: 100, y: -60 } }]],
])("a double click on a button that goes with its node opens nothing on %s beneath", async (_, below) => {
  await show([...below, node("t", "text", 300)]);
  canvas.board.set({ selectedNodeIds: new Set(["t"]) });
  const button = page.getByRole("button", { name: "Remove node" });
  // The bar has its place once it is measured.
  await button.hover();
  const { x, y } = button.element().getBoundingClientRect();
  const surface = page.elementLocator(document.querySelector(".canvas-surface") as HTMLElement);
  // The first press removes the node, and the bar goes with it, so the second falls on whatever
  // lies beneath. Aiming at the surface by coordinates keeps both presses on the same point
  // although the button is gone.
  await surface.dblClick({ position: { x: x + 9, y: y + 9 }, force: true });
  expect(state()).toMatchObject({ nodes: below, createMenuPosition: null });
  expect(page.getByRole("textbox", { name: "below", exact: true }).query()).toBeNull();
});

test("a press on a node's own controls selects the node and moves nothing", async () => {
  const size = { width: 1, height: 1 };
  registerNodeTypes([{ type: "test:own", title: "Own", defaultSize: size, Content: OwnControl }], "test");
  await show([node("a", "test:own", 100), node("b", "text", 500)]);
  canvas.board.set({ selectedNodeIds: new Set(["b"]) });
  await page.getByRole("textbox", { name: "own" }).click();
  expect([...state().selectedNodeIds]).toEqual(["a"]);
  await expect.element(page.getByRole("textbox", { name: "own" })).toHaveFocus();

  const stop = listenToKeys(canvas);
  // The first Escape only takes the keyboard out of the field and leaves the selection as it is.
  // The second belongs to the canvas and clears it.
  await userEvent.keyboard("{Escape}");
  expect([...state().selectedNodeIds]).toEqual(["a"]);
  await userEvent.keyboard("{Escape}");
  expect([...state().selectedNodeIds]).toEqual([]);
  stop();
  unregisterNodeTypes("test");
});

test("moving nodes, moving the view and selecting another node draws no body again", async () => {
  // The mock is the component itself, so its calls count how often the body was drawn.
  const Content = vi.fn(() => <p>drawn</p>);
  registerNodeTypes([{ type: "test:box", title: "Box", defaultSize: { width: 1, height: 1 }, Content }], "test");
  await show([node("a", "test:box", 100), node("b", "text", 500)]);
  // Counted from here, because mounting may draw a body more than once.
  const before = Content.mock.calls.length;
  canvas.camera.set({ x: 40, y: 30, k: 1 });
  canvas.board.edit(({ nodes }) => ({ nodes: nodes.map((one) => ({ ...one, position: { x: 1, y: 1 } })) }));
  canvas.board.set({ selectedNodeIds: new Set(["b"]) });
  // Waits for two frames, since the camera tells its listeners with the next one and what they
  // cause may come after it.
  await new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)));
  expect(Content.mock.calls.length).toBe(before);
  unregisterNodeTypes("test");
  await expect.element(page.getByText("Plugin missing")).toBeVisible();
});

test("a document follows its file on disk", async () => {
  // The first 100 characters are no whole document, so at first the node shows the type of its
  // file and no iframe.
  let text = emptyPdf().slice(0, 100);
  let emit: (event: unknown) => void = () => {};
  const record = { projectId: "p", assetId: "a", revision: 1, mimeType: "application/pdf" };
  // Looks at `text` when it is called, so assigning to it later changes the file on disk. An empty
  // text answers with `ok: false`, like a file that is gone.
  const read = async () => ({ ok: text !== "", value: { record, bytes: new TextEncoder().encode(text) } });
  // Keeps the listener that is registered, so that the test can send changes itself. Assigning to
  // `text` alone tells nobody; each change needs an `emit` after it.
  const onChanged = (listener: typeof emit) => {
    emit = listener;
  };
  window.lumavane = { projectAssets: { read, onChanged } } as never;
  useProjectStore.setState({ projects: [{ id: "p", workspacePath: "/p", canvases: [] } as never] });
  const assetRef = { backend: "project-file", projectId: "p", assetId: "a", relativePath: "a", revision: 1 } as const;
  await show([node("Plan", "file", 100, { mimeType: "application/pdf", assetRef })]);
  await expect.element(page.getByText("application/pdf")).toBeVisible();
  text = emptyPdf();
  emit({ type: "changed", record });
  await expect.poll(() => document.querySelectorAll("iframe").length).toBe(1);
  text = "";
  emit({ type: "missing", ref: assetRef });
  await expect.element(page.getByText("File preview unavailable")).toBeVisible();
  delete window.lumavane;
  useProjectStore.setState({ projects: [] });
});

test("a body of another's making follows what flows into its node", async () => {
  const size = { width: 1, height: 1 };
  registerNodeTypes([{ type: "test:reads", title: "Reads", defaultSize: size, Content: Reader }], "test");
  await show([node("a", "test:reads", 100), node("b", "text", 500, { content: "one" })]);
  canvas.board.edit(() => ({ connections: [{ id: "c", fromNodeId: "b", toNodeId: "a" }] }));
  await expect.element(page.getByText("got one")).toBeVisible();
  // Node `a` doesn't change here, only the metadata of its source. `useNodeContext` watches that
  // metadata and makes a new context, without which the memoized body would go on showing `one`.
  writeText(canvas.board, "b", "two");
  await expect.element(page.getByText("got two")).toBeVisible();
  unregisterNodeTypes("test");
});

test("only a board's own sound documents open by themselves, and only a selected one takes the pointer", async () => {
  const html = URL.createObjectURL(new Blob(["<script>parent.hacked = true</script>"], { type: "text/html" }));
  const pdf = (text: string) => ({ mimeType: "application/pdf", content: `data:application/pdf;base64,${btoa(text)}` });
  // Beside the whole PDF stand a web page with a script, a PDF that ends after its first line and
  // an encrypted one. Of these four only the first may open without being asked.
  await show([
    node("pdf", "file", 100, pdf(emptyPdf())),
    node("page", "file", 500, { mimeType: "text/html", content: html }),
    node("spoilt", "file", 100, pdf("%PDF-1.4\n")),
    { ...node("locked", "file", 500, pdf(emptyPdf("/Encrypt 4 0 R"))), position: { x: 500, y: 400 } },
  ]);
  await expect.poll(() => document.querySelectorAll("iframe").length).toBe(1);
  const view = document.querySelector("iframe") as HTMLIFrameElement;
  expect((await (await fetch(view.src)).blob()).type).toBe("application/pdf");
  // While the node isn't selected its viewer lets the pointer through, so that a press or a drag
  // there still reaches the canvas.
  expect(getComputedStyle(view).pointerEvents).toBe("none");
  canvas.board.set({ selectedNodeIds: new Set(["pdf"]) });
  expect(getComputedStyle(view).pointerEvents).toBe("auto");
  // Its viewer asks for a password, and takes the keyboard for it.
  await frame("locked").getByRole("button", { name: "Preview" }).click();
  // Asked for by a click, the encrypted document does open, beside the one that was there.
  await expect.poll(() => document.querySelectorAll("iframe").length).toBe(2);
});
