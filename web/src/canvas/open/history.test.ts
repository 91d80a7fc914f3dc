/*
 * Runs createCanvasHistory on a board from `createBoard`, with fake timers driving the pause that
 * turns edits into a step. A test opens a board with a few nodes, changes it as the user does
 * (`board.edit`, `history.step`) or as something that happens by itself (`board.settle`), and then
 * looks at what undo and redo put on the board. Board and history live through the whole test, so
 * an expectation rests on the steps that the lines above it have left. Time moves only when a test
 * advances it, and that decides whether an edit is already a step or still pending.
 */
import { afterEach, expect, test, vi } from "vitest";
import { createDefaultScript, createScriptShot, renumberShots } from "../../lib/script/record.ts";
import { addShotVideoVersion, promoteShotVideoVersion } from "../../lib/script/shot-nodes.ts";
import { scriptOf, withScript } from "../../project/model/script-node.ts";
import type { CanvasNode, ImageItem, NodeMetadata, TextItem } from "../../types/canvas.ts";
import type { ScriptOutput, ScriptShot } from "../../types/script.ts";
import { changeMetadata } from "./actions/change-node.ts";
import { createBoard } from "./board.ts";
import { createCanvasHistory } from "./history.ts";

// `open` turns fake timers on inside a test; without this they would stay on for the next one.
afterEach(() => {
  vi.useRealTimers();
});

const node = (id: string, x = 0, metadata: NodeMetadata = {}): CanvasNode => ({
  id,
  type: "image",
  title: id,
  position: { x, y: 0 },
  width: 100,
  height: 100,
  metadata,
});

/**
 * The content decides the rest: with it the picture has succeeded and is stored under its own id,
 * without it the picture is loading and has no storage key, since spreading an empty string adds
 * nothing.
 */
const picture = (id: string, content = ""): ImageItem => ({
  id,
  content,
  status: content ? "success" : "loading",
  ...(content && { storageKey: id }),
  ...{ naturalWidth: 0, naturalHeight: 0, bytes: 0, mimeType: "" },
});
const text = (id: string, content: string): TextItem => ({ id, content, status: "loading" });

/**
 * The history asks for its timeout at each edit, so fake timers have to be on before the first
 * one. The helpers below share this one board.
 */
function open(nodes: CanvasNode[]) {
  vi.useFakeTimers();
  const board = createBoard({ nodes });
  const history = createCanvasHistory(board);
  // Replaces the one node with that id and passes the others on as the same objects.
  const patch = (id: string, change: (node: CanvasNode) => CanvasNode) => (nodes: readonly CanvasNode[]) =>
    nodes.map((one) => (one.id === id ? change(one) : one));
  return {
    board,
    history,
    // Undefined when the node isn't on the board, so it also tells whether a node is there.
    x: (id: string) => board.node(id)?.position.x,
    // An edit by the user. The default wait of 200 ms is longer than COMMIT_DELAY (180), so the
    // move is a step when this returns; with a wait of 0 or 100 it is still pending.
    move: (id: string, x: number, wait = 200) => {
      board.edit((state) => ({ nodes: patch(id, (one) => ({ ...one, position: { x, y: 0 } }))(state.nodes) }));
      vi.advanceTimersByTime(wait);
    },
    // A change that isn't the user's: `settle` has the history weave it into its snapshots instead
    // of counting a step. The metadata is merged key by key, so a list such as `images` is
    // replaced whole.
    happen: (id: string, metadata: NodeMetadata) =>
      board.settle((state) => ({
        nodes: patch(id, (one) => ({ ...one, metadata: { ...one.metadata, ...metadata } }))(state.nodes),
      })),
  };
}

test("edits within 180 ms are one step, fifty steps are kept, and a new edit ends redo", () => {
  const canvas = open([node("a")]);
  // With 100 ms between them, each move restarts the 180 ms delay before it runs out. The three
  // become one step, which is why a single undo leads from 3 to 0.
  for (const x of [1, 2, 3]) canvas.move("a", x, 100);
  vi.advanceTimersByTime(200);
  canvas.board.set({ selectedNodeIds: new Set(["a"]) });
  canvas.history.undo();
  expect(canvas.x("a")).toBe(0);
  // Undo and redo also clear the selection, which could name nodes that the restored content
  // lacks.
  expect(canvas.board.getState().selectedNodeIds.size).toBe(0);
  canvas.history.redo();
  expect(canvas.x("a")).toBe(3);

  // These 51 moves add the contents with x at 3 and 10 to 59 to the one at 0 that is already
  // there. Of these 52 the last 50 are kept, so the oldest is 10. The ten undos beyond that find
  // no step and change nothing.
  for (let x = 10; x <= 60; x++) canvas.move("a", x);
  for (let i = 0; i < 60; i++) canvas.history.undo();
  expect(canvas.x("a")).toBe(10);
  canvas.move("a", 99);
  expect(canvas.history.canRedo()).toBe(false);
});

