/*
 * Drives the mounted canvas surface in a real browser and checks what presses, drags, wheel steps,
 * keys and undo do to the board, the camera and the DOM. Apart from the pan over detached
 * elements, the tests start with show, which opens a canvas, mounts it in a window of 800 by 600
 * and returns helpers that send events at window coordinates. The helpers wait for animation
 * frames before they return, so a test may read the result straight after. The list of renders and
 * the open canvas are shared by the module and are reset after each test.
 */
import { memo, StrictMode } from "react";
import { afterEach, expect, test } from "vitest";
import { page, userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import type { CanvasNode, Connection } from "../../types/canvas.ts";
import { resetView } from "../open/actions/reset-view.ts";
import { createBoard } from "../open/board.ts";
import { CanvasContext, useCanvas, useNode, useNodeView } from "../open/canvas-context.ts";
import { listenToWheel } from "../open/gestures/wheel.ts";
import { type OpenCanvas, openCanvas } from "../open/open-canvas.ts";
import { createCamera } from "../open/view/camera.ts";
import { listenToKeys } from "../page/shortcuts.ts";
import { CanvasSurface } from "./canvas-surface.tsx";

/**
 * The frame adds its node id here on each render; show empties the list once mounting is done, so
 * a test sees just the renders that its own steps cause.
 */
const renders: string[] = [];
/**
 * The smallest frame the gestures need: a button that starts a connection, and a field that keeps
 * its presses from the surface. It reads the node and its view through the hooks, so that a change
 * they report renders it again, while memo holds back renders that come from the parent.
 */
const Frame = memo(function Frame({ nodeId }: { nodeId: string }) {
  const { gestures } = useCanvas();
  useNode(nodeId);
  useNodeView(nodeId);
  renders.push(nodeId);
  return (
    <>
      <button type="button" onPointerDown={(event) => gestures.connect(event, nodeId, "source")} data-handle={nodeId} />
      <input data-testid={`text-${nodeId}`} onPointerDown={(event) => event.stopPropagation()} />
    </>
  );
});

/**
 * With 300 by 200, the middle lies 150 to the right and 100 below the position. The coordinates in
 * the tests rest on this size: a node at (100, 100) covers 100 to 400 across and 100 to 300 down.
 */
const node = (id: string, x: number, y = 0, type = "text"): CanvasNode => ({
  id,
  type,
  title: id,
  position: { x, y },
  width: 300,
  height: 200,
  metadata: {},
});
/**
 * The second request is made inside the first frame, so a whole frame has passed when this
 * resolves, and what was scheduled for the next frame has been done.
 */
const frame = () => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)));

/**
 * Kept outside show so that the canvas is disposed even if a test fails halfway.
 */
let open: OpenCanvas | null = null;
afterEach(() => {
  open?.dispose();
  renders.length = 0;
});

/**
 * With the default viewport, window and world coordinates are the same, which lets the tests use
 * one set of numbers for both. The board's other state comes from a fresh board.
 */
