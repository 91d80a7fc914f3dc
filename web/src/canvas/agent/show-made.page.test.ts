/*
 * Checks where the view goes after an agent has made or moved nodes on an open canvas. Two
 * helpers, `make` and `move`, play the agent: they take the function from `showNewNodes` before
 * the board changes, settle the change, report the ids and then run the timers out. With `flyTo`
 * replaced by a spy, they answer with the target it was last given, or undefined when the view was
 * left alone. What the user does in the meantime is passed in as a callback that runs between the
 * change and the report.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { randomId } from "../../lib/ids.ts";
import { registerBuiltinNodeTypes } from "../../project/model/builtin-node-types.ts";
import { createCanvasNode } from "../../project/model/node-factory.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import { connectionBetween } from "../generation/lineage.ts";
import type { CanvasInteraction } from "../open/board.ts";
import { canvasHost, type LentCanvas, lentCanvas } from "../open/canvas-host.ts";
import { type CanvasSession, openSession } from "../open/canvas-session.ts";
import { noteSelection } from "./own-selection.ts";
import { showNewNodes } from "./show-made.ts";

/**
 * Far enough to the right that a node there is out of the starting view, while the starting nodes
 * at 0 and 400 are in it.
 */
const FAR = 3000;
let session: CanvasSession;
let canvas: LentCanvas;
let canvasId = "";
/**
 * Id and position are set over what the factory gives, so that cases can name a node and reckon
 * with its exact left edge.
 */
const node = (id: string, x: number, y = 0) => ({
  ...createCanvasNode("image", { x: 0, y: 0 }),
  id,
  position: { x, y },
});

beforeAll(registerBuiltinNodeTypes);
beforeEach(async () => {
  await vi.waitFor(() => expect(useProjectStore.getState().hydrationStatus).toBe("success"));
  const { projectId, ...made } = useProjectStore.getState().createProject("p");
  ({ canvasId } = made);
  session = openSession(projectId, canvasId) as CanvasSession;
  canvas = lentCanvas(canvasId) as LentCanvas;
  canvas.board.settle({ nodes: [node("photo", 0), node("other", 400)] });
  // Only these two are faked: `performance.now()` has to run on, as the time of asking is compared
  // with the time the camera was set.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
});
afterEach(() => {
  vi.useRealTimers();
  session.close();
  useProjectStore.setState({ projects: [] });
});

/** Has an agent make a picture of the photo, and others each of the one before; answers with where the view goes. */
function make(meanwhile: () => void, ...places: [x: number, y?: number][]) {
  // The spy keeps the view where it is, so that a second call within a test starts from the same
  // view as the first.
  const flights = vi.spyOn(canvas.camera, "flyTo").mockImplementation(() => {});
  // The browser's clock is coarse: what comes after the question would have its very time.
  const show = showNewNodes(canvasHost(canvasId), performance.now() - 1);
  // The ids are needed before the nodes exist, because nodes and connections go to the board in
  // one step.
  const ids = places.map(() => randomId());
  // Two places give photo → first and first → second: for index 0 there is no id before it, so
  // `photo` steps in. That chain is what leads from the last node back to the photo.
  canvas.board.settle(({ nodes, connections }) => ({
    nodes: [...nodes, ...places.map(([x, y], index) => node(ids[index] ?? "", x, y))],
    connections: [...connections, ...ids.map((id, index) => connectionBetween(ids[index - 1] ?? "photo", id))],
  }));
  // Comes before the report, so the user's state is already there when `show` first looks whether
  // he is free.
  meanwhile();
  show(["photo", ...ids]);
  // The flight waits behind `afterDoubleClick`; this runs its timer out without real waiting.
  vi.advanceTimersByTime(600);
  const [target] = flights.mock.lastCall ?? [];
  flights.mockRestore();
  return target;
}

test("a new node comes whole into view, of a long row the first one, and what is in view moves nothing", () => {
  const { width } = canvas.camera.surface();
  const idle = () => {};
  // A node at 300, 300 is already in view, so no flight is due.
  expect(make(idle, [300, 300])).toBeUndefined();
  // A node's left edge on the screen is its place plus the view's x, at scale 1. Without a flight
  // x would be 0 and the node would stay at 3000, beyond the surface.
  const { x = 0 } = make(idle, [FAR]) ?? {};
  expect([FAR + x > 0, FAR + 340 + x < width]).toEqual([true, true]);
  // The row reaches from 3000 to beyond 7000 and can't be shown whole, so its first node goes to
  // the left margin: x is 16 - 3000 = -2984.
  const row = make(idle, [FAR], [FAR + 400], [FAR + 4000]);
  expect(FAR + (row?.x ?? 0)).toBe(16);
  // The others begin further left.
  const back = make(idle, [FAR], [FAR - 4000]);
  expect(FAR + 340 + (back?.x ?? 0)).toBeLessThan(width);
});