test("an undo within 180 ms of an edit takes that edit back, and redo returns it", () => {
  const canvas = open([node("a")]);
  canvas.move("a", 5);
  // No time passes, so this move is still pending. Undo has to commit it first; otherwise it would
  // restore 0, and the 9 would be lost to redo.
  canvas.move("a", 9, 0);
  canvas.history.undo();
  expect(canvas.x("a")).toBe(5);
  canvas.history.redo();
  expect(canvas.x("a")).toBe(9);
});

test("a step from outside stands before the drag that it comes into", () => {
  const canvas = open([node("a")]);
  canvas.board.set({ draggingNode: true });
  canvas.move("a", 5, 0);
  // The drag has moved the node to 5 but isn't finished. `step` therefore keeps the content of
  // before the drag plus the new node, with x still 0.
  canvas.history.step(() => canvas.board.edit(({ nodes }) => ({ nodes: [...nodes, node("new")] })));
  canvas.move("a", 9);
  canvas.board.set({ draggingNode: false });
  // While the drag lasts, the commit only puts itself off by another 180 ms. It needs this time
  // after the end of the drag to make the move to 9 a step of its own.
  vi.advanceTimersByTime(200);
  canvas.history.undo();
  // The first undo takes back the drag, though it began before the node was added; the second one
  // takes the node away.
  expect([canvas.x("a"), canvas.x("new")]).toEqual([0, 0]);
  canvas.history.undo();
  expect([canvas.x("a"), canvas.x("new")]).toEqual([0, undefined]);
});

test("a node that is deleted while it is dragged comes back with one undo", () => {
  const canvas = open([node("a"), node("b")]);
  canvas.board.settle({ connections: [{ id: "line", fromNodeId: "a", toNodeId: "b" }] });
  canvas.board.set({ draggingNode: true });
  canvas.history.step(() => canvas.board.edit(({ nodes }) => ({ nodes: nodes.slice(1), connections: [] })));
  canvas.board.set({ draggingNode: false });
  // The edit inside `step` has also started the delay. When that runs out it must find nothing new
  // to keep, or the first undo would take back an empty step and the node would still be gone.
  vi.advanceTimersByTime(400);
  canvas.history.undo();
  expect(canvas.x("a")).toBe(0);
});

test("letters typed into one field are one step, however slowly, until something else is done", () => {
  const canvas = open([node("a"), node("b")]);
  // Types a text from its first letter on. The 500 ms after each letter are far beyond the delay,
  // so each letter is committed on its own, and only the shared field name joins them into one
  // step.
  const type = (id: string, text: string) => {
    for (let end = 1; end <= text.length; end += 1) {
      changeMetadata(canvas.board, id, { prompt: text.slice(0, end) }, "prompt");
      vi.advanceTimersByTime(500);
    }
  };
  const seen = () => [canvas.board.node("a")?.metadata.prompt, canvas.board.node("b")?.metadata.prompt, canvas.x("b")];
  canvas.move("b", 9);
  type("a", "letters");
  type("b", "more");
  canvas.move("b", 5);
  // Typing starts over, so on the way the prompt is "more" again, just as in the last step. That
  // step is dropped there, and the next letter adds it anew, so there is still one to take back.
  type("b", "more still");
  // A result that arrives in another node doesn't end the typing: "more still!" belongs to the
  // same step as "more still", and the first undo below goes straight back to "more".
  canvas.happen("a", { status: "success" });
  type("b", "more still!");
  const steps = [
    ["letters", "more", 5],
    ["letters", "more", 9],
    ["letters", undefined, 9],
    [undefined, undefined, 9],
  ];
  for (const step of steps) {
    canvas.history.undo();
    expect(seen()).toEqual(step);
  }
  canvas.history.redo();
  // An undo or redo ends the run of letters, so this typing is a new step although it goes into
  // the same field as before.
  type("a", "letters and more");
  canvas.history.undo();
  expect(seen()[0]).toBe("letters");
  // A letter typed and taken back within the delay leaves the nodes written anew but equal. That
  // is no step, so the undo goes past it to the time before "letters".
  changeMetadata(canvas.board, "a", { prompt: "letters?" }, "prompt");
  changeMetadata(canvas.board, "a", { prompt: "letters" }, "prompt");
  canvas.history.undo();
  expect(seen()).toEqual([undefined, undefined, 9]);
});