async function show(nodes: CanvasNode[], connections: Connection[] = [], viewport = { x: 0, y: 0, k: 1 }) {
  const content = { ...createBoard().getState(), nodes, connections };
  const canvas = openCanvas({ projectId: "p", canvasId: "c", content, viewport });
  open = canvas;
  await page.viewport(800, 600);
  await render(
    <StrictMode>
      <CanvasContext value={canvas}>
        <div style={{ position: "fixed", inset: "0 auto auto 0", width: 800, height: 600 }}>
          <CanvasSurface Frame={Frame} onDropFiles={() => undefined} />
        </div>
      </CanvasContext>
    </StrictMode>,
  );
  await frame();
  // Mounting renders the frames, in strict mode even twice; those renders would hide the ones a
  // test asks about.
  renders.length = 0;
  // The target is looked up when the event is sent, unless the caller passes one. The fixed
  // pointer id makes press, move and release belong to one pointer.
  const send = (
    type: string,
    x: number,
    y: number,
    more: PointerEventInit = {},
    target = document.elementFromPoint(x, y),
  ) =>
    target?.dispatchEvent(
      new PointerEvent(type, { bubbles: true, cancelable: true, clientX: x, clientY: y, pointerId: 1, ...more }),
    );
  return {
    canvas,
    state: canvas.board.getState,
    // Move and release go to the element that was pressed, even when the pointer is over something
    // else by then. The extra event is sent after the move has had its frame and before the
    // release, so it meets a gesture in progress.
    async drag(x: number, y: number, dx: number, dy: number, more: PointerEventInit = {}, meanwhile?: Event) {
      const target = document.elementFromPoint(x, y);
      send("pointerdown", x, y, { buttons: 1, ...more }, target);
      send("pointermove", x + dx, y + dy, { buttons: 1, ...more }, target);
      await frame();
      if (meanwhile) target?.dispatchEvent(meanwhile);
      send("pointerup", x + dx, y + dy, more, target);
      await frame();
    },
    // The events are sent without a pause between them and so fall into one frame; the wait comes
    // after the last.
    async wheel(x: number, y: number, ...events: WheelEventInit[]) {
      for (const event of events) {
        const wheel = new WheelEvent("wheel", { bubbles: true, cancelable: true, clientX: x, clientY: y, ...event });
        document.elementFromPoint(x, y)?.dispatchEvent(wheel);
      }
      await frame();
    },
    // Two pixels inside the top left corner of the button, so that the press surely hits it.
    handle: (id: string) => {
      const { x, y } = document.querySelector(`[data-handle=${id}]`)?.getBoundingClientRect() ?? { x: 0, y: 0 };
      return [x + 2, y + 2] as const;
    },
  };
}

// The press begins on the node, yet the camera moves. Four pixels are already a drag here, while
// the clicks of the next test wander by three and still count as clicks.
test("the pan tool moves the view from any place, and selects nothing by it", async () => {
  const board = await show([node("a", 100, 100)]);
  await board.drag(250, 250, 4, 0);
  expect(board.canvas.camera.get()).toEqual({ x: 4, y: 0, k: 1 });
  expect(board.state().selectedNodeIds.size).toBe(0);
});

// The steps build on one another, so their order matters: each click finds the selection and the
// dialog the one before it left. The result is the selected ids in the order they were added, and
// the node whose dialog is open.
test.each(["pan", "select"] as const)("a click means the same with the %s tool", async (tool) => {
  const board = await show([node("a", 100, 100), node("b", 450, 100), node("g", 100, 350, "group")]);
  board.canvas.board.set({ tool });
  const click = async (x: number, y: number, more?: PointerEventInit) => {
    await board.drag(x, y, 3, 0, more);
    return [[...board.state().selectedNodeIds].join(), board.state().dialogNodeId];
  };
  expect(await click(250, 250)).toEqual(["a", "a"]);
  expect(await click(500, 250)).toEqual(["b", "b"]);
  // Shift adds to the selection and leaves the dialog with b.
  expect(await click(250, 250, { shiftKey: true })).toEqual(["b,a", "b"]);
  // A plain click on one of several selected nodes keeps them together and does not move the
  // dialog.
  expect(await click(250, 250)).toEqual(["b,a", "b"]);
  // Ctrl, or Meta in the next step, takes a selected node out. The dialog of b closes as b leaves
  // the selection.
  expect(await click(500, 250, { ctrlKey: true })).toEqual(["a", null]);
  expect(await click(250, 250, { metaKey: true })).toEqual(["", null]);
  // A panel would cover what is to be gathered next.
  expect(await click(250, 250, { shiftKey: true })).toEqual(["a", null]);
  // The node is already selected but stands alone, so the plain click opens its dialog.
  expect(await click(250, 250)).toEqual(["a", "a"]);
  // The point lies in the group, which covers 350 to 550 down. A group is selected like a node but
  // opens no dialog.
  expect(await click(250, 500)).toEqual(["g", null]);
  expect(await click(700, 500)).toEqual(["", null]);
});

