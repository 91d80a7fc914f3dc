/*
 * Checks the rules that decide what a canvas node shows and how an edit changes it. Helpers build
 * a node, a picture entry and a board with a single node. The board tests run an action on it and
 * read the node back from the board, since the actions change the board instead of returning a
 * result. The other tests call pure functions on a node or task and compare what comes out.
 */
import { beforeAll, expect, test } from "vitest";
import { registerBuiltinNodeTypes } from "../../project/model/builtin-node-types.ts";
import type { CanvasNode, ImageItem, NodeMetadata } from "../../types/canvas.ts";
import type { NodeRemoteTaskSummary } from "../../types/remote-task.ts";
import { frameSpot } from "../open/actions/capture-frame.ts";
import { stepFontSize, toggleFreeResize, writeText } from "../open/actions/change-node.ts";
import { deleteItem, setPrimaryItem } from "../open/actions/stack-items.ts";
import { createBoard } from "../open/board.ts";
import { copyEdge } from "../open/view/image-copies.ts";
import { taskActivity } from "./bodies/remote-task-badge.tsx";
import { imageInfo } from "./frame/image-info-label.tsx";
import { bodyKindOf } from "./node-body.tsx";
import { nodeJson } from "./node-info-dialog.tsx";

/**
 * Gives a 300 by 200 node at the origin unless a size is passed, so its middle lies at y 100. The
 * expected positions below are counted from that.
 */
const node = (type: string, metadata: NodeMetadata = {}, size = { width: 300, height: 200 }): CanvasNode => ({
  id: "n",
  type,
  title: "N",
  position: { x: 0, y: 0 },
  ...size,
  metadata,
});
/**
 * A picture has content only when it succeeded. Its natural size of 600 by 300 differs in shape
 * from the default node, so a change of the shown picture becomes visible in the node's height.
 */
const picture = (id: string, status: ImageItem["status"] = "success"): ImageItem => ({
  id,
  status,
  content: status === "success" ? `blob:${id}` : "",
  naturalWidth: 600,
  naturalHeight: 300,
  bytes: 1,
  mimeType: "image/png",
});
const open = (only: CanvasNode) => createBoard({ nodes: [only] });

// Runs once before the first test here, so that code looking a type up by name finds the built-in
// ones.
beforeAll(() => registerBuiltinNodeTypes());

test("what a node shows depends on its entries before its own status", () => {
  const texts = (content: string) => [{ id: "a", status: "error" as const, content }];
  // One finished entry is enough to show the node's own content, although the node and another
  // entry are still loading.
  expect(bodyKindOf(node("image", { status: "loading", images: [picture("a"), picture("b", "loading")] }))).toBe("own");
  expect(bodyKindOf(node("image", { status: "loading", images: [picture("a", "loading")] }))).toBe("loading");
  // An entry with the error status counts by its text: an empty one leaves the node failed, while
  // "kept" in the next case is still shown.
  expect(bodyKindOf(node("text", { status: "error", texts: texts("") }))).toBe("failed");
  expect(bodyKindOf(node("text", { status: "error", texts: texts("kept") }))).toBe("own");
  // Without a list of entries the node's own status decides, so old content doesn't hide the
  // failure.
  expect(bodyKindOf(node("video", { status: "error", content: "old" }))).toBe("failed");
});

test("without its first picture a stack shows the next one, or nothing of the old one", () => {
  // The second picture has its own storage key and the failed third has none, which tells a key
  // that was carried over from one that was replaced or dropped.
  const images = [picture("a"), { ...picture("b"), storageKey: "image:b" }, picture("c", "error")];
  const stack = node("image", { content: "blob:a", storageKey: "image:a", status: "success", images, count: 3 });
  const board = open(stack);
  board.set({ expandedBatchNodeIds: new Set(["n"]) });
  deleteItem(board, "n", "a");
  // The new picture is twice as wide as high, so a width of 300 gives a height of 150. Keeping the
  // middle at y 100 moves the top to 100 - 75 = 25.
  expect(board.node("n")).toMatchObject({
    // The same middle, and the shape of the picture that is there now.
    position: { x: 0, y: 25 },
    height: 150,
    metadata: { content: "blob:b", storageKey: "image:b", primaryImageId: "b", count: 2, status: "success" },
  });
  // Two entries are left, so the stack stays open. Deleting one more leaves a single entry and
  // closes it.
  expect(board.getState().expandedBatchNodeIds.size).toBe(1);
  deleteItem(board, "n", "b");
  expect(board.node("n")?.metadata).toMatchObject({ content: "", primaryImageId: "c", status: "error" });
  // Checked apart from the match above, which would not notice a leftover key of the deleted
  // picture.
  expect(board.node("n")?.metadata.storageKey).toBeUndefined();
  expect(board.getState().expandedBatchNodeIds.size).toBe(0);

  const before = board.getState().nodes;
  setPrimaryItem(board, "n", "c");
  // Compares by identity: choosing the failed entry that is already the primary one must leave the
  // very same node list, not an equal copy.
  expect(board.getState().nodes).toBe(before);
});