test("a result that arrives between edits is no step, survives undo and keeps redo", () => {
  const remoteTask = { id: "t", status: "pending", submittedAt: 0 } as const;
  const canvas = open([node("wait", 0, { status: "loading", remoteTask }), node("b")]);
  canvas.move("b", 50);
  canvas.move("wait", 70);
  canvas.history.undo();
  // At this moment one step lies behind and one ahead. The result has to get into both, as the
  // undo and the two redos below restore them.
  canvas.happen("wait", { status: "success", content: "picture", remoteTask: { ...remoteTask, status: "succeeded" } });
  expect(canvas.history.canRedo()).toBe(true);
  canvas.history.undo();
  expect(canvas.x("b")).toBe(0);
  expect(canvas.board.node("wait")?.metadata).toMatchObject({ status: "success", content: "picture" });
  canvas.history.redo();
  canvas.history.redo();
  expect([canvas.x("b"), canvas.x("wait")]).toEqual([50, 70]);
  expect(canvas.board.node("wait")?.metadata.content).toBe("picture");
});

test("a result doesn't reach a past in which the node had not asked for it", () => {
  const canvas = open([node("a", 0, { content: "old", status: "success" })]);
  // Here the user asks for a new picture, which clears the old one. The step before holds the
  // finished old picture, and the result must not replace that one.
  canvas.board.edit({ nodes: [node("a", 0, { content: "", status: "loading" })] });
  vi.advanceTimersByTime(200);
  canvas.happen("a", { content: "new", status: "success" });
  canvas.history.undo();
  expect(canvas.board.node("a")?.metadata.content).toBe("old");
});

// The node is added as a step, and its prompt then arrives as a change of its own. The undo leaves
// the node in the redo list alone, which the next edit empties.
test("a result whose node was undone away can be had again after other work, a copy of it is just gone", () => {
  const canvas = open([node("a")]);
  const add = (...nodes: CanvasNode[]) =>
    canvas.history.step(() => canvas.board.edit((state) => ({ nodes: [...state.nodes, ...nodes] })));
  const ids = () => canvas.board.getState().nodes.map(({ id }) => id);
  const typedPrompt = { text: "a cat", sent: "a cat" };
  add(node("made"));
  canvas.happen("made", { typedPrompt, status: "loading" });
  canvas.history.undo();
  // Committing this move ends redo. The history then puts a content with "made" in front of the
  // one without it, so the first undo takes back the move and the second brings the node.
  canvas.move("a", 1);
  // The run ends while its node is in no step but a past one; the update has to reach it there.
  canvas.history.settleDeleted((nodes) =>
    nodes.map((one) => ({ ...one, metadata: { ...one.metadata, status: "success", content: "cat" } })),
  );
  canvas.history.undo();
  expect(ids()).toEqual(["a"]);
  canvas.history.undo();
  expect([ids(), canvas.board.node("made")?.metadata.content]).toEqual([["a", "made"], "cat"]);

  // This one has the prompt and the content of "made", which is on the board. It isn't worth a
  // step of its own, so after the move is undone the last undo finds nothing. Otherwise that undo
  // would bring "copy" back.
  add(node("copy", 9, { typedPrompt, content: "cat" }));
  canvas.history.undo();
  canvas.move("a", 2);
  canvas.history.undo();
  canvas.history.undo();
  expect(ids()).toEqual(["a", "made"]);
});