// Two clicks without movement first select a and b. The drag with Shift then begins on a, which is
// already selected: as a click that would be a change of selection, as a drag it moves both.
test("the select tool moves all selected nodes as one step, also when Ctrl or Shift holds one of them", async () => {
  const board = await show([node("a", 100, 100), node("b", 450, 100), node("c", 100, 350)]);
  board.canvas.board.set({ tool: "select" });
  await board.drag(250, 250, 0, 0);
  await board.drag(500, 250, 0, 0, { shiftKey: true });
  renders.length = 0;
  await board.drag(250, 250, 30, 40, { shiftKey: true });
  // Both go by (30, 40), so b comes from (450, 100) to (480, 140), and c stays where it was.
  expect(board.state().nodes.map(({ position }) => position)).toEqual([
    { x: 130, y: 140 },
    { x: 480, y: 140 },
    { x: 100, y: 350 },
  ]);
  expect(renders).not.toContain("c");
  // One undo has to bring back both nodes, which shows that the move was stored as a single step.
  board.canvas.history.undo();
  expect(board.canvas.board.node("a")?.position).toEqual({ x: 100, y: 100 });
  expect(board.canvas.board.node("b")?.position).toEqual({ x: 450, y: 100 });
});

// The press at (250, 250) holds the point (150, 150) from the corner of the node. The pointer goes
// to x = 300 and the wheel zooms there before the release.
test.each(["pan", "select"] as const)(
  "what the %s tool holds stays in the hand while the wheel zooms",
  async (tool) => {
    const board = await show([node("a", 100, 100)]);
    board.canvas.board.set({ tool });
    const init = { bubbles: true, cancelable: true, clientX: 300, clientY: 250, deltaY: -100, ctrlKey: true };
    await board.drag(250, 250, 50, 0, {}, new WheelEvent("wheel", init));
    const held = board.canvas.camera.toWorld({ x: 300, y: 250 });
    // With the pan tool the node keeps its position and the camera has moved; with the select tool
    // it is the other way round. The distance from the corner to the world point under the pointer
    // must be the same in both.
    const { x, y } = board.canvas.board.node("a")?.position ?? held;
    // Rounding takes away the small errors that the zoom factor leaves.
    expect([held.x - x, held.y - y].map(Math.round)).toEqual([150, 150]);
  },
);

// The new node is added by an edit, so undo can remove it. The wait is needed because the press
// must find its element in the page.
test("a node that undo takes from under the pointer comes back with redo", async () => {
  const board = await show([node("a", 100, 100)]);
  board.canvas.board.set({ tool: "select" });
  board.canvas.board.edit(({ nodes }) => ({ nodes: [...nodes, node("new", 450, 100)] }));
  await expect.poll(() => document.querySelector("[data-node-id=new]")).not.toBeNull();
  // A listener on the window runs last as the event bubbles, so the undo comes after the surface
  // has begun its gesture with the node.
  addEventListener("pointerdown", () => board.canvas.history.undo(), { once: true });
  await board.drag(500, 250, 60, 0);
  expect(board.canvas.board.node("new")).toBeUndefined();
  board.canvas.history.redo();
  // The node is back at 450 and not at 510, so the drag that went on without it left nothing
  // behind.
  expect(board.canvas.board.node("new")?.position).toEqual({ x: 450, y: 100 });
});

// The menu event arrives between press and release. The release would otherwise count as a click
// with Ctrl on the node; the menu has to outlast it with both tools.
test("a menu that opens with Ctrl and the main button stays open when the button is released", async () => {
  const board = await show([node("a", 100, 100)]);
  const menu = new MouseEvent("contextmenu", { bubbles: true, cancelable: true, clientX: 250, clientY: 250 });
  for (const tool of ["pan", "select"] as const) {
    board.canvas.board.set({ tool, contextMenu: null });
    await board.drag(250, 250, 0, 0, { ctrlKey: true }, menu);
    expect(board.state().contextMenu).toMatchObject({ type: "node", nodeId: "a" });
  }
});