/** Has an agent move nodes, with a list for each, and answers with where the view goes. */
function move(places: Record<string, number>, meanwhile = () => {}) {
  const flights = vi.spyOn(canvas.camera, "flyTo").mockImplementation(() => {});
  // One time for the whole loop: lists with the same time share their set of moved nodes, and
  // another time would start an empty one.
  const askedAt = performance.now() - 1;
  for (const [id, x] of Object.entries(places)) {
    // Asked for before the node moves, since it notes the places that later ones are compared
    // with.
    const show = showNewNodes(canvasHost(canvasId), askedAt);
    canvas.board.settle(({ nodes }) => ({ nodes: nodes.map((one) => (one.id === id ? node(id, x) : one)) }));
    meanwhile();
    show([id]);
  }
  vi.advanceTimersByTime(600);
  const [target] = flights.mock.lastCall ?? [];
  flights.mockRestore();
  return target;
}

test("nodes that were moved are shown together when nothing is left in view, unless the user is busy", () => {
  // `other` is still in view at 400, so the view stays although `photo` has left it.
  expect(move({ photo: FAR })).toBeUndefined();
  expect(move({ photo: FAR + 10, other: FAR + 400 }, look({ draggingNode: true }))).toBeUndefined();
  canvas.board.set({ draggingNode: false });
  // The places differ from those of the refused move, 3010 and 3400: a node that stands where it
  // stood doesn't count as moved.
  const { x = 0 } = move({ photo: FAR, other: FAR + 410 }) ?? {};
  // The right edge of the pair is 3410 + 340 = 3750.
  expect([FAR + x > 0, FAR + 750 + x < canvas.camera.surface().width]).toEqual([true, true]);
  expect(move({ photo: 0, other: 400 })).toBeUndefined();
  // Its panel has gone with it.
  const beside = move(
    { photo: FAR, other: FAR + 410 },
    look({ dialogNodeId: "photo", selectedNodeIds: new Set(["photo"]) }),
  );
  expect(beside?.x).toBe(x);
});

test("a view that is turned away after nodes were moved comes back to them", () => {
  const askedAt = performance.now();
  const show = showNewNodes(canvasHost(canvasId), askedAt);
  canvas.board.settle(({ nodes }) => ({ nodes: nodes.map((one) => ({ ...one, position: { x: 10, y: 10 } })) }));
  // Both nodes are in view at 10, 10, so nothing is shown yet, but they are kept as moved.
  show(["photo", "other"]);
  canvas.camera.flyTo({ x: -FAR, y: 0, k: 1 }, 0);
  // An empty list is enough: it has the same time of asking, so it finds the nodes moved before,
  // now out of view.
  showNewNodes(canvasHost(canvasId), askedAt)([]);
  // Spied on only now, because the turn above has to happen; the awaited flight is still behind
  // its timer.
  const flights = vi.spyOn(canvas.camera, "flyTo").mockImplementation(() => {});
  vi.advanceTimersByTime(600);
  expect(flights).toHaveBeenCalledOnce();
  flights.mockRestore();
});

const look = (change: Partial<CanvasInteraction>) => () => canvas.board.set(change);
const select = (...ids: string[]) => look({ selectedNodeIds: new Set(ids) });
/** Something of the page, there for one case. */
const withElement = (html: string) => () => {
  const holder = document.body.appendChild(document.createElement("div"));
  holder.id = "for-one-case";
  holder.innerHTML = html;
  // Writing is judged by the focused element, so a field must have the focus; a menu has no field
  // and counts by being there.
  holder.querySelector<HTMLElement>("input,[contenteditable]")?.focus();
};

test.each<[what: string, meanwhile: () => void, follows: boolean]>([
  ["has selected what it was made of", select("photo"), true],
  ["has selected something else", select("other"), false],
  ["has selected something else too", select("photo", "other"), false],
  [
    "sees selected what the agent has selected",
    () => {
      // `other` is no origin of the new nodes, so only this note lets the view follow.
      noteSelection(canvasId, ["other"]);
      select("other")();
    },
    true,
  ],
  ["has selected a line", look({ selectedConnectionId: "x" }), false],
  ["drags", look({ draggingNode: true }), false],
  ["draws a box", look({ boxSelection: { x: 0, y: 0, width: 1, height: 1 } }), false],
  ["draws a line", look({ connecting: { nodeId: "photo", handleType: "source" } }), false],
  ["chooses references", look({ referenceTargetId: "photo" }), false],
  ["has an editor open", look({ editor: { kind: "mask", nodeId: "photo" } }), false],
  ["has a menu open", withElement("<div role=menu></div>"), false],
  ["is about to write in a node", withElement("<div class=canvas-node><input></div>"), false],
  ["writes", withElement("<div contenteditable>A bay</div>"), false],
  ["waits in the agent's locked text box", withElement("<div tabindex=-1 contenteditable=false>A bay</div>"), true],
  ["has the caret in the agent's empty text box", withElement("<div contenteditable></div>"), true],
  ["has moved the view", () => canvas.camera.set({ x: 1, y: 0, k: 1 }), false],
  ["sees the view moved by the program", () => canvas.camera.flyTo({ x: 1, y: 0, k: 1 }, 0), true],
])("who %s", (_, meanwhile, follows) => {
  try {
    expect(make(meanwhile, [FAR], [FAR + 400]) !== undefined).toBe(follows);
  } finally {
    // Also when the case fails: a menu left behind would make the user look busy in the cases
    // after it.
    document.querySelector("#for-one-case")?.remove();
  }
});