test("a generated picture that is deleted after an undo comes back once", () => {
  const typedPrompt = { text: "a cat", sent: "a cat" };
  const canvas = open([node("text"), node("made", 0, { typedPrompt, content: "cat" })]);
  canvas.move("text", 5);
  canvas.history.undo();
  // At this point the redo list still holds "made", but so does the content that is being left. It
  // therefore doesn't count as a result that undo took away, and the deletion is the only step.
  canvas.history.step(() => canvas.board.edit(({ nodes }) => ({ nodes: nodes.slice(0, 1) })));
  // The first undo brings the picture back; the second has no step left and must change nothing,
  // above all not add the picture again.
  for (let times = 0; times < 2; times += 1) {
    canvas.history.undo();
    expect(canvas.board.getState().nodes.map(({ id }) => id)).toEqual(["text", "made"]);
  }
});

test("redo brings no line back to a node that another machine has deleted", () => {
  const canvas = open([node("a"), node("b")]);
  const line = { id: "c", fromNodeId: "a", toNodeId: "b" };
  canvas.history.step(() => canvas.board.edit({ connections: [line] }));
  canvas.history.undo();
  // The deletion comes from outside, so redo stays possible, but the step ahead loses the node. A
  // line restored without that end would lead nowhere.
  canvas.board.settle(({ nodes }) => ({ nodes: nodes.slice(0, 1) }));
  canvas.history.redo();
  expect(canvas.board.getState().connections).toEqual([]);
});

// In each row `before` is what the node starts with, `chosen` is the user's step, `happened` comes
// in by itself afterwards, and `undone` is what undo must show. The file row and the last one
// differ in the storage key: with keys, B turning into B2 is a new address of file b, and undo
// returns to A. Without them "bc" is newer writing, and undo leaves it.
test.each<[string, Record<"before" | "chosen" | "happened" | "undone", NodeMetadata>]>([
  [
    "a picture that came after the refused one beside it was deleted",
    {
      before: { status: "loading", images: [picture("refused"), picture("a")] },
      chosen: { status: "loading", images: [picture("a")], primaryImageId: "a", content: "" },
      happened: { status: "success", images: [picture("a", "A")], content: "A" },
      undone: { images: [picture("refused"), picture("a", "A")], primaryImageId: "a", content: "A" },
    },
  ],
  [
    "the picture of before, though the other one has got a new address",
    {
      before: { images: [picture("a", "A"), picture("b", "B")], primaryImageId: "a", content: "A", storageKey: "a" },
      chosen: { primaryImageId: "b", content: "B", storageKey: "b" },
      happened: { images: [picture("a", "A2"), picture("b", "B2")], content: "B2" },
      undone: { primaryImageId: "a", content: "A2", storageKey: "a" },
    },
  ],
  [
    "the file of before, though the one in its place has got a new address",
    {
      before: { content: "A", storageKey: "a" },
      chosen: { content: "B", storageKey: "b" },
      happened: { content: "B2" },
      undone: { content: "A", storageKey: "a" },
    },
  ],
  [
    "a whole text that was written on while another one was looked at",
    {
      before: { texts: [text("a", "once"), text("b", "B")], primaryTextId: "a", content: "once" },
      chosen: { primaryTextId: "b", content: "B" },
      happened: { texts: [text("a", "once upon a time"), text("b", "B")] },
      undone: { primaryTextId: "a", content: "once upon a time" },
    },
  ],
  [
    "the words that another machine has written since",
    { before: { content: "a" }, chosen: { content: "b" }, happened: { content: "bc" }, undone: { content: "bc" } },
  ],
])("undo shows %s", (_, { before, chosen, happened, undone }) => {
  const canvas = open([node("n", 0, before)]);
  canvas.history.step(() => changeMetadata(canvas.board, "n", chosen));
  canvas.happen("n", happened);
  canvas.history.undo();
  // Matches the listed keys only; lists inside must agree in length too.
  expect(canvas.board.node("n")?.metadata).toMatchObject(undone);
  canvas.history.redo();
  // Redo must not return to the bare choice: where both name a key, what happened later wins.
  expect(canvas.board.node("n")?.metadata).toMatchObject({ ...chosen, ...happened });
});

// The run's node and line are added to the past as well, so going back to it doesn't remove them.
test("nodes that a run adds stay when an earlier step is undone", () => {
  const canvas = open([node("a")]);
  canvas.move("a", 5);
  canvas.board.settle((state) => ({
    nodes: [...state.nodes, node("result")],
    connections: [{ id: "c", fromNodeId: "a", toNodeId: "result" }],
  }));
  canvas.history.undo();
  expect(canvas.x("a")).toBe(0);
  expect(canvas.board.node("result")).toBeDefined();
  expect(canvas.board.getState().connections).toHaveLength(1);
});