// The box goes from (600, 400) to (420, 250). It overlaps b, which covers 450 to 750 across and
// 100 to 300 down, without enclosing it, and stays 20 short of the right edge of a.
test("a box selects what it touches, and a press on the canvas ends work with texts", async () => {
  const board = await show([node("a", 100, 100), node("b", 450, 100)]);
  board.canvas.board.set({ tool: "select" });
  document.querySelector<HTMLElement>("[data-testid=text-a]")?.focus();
  await board.drag(600, 400, -180, -150);
  expect([...board.state().selectedNodeIds]).toEqual(["b"]);
  expect(board.state().boxSelection).toBeNull();
  expect(document.activeElement).toBe(document.body);
  // Now text is selected instead of a field being focused; a plain press on the bare canvas has to
  // end that too.
  getSelection()?.selectAllChildren(document.body);
  await board.drag(600, 400, 0, 0);
  expect(getSelection()?.isCollapsed).toBe(true);
});

// Real input is used here, since events made by a script would not set off the browser's own
// paste. The triple click selects the text that a middle click could paste.
test("the middle button moves the view, and never pastes the text that is selected somewhere", async () => {
  const board = await show([node("a", 100, 100)]);
  const stop = listenToKeys(board.canvas);
  const field = page.getByTestId("text-a");
  await userEvent.fill(field, "selected");
  await userEvent.tripleClick(field);
  const surface = page.elementLocator(document.querySelector(".canvas-surface") as Element);
  const pasted = new Promise((done) => addEventListener("paste", done, { once: true }));
  await userEvent.click(surface, { button: "middle", position: { x: 600, y: 400 } });
  // On Linux the middle button pastes the selected text, and the nodes may be counted only after
  // that event. Elsewhere it may not come, and waiting for it would hang the test.
  if (navigator.platform.startsWith("Linux")) await pasted;
  stop();
  expect(board.state().nodes).toHaveLength(1);
});

// With a button of the panel focused, Ctrl+A selects neither text nor nodes. Once the focus is
// gone, it selects the node and also drops the text selection that was made before.
test("Ctrl+A selects the nodes, and never the labels of the page, which Ctrl+C would copy then", async () => {
  const board = await show([node("a", 100, 100)]);
  const stop = listenToKeys(board.canvas);
  const panel = document.createElement("div");
  panel.innerHTML = "<button data-canvas-no-zoom>Size</button>";
  document.body.append(panel);
  panel.querySelector("button")?.focus();
  await userEvent.keyboard("{Control>}a{/Control}");
  expect([getSelection()?.isCollapsed, board.state().selectedNodeIds.size]).toEqual([true, 0]);
  getSelection()?.selectAllChildren(panel);
  panel.querySelector("button")?.blur();
  await userEvent.keyboard("{Control>}a{/Control}");
  expect([getSelection()?.isCollapsed, board.state().selectedNodeIds.size]).toEqual([true, 1]);
  panel.remove();
  stop();
});

// The elements are never attached to the page; the listener gets a camera of its own, which can be
// read right after each event.
test("a pan goes on over a panel that comes under the pointer; one that begins there is the panel's", async () => {
  const surface = document.createElement("div");
  surface.innerHTML = "<p data-canvas-no-zoom></p>";
  const bar = document.createElement("div");
  bar.role = "toolbar";
  document.createElement("div").append(surface, bar);
  const camera = createCamera();
  const stop = listenToWheel(surface, camera);
  const wheel = (target: Element | null, clientX: number) =>
    target?.dispatchEvent(new WheelEvent("wheel", { bubbles: true, cancelable: true, clientX, deltaY: 10 }));
  // Both steps come at the same x, so the second belongs to the pan that the first began, though
  // it lands on the panel: twice 10 gives -20.
  wheel(surface, 0);
  wheel(surface.firstElementChild, 0);
  expect(camera.get().y).toBe(-20);
  // At x = 50 the pointer has moved and a new turn begins over the panel. The step after it, on
  // the surface but at the same x, still belongs to the panel.
  wheel(surface.firstElementChild, 50);
  wheel(surface, 50);
  expect(camera.get().y).toBe(-20);
  // The toolbar stands beside the surface and not in it, yet a pan that begins there moves the
  // view.
  wheel(bar, 100);
  expect(camera.get().y).toBe(-30);
  stop();
});

