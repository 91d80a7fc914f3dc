/*
 * Checks how keepCanvas carries changes between an open canvas and its stored record, in both
 * directions. `open` sets up one record in memory, opens a canvas on it and starts the keeping. A
 * test then changes the board or camera from one side, or the record with `put` from the other.
 * What the keeping itself writes is collected in `writes`, so a test can tell it from what others
 * have stored.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createCanvasRecord, createProjectRecord } from "../../project/store/project-records.ts";
import type { CanvasPatch } from "../../project/store/project-store.ts";
import type { Canvas, CanvasNode, NodeMetadata, Project } from "../../types/canvas.ts";
import { contentOf } from "./board.ts";
import { keepCanvas } from "./keep-canvas.ts";
import { openCanvas } from "./open-canvas.ts";

const node = (id: string, metadata: NodeMetadata = {}): CanvasNode => ({
  id,
  type: "image",
  title: id,
  position: { x: 0, y: 0 },
  width: 100,
  height: 100,
  metadata,
});

beforeEach(() => {
  // This has to come first: `clearTimeout` is handed over below as it is at that moment, and it
  // must be the fake one to cancel a fake frame.
  vi.useFakeTimers();
  // A frame lasts 16 ms of fake time, so advancing the timers also runs animation frames.
  vi.stubGlobal("requestAnimationFrame", (callback: () => void) => Number(setTimeout(callback, 16)));
  vi.stubGlobal("cancelAnimationFrame", clearTimeout);
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

function open(nodes: CanvasNode[]) {
  let canvas: Canvas = { ...createCanvasRecord("c"), id: "c", nodes };
  const project: Project = { ...createProjectRecord("p"), id: "p" };
  const listeners = new Set<() => void>();
  const writes: CanvasPatch[] = [];
  // Stands for a write by anybody else: it changes the record and tells the listeners, but isn't
  // counted in `writes`.
  const put = (patch: CanvasPatch) => {
    canvas = { ...canvas, ...patch };
    for (const listener of listeners) listener();
  };
  const projects = {
    getState: () => ({
      findCanvas: () => ({ project, canvas }),
      // The keeping's own writes are counted and then take the same way, so its listener hears
      // them too.
      updateCanvas: (_project: string, _canvas: string, patch: CanvasPatch) => {
        writes.push(patch);
        put(patch);
      },
    }),
    subscribe(listener: () => void) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
  const opened = openCanvas({ projectId: "p", canvasId: "c", content: contentOf(canvas), viewport: canvas.viewport });
  // `stored` is a function because `put` replaces the record; a plain property would go on showing
  // the first one.
  return { ...opened, keeping: keepCanvas(opened, projects), writes, put, stored: () => canvas };
}

test("a result that others write into the record reaches the open canvas, and no later edit takes it away", () => {
  const { board, put, stored, writes } = open([node("wait", { status: "loading" }), node("b")]);
  board.edit(({ nodes }) => ({ nodes: nodes.map((one) => ({ ...one, title: `${one.title}!` })) }));
  put({
    nodes: stored().nodes.map((one) =>
      one.id === "wait" ? { ...one, metadata: { status: "success", content: "picture" } } : one,
    ),
  });
  // Still the one write of the edit. What comes in from the record must not be written back to it.
  expect(writes).toHaveLength(1);
  // This edit starts from the board's nodes. Had the picture not reached them, writing them would
  // put the loading node back.
  board.edit(({ nodes }) => ({ nodes: nodes.filter(({ id }) => id !== "b") }));
  expect(stored().nodes).toMatchObject([{ id: "wait", title: "wait!", metadata: { content: "picture" } }]);
});

test("opening, renewed addresses and a short look around write nothing", () => {
  const { board, camera, keeping, writes } = open([node("a", { content: "blob:old" })]);
  board.settle({ nodes: [node("a", { content: "blob:new" })] }, { transient: true });
  camera.set({ x: 5, y: 5, k: 1 });
  // 400 ms are less than the half second after which a view is kept, and stopping drops the view
  // that still waits.
  vi.advanceTimersByTime(400);
  keeping.stop();
  vi.advanceTimersByTime(1000);
  expect(writes).toEqual([]);
});

test("work that ends after the canvas was closed joins what others have written since", () => {
  const { board, keeping, put, stored } = open([node("a"), node("b")]);
  keeping.stop();
  // Others rename "a" and remove "b", while the closed canvas was left with both as they were.
  put({ nodes: [{ ...node("a"), title: "later" }] });
  board.edit(({ nodes }) => ({ nodes: [...nodes, node("import")] }));
  // The late edit adds just its own node: the new title stays and "b" doesn't return.
  expect(stored().nodes.map(({ title }) => title)).toEqual(["later", "import"]);
});

test("the view is kept half a second after the user's last change, a resize at its end or with a result", () => {
  const { board, camera, writes } = open([node("a")]);
  // Nothing was to be seen at the stored place.
  camera.flyTo({ x: 900, y: 900, k: 1 }, 0);
  vi.advanceTimersByTime(600);
  // The camera was moved by the program here, so even after more than half a second there is
  // nothing to keep.
  expect(writes).toEqual([]);
  camera.set({ x: 5, y: 5, k: 1 });
  vi.advanceTimersByTime(600);
  expect(writes).toEqual([{ viewport: { x: 5, y: 5, k: 1 } }]);
  board.set({ resizingNode: true });
  for (const width of [110, 120]) board.edit({ nodes: [{ ...node("a"), width }] });
  // Edits are otherwise written at once, but the widths of a resize in progress wait.
  expect(writes).toHaveLength(1);
  board.settle(({ nodes }) => ({ nodes: [...nodes, node("result")] }));
  // A result can't wait for the hand to let go, so it is written in the middle of the resize.
  expect(writes[1]?.nodes).toHaveLength(2);
  board.edit(({ nodes }) => ({ nodes: nodes.map((one) => ({ ...one, width: 130 })) }));
  expect(writes).toHaveLength(2);
  // The end of the resize is itself what writes the last width; no further edit is needed.
  board.set({ resizingNode: false });
  expect(writes[2]?.nodes).toMatchObject([{ width: 130 }, { width: 130 }]);
});