test("films that a script gets don't keep its shots, moods and chosen versions from coming back", () => {
  const shots = ["one", "two", "three"].map((shotId, index) => createScriptShot(index + 1, { shotId }));
  const shotVideoVersions = { two: addShotVideoVersion([{ nodeId: "old", no: 1 }], "newer") };
  const script = { ...createDefaultScript(), output: { status: "idle" as const, shots, shotVideoVersions } };
  const canvas = open([{ ...node("s", 0, { script }), type: "script" }]);
  const output = () => scriptOf(canvas.board.node("s"))?.output as ScriptOutput;
  // Changes the script's output as the user or as a run, and lets the delay pass so that each edit
  // is its own step.
  const change = (by: "edit" | "settle", patch: (output: ScriptOutput) => Partial<ScriptOutput>) => {
    canvas.board[by](({ nodes }) => ({
      nodes: withScript(nodes, "s", (now) => ({ ...now, output: { ...now.output, ...patch(now.output) } })),
    }));
    vi.advanceTimersByTime(200);
  };
  change("edit", ({ shots }) => ({ shots: shots.map((shot) => (shot.no === 1 ? { ...shot, mood: "calm" } : shot)) }));
  change("edit", ({ shotVideoVersions }) => ({
    shotVideoVersions: { two: promoteShotVideoVersion(shotVideoVersions?.two, "old") ?? [] },
  }));
  // Takes away shots one and three; shot two becomes number 1. The film that follows is for shot
  // one, which isn't in the list at that time.
  change("edit", ({ shots }) => ({ shots: renumberShots(shots.filter(({ no }) => no === 2)) }));
  change("settle", ({ shotVideoVersions }) => ({
    expandedShotNodes: { one: "film" },
    shotVideoVersions: { ...shotVideoVersions, one: addShotVideoVersion(undefined, "film") },
  }));
  // Number and mood of each shot, such as "1calm", and the node of the version that stands first
  // for shot two.
  const seen = () => [
    output().shots.map(({ no, mood }) => `${no}${mood}`),
    output().shotVideoVersions?.two?.[0]?.nodeId,
  ];
  expect(seen()).toEqual([["1"], "old"]);
  canvas.history.undo();
  expect(seen()).toEqual([["1calm", "2", "3"], "old"]);
  // Two undos at once, for the chosen version and for the mood. The film's entry has to outlast
  // both.
  canvas.history.undo();
  canvas.history.undo();
  expect(seen()).toEqual([["1", "2", "3"], "newer"]);
  expect(output().expandedShotNodes).toEqual({ one: "film" });
  canvas.history.redo();
  expect([seen()[0], output().shotVideoVersions?.one]).toEqual([["1calm", "2", "3"], [{ nodeId: "film", no: 1 }]]);
});

test("a prompt that was confirmed comes back with its shot, whatever was composed in its place", () => {
  const shot = createScriptShot(1, { shotId: "one", composed: true, finalPrompt: "by hand" });
  const script = { ...createDefaultScript(), output: { status: "idle" as const, shots: [shot] } };
  const canvas = open([{ ...node("s", 0, { script }), type: "script" }]);
  const shotNow = () => scriptOf(canvas.board.node("s"))?.output.shots[0];
  const change = (by: "edit" | "settle", next: Partial<ScriptShot>) => {
    canvas.board[by](({ nodes }) => ({
      nodes: withScript(nodes, "s", (now) => ({ ...now, output: { ...now.output, shots: [{ ...shot, ...next }] } })),
    }));
    vi.advanceTimersByTime(200);
  };
  // `change` builds the shot from the original one, so the second call has to repeat these edits,
  // or it would take back the mood as well.
  const edited = { mood: "calm", composed: false };
  change("edit", { ...edited, finalPrompt: undefined });
  change("settle", { ...edited, finalPrompt: "composed" });
  // The composed prompt answers the edit. The shot of before had a confirmed prompt, and that must
  // return unchanged.
  canvas.history.undo();
  expect(shotNow()).toMatchObject({ mood: "", composed: true, finalPrompt: "by hand" });
  canvas.history.redo();
  expect(shotNow()).toMatchObject({ mood: "calm", composed: false, finalPrompt: "composed" });
});