// Two steps of 10 in one frame give y = -20, so neither replaces the other, and the 5 across gives
// x = -5. Wheel down moves the world up.
test("wheel steps of one frame add up, and Ctrl zooms about the pointer within the bounds", async () => {
  const board = await show([node("a", 100, 100)]);
  await board.wheel(400, 300, { deltaY: 10 }, { deltaY: 10, deltaX: 5 });
  expect(board.canvas.camera.get()).toEqual({ x: -5, y: -20, k: 1 });
  // The world point under the pointer, x = 405 here, has to stay there when the zoom goes from 1
  // to 1.8.
  const under = board.canvas.camera.toWorld({ x: 400, y: 300 });
  await board.wheel(400, 300, { deltaY: -100, ctrlKey: true });
  expect(board.canvas.camera.get().k).toBeCloseTo(1.8);
  expect(board.canvas.camera.toWorld({ x: 400, y: 300 }).x).toBeCloseTo(under.x);
  // The huge steps run into the bounds of the zoom, 5 and 0.05, and have to stop exactly there.
  await board.wheel(400, 300, { deltaY: -9000, ctrlKey: true });
  expect(board.canvas.camera.get().k).toBe(5);
  await board.wheel(400, 300, { deltaY: 9000, ctrlKey: true });
  expect(board.canvas.camera.get().k).toBe(0.05);
});

// Escape during the first drag gives it up, so that the release makes nothing.
test("a connection is drawn onto a node once, and dropped on the bare canvas it asks what to make", async () => {
  const board = await show([node("a", 50, 100), node("conf", 450, 100, "config"), node("conf2", 450, 350, "config")]);
  const giveUp = new KeyboardEvent("keydown", { key: "Escape", bubbles: true });
  await board.drag(...board.handle("a"), 500, 50, {}, giveUp);
  expect([board.state().connections.length, board.state().connecting]).toEqual([0, null]);
  // The same connection is drawn twice and stored once; the match also fails if the list is
  // longer.
  for (let i = 0; i < 2; i++) await board.drag(...board.handle("a"), 500, 50);
  expect(board.state().connections).toMatchObject([{ fromNodeId: "a", toNodeId: "conf" }]);
  // This drag ends on the other config node. No connection is made between the two, and the drag
  // still has to be cleared.
  await board.drag(...board.handle("conf"), 50, 280);
  expect(board.state().connections).toHaveLength(1);
  expect(board.state().connecting).toBeNull();
  // The drag ends below a, where no node is, so the menu opens and remembers the handle it came
  // from.
  await board.drag(...board.handle("a"), 100, 400);
  expect(board.state().connectionMenu).toMatchObject({ handle: { nodeId: "a", handleType: "source" } });
});

// The node above ends at y = 290, ten short of a, so the handle of a is close to it. A movement of
// two pixels must still be a click.
test("a click on a handle means its node, and draws no connection to the next one", async () => {
  const board = await show([node("a", 50, 300), node("near", 50, 90)]);
  const elsewhere = document.body.appendChild(document.createElement("input"));
  elsewhere.focus();
  await board.drag(...board.handle("a"), 2, 0);
  expect(board.state()).toMatchObject({ connections: [], connecting: null, dialogNodeId: "a" });
  // Delete and undo mean this node now.
  expect(document.activeElement).toBe(document.body);
  elsewhere.remove();
});