test("a stack goes on showing a picture as long as it has one", () => {
  const images = [picture("a", "error"), picture("b"), picture("c")];
  const board = open(node("image", { content: "blob:b", primaryImageId: "b", status: "success", images }));
  deleteItem(board, "n", "b");
  // The failed picture comes first in the list, yet the finished one after it is taken.
  expect(board.node("n")?.metadata).toMatchObject({ content: "blob:c", primaryImageId: "c", status: "success" });
});

test("a stack stays at work while one of its pictures is still being made", () => {
  const images = [picture("a"), picture("b", "error"), picture("c", "loading")];
  const board = open(node("image", { content: "blob:a", status: "loading", images }));
  deleteItem(board, "n", "b");
  // The shown picture is finished, but the third entry is still loading, and that keeps the node's
  // status.
  expect(board.node("n")?.metadata.status).toBe("loading");
});

test("typing changes the shown alternative; the font keeps its limits; a locked picture takes its ratio back", () => {
  const texts = ["a", "b"].map((id) => ({ id, status: "success" as const, content: id }));
  const board = open(node("text", { content: "b", texts, primaryTextId: "b" }));
  writeText(board, "n", "new");
  // The text is written twice, to the node's content and to the entry named by the primary id. The
  // other alternative stays as it was.
  expect(board.node("n")?.metadata).toMatchObject({ content: "new", texts: [{ content: "a" }, { content: "new" }] });
  // Twenty steps are enough to reach the upper limit of 32, and the same number from there reaches
  // the lower limit of 10.
  for (let i = 0; i < 20; i++) stepFontSize(board, "n", 1);
  expect(board.node("n")?.metadata.fontSize).toBe(32);
  for (let i = 0; i < 20; i++) stepFontSize(board, "n", -1);
  expect(board.node("n")?.metadata.fontSize).toBe(10);

  const image = open(node("image", { freeResize: true, naturalWidth: 300, naturalHeight: 100 }));
  toggleFreeResize(image, "n");
  // A ratio of 3 to 1 at a width of 300 gives a height of 100, and the middle at y 100 puts the
  // top at 50.
  expect(image.node("n")).toMatchObject({ height: 100, position: { y: 50 }, metadata: { freeResize: false } });
});

test("a captured frame goes right of its film, below whatever is there", () => {
  const size = { width: 400, height: 200 };
  const blocker = { ...node("text"), position: { x: 500, y: 100 } };
  expect(frameSpot(node("video"), size, [])).toEqual({ x: 396, y: 0 });
  // The frame would cover x 396 to 796 and y 0 to 200, which overlaps the blocker at 500, 100. It
  // keeps its column and moves down past the blocker's lower edge at 300.
  expect(frameSpot(node("video"), size, [blocker])).toEqual({ x: 396, y: 448 });
});

test("a task says what it waits for before what it does", () => {
  const task: NodeRemoteTaskSummary = { id: "t", status: "pending", submittedAt: 0 };
  // Each case adds a field that outranks the one before: a running phase over the pending status,
  // a recovery phase over the running one, and waiting for the network over both.
  const keys = [
    task,
    { ...task, phase: "running" as const },
    { ...task, phase: "running" as const, recoveryPhase: "confirming" as const },
    { ...task, status: "waiting_network" as const, recoveryPhase: "confirming" as const },
  ].map((one) => taskActivity(one).split(".").at(-1));
  expect(keys).toEqual(["queued", "running", "confirmingSubmission", "waitingNetwork"]);
});

test("a picture's label, its record as text and the size of its copy", () => {
  const size = { naturalWidth: 800, naturalHeight: 600 };
  // 153600 bytes divided by 1024 are 150 KB. In the next case the byte count is zero and the
  // natural size is missing, so the label has no KB part and falls back to the node's own size.
  expect(imageInfo(node("image", { ...size, bytes: 153_600 }))).toBe("800 x 600 · 150 KB");
  expect(imageInfo(node("image", { bytes: 0 }))).toBe("300 x 200");
  const json = nodeJson(node("image", { content: "data:image/png;base64,AAAA", prompt: "data:image/x" }));
  // Image data in the content is replaced by a short mark, while a prompt that merely begins like
  // a data address is kept word for word.
  expect(JSON.parse(json).metadata).toEqual({ content: "[base64 image]", prompt: "data:image/x" });
  // A small first number alone doesn't ask for a copy: 300 with 4000 gives 512, but 10 with 1024
  // gives null.
  expect([copyEdge(300, 4000), copyEdge(1500, 4000), copyEdge(2100, 4000), copyEdge(10, 1024)]).toEqual([
    512,
    null,
    null,
    null,
  ]);
});