// The nodes stand in rows of 70, 400 apart across and 300 down. The line runs from n0 to n60 at x
// = 24000, so it crosses views in which neither end is mounted.
test("a large board mounts what is near, draws nothing again while it moves, and keeps lines from afar", async () => {
  const nodes = Array.from({ length: 5000 }, (_, i) => node(`n${i}`, (i % 70) * 400, Math.floor(i / 70) * 300));
  const board = await show(nodes, [{ id: "far", fromNodeId: "n0", toNodeId: "n60" }]);
  const mounted = () => document.querySelectorAll("[data-node-id]").length;
  expect(mounted()).toBeLessThan(20);
  // Nodes that come into view may render; those that were mounted before the pan may not.
  const still = [...document.querySelectorAll<HTMLElement>("[data-node-id]")].map(({ dataset }) => dataset.nodeId);
  await board.wheel(400, 300, { deltaX: 150 });
  expect(renders.filter((id) => still.includes(id))).toEqual([]);
  await board.wheel(400, 300, { deltaX: 8000 });
  expect(document.querySelector("[data-connection-id=far]")).not.toBeNull();
  expect(document.querySelector("[data-node-id=n0]")).toBeNull();

  // At the lowest zoom the window covers 16000 by 12000 of the world, so hundreds of nodes are in
  // the page. At most one of them may still be a direct child of the frames' layer.
  await board.wheel(400, 300, { deltaY: 9000, ctrlKey: true });
  expect(mounted()).toBeGreaterThan(900);
  expect(document.querySelectorAll(".canvas-frames > [data-node-id]").length).toBeLessThanOrEqual(1);
});

// At 0.05 no frame with a handle is mounted. At 0.3 the window covers about 2667 by 2000, which
// holds some 80 nodes; more than 100 handles means that nodes just outside are mounted too.
test("a dense board shows its nodes again as soon as those in view are few enough", async () => {
  const nodes = Array.from({ length: 900 }, (_, i) => node(`n${i}`, (i % 30) * 340, Math.floor(i / 30) * 240));
  const { canvas } = await show(nodes, [], { x: 0, y: 0, k: 0.05 });
  const whole = () => document.querySelectorAll("[data-handle]").length;
  expect(whole()).toBe(0);
  canvas.camera.set({ x: -600, y: -600, k: 0.3 });
  await expect.poll(whole).toBeGreaterThan(100);
});

// The given viewport shows the origin, where nothing is, so the surface centres the node on
// opening: 5000 + 150 and 5000 + 100.
test("a canvas opens where there is something to see", async () => {
  const { canvas } = await show([node("far", 5000, 5000)]);
  expect(canvas.camera.centre()).toEqual({ x: 5150, y: 5100 });
});

// The group covers the origin, but the view must not settle there: an area inside a group with no
// other node counts as empty.
test("resetting the view never leads to an empty window", async () => {
  const apart = [node("a", 5000, 5000), node("b", 9000, 5000), node("g", -900, -900, "group")];
  const { canvas } = await show([...apart.slice(0, 2), { ...apart[2], width: 2000, height: 2000 } as CanvasNode]);
  const centre = () => {
    resetView(canvas);
    return canvas.camera.centre();
  };
  // Between the two there is nothing.
  expect(centre()).toEqual({ x: 5150, y: 5100 });
  // A corner at the edge of the window is as good as nothing.
  canvas.board.edit(({ nodes }) => ({ nodes: [...nodes, node("corner", 300, 200)] }));
  expect(centre()).not.toEqual({ x: 0, y: 0 });
  // This node lies wholly inside that window, so now the origin is a good place to return to.
  canvas.board.edit(({ nodes }) => ({ nodes: [...nodes, node("near", 100, 100)] }));
  expect(centre()).toEqual({ x: 0, y: 0 });
});
