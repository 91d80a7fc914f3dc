/*
 * Feeds small node lists to `applyTaskStateToNodes` and `applyTaskDelivery`, often passing the
 * list that one call returns to the next, as successive news of tasks would. Expectations with
 * `toBe` on a list check identity: the very same list must come back when nothing changes.
 */
import { expect, test } from "vitest";
import type { CanvasNode, ImageItem, NodeMetadata } from "../../types/canvas.ts";
import type { RemoteMediaTaskStatus } from "../../types/remote-task.ts";
import { applyTaskDelivery, applyTaskStateToNodes, type TaskState } from "./node-state.ts";

const node = (id: string, type: string, metadata: NodeMetadata = {}): CanvasNode => ({
  ...{ id, type, metadata, title: "", position: { x: 0, y: 0 }, width: 1, height: 1 },
});
const item = (id: string): ImageItem => ({
  ...{ id, status: "loading", content: "", naturalWidth: 0, naturalHeight: 0, bytes: 0, mimeType: "" },
});
/**
 * Without an `itemId` the task addresses the node itself instead of one of its pictures.
 */
const taskOf = (status: RemoteMediaTaskStatus, itemId?: string, submittedAt = 1): TaskState => ({
  ...{ id: `task-${itemId}`, status, submittedAt, capability: "image" },
  target: { projectId: "p", canvasId: "c", nodeId: "picture", itemId, sourceNodeId: "config" },
});
const picture = (key: string) => ({ url: key, storageKey: `image:${key}`, bytes: 1, mimeType: "image/png", width: 2 });
const deliver = (nodes: CanvasNode[], task: TaskState, key: string) =>
  applyTaskDelivery(nodes, { task, output: { capability: "image", value: picture(key) } });

/**
 * The picture node comes first and its configuration node second; the tests pick them out by that
 * order.
 */
const waiting = () => [node("picture", "image", { images: ["a", "b"].map(item) }), node("config", "config")];

test("a node of several pictures is as far as the best of them, and so is its configuration node", () => {
  // Picture "b" is still loading, so one failure doesn't yet make the node fail.
  const failed = applyTaskStateToNodes(waiting(), { ...taskOf("failed", "a"), error: "refused" });
  expect(failed.map(({ metadata }) => metadata.status)).toEqual(["loading", "loading"]);
  // This task brings no error text, so "b" gets "timed_out" as its details. The node tells those
  // of its first picture, "refused".
  const both = applyTaskStateToNodes(failed, taskOf("timed_out", "b"));
  expect(both[1]?.metadata).toEqual({ status: "error", errorDetails: "refused" });
  // A timed-out task may still deliver; only one that has succeeded is closed. "a" stays failed,
  // yet one success is enough for the node.
  const [arrived, config] = deliver(both, taskOf("pending", "b"), "x");
  expect([arrived?.metadata.status, config?.metadata.status]).toEqual(["success", "success"]);
  expect(arrived?.metadata).toMatchObject({ content: "x", storageKey: "image:x", primaryImageId: "b" });
});

test("an empty node takes the shape of its first picture around its centre; the next one leaves it", () => {
  // The centre lies at 170, 120. A square picture keeps the height of 240 and narrows the width to
  // 240, so x becomes 170 - 120 = 50.
  const empty = { ...node("picture", "image", { images: ["a", "b"].map(item) }), width: 340, height: 240 };
  const square = (nodes: CanvasNode[], id: string, width: number) => {
    const value = { ...picture(id), width, height: 1024 };
    return applyTaskDelivery(nodes, { task: taskOf("pending", id), output: { capability: "image", value } });
  };
  const first = square([empty], "a", 1024);
  expect(first).toMatchObject([{ position: { x: 50, y: 0 }, width: 240, height: 240 }]);
  // Twice as wide as high, this picture would change the shape if the node were still empty.
  expect(square(first, "b", 2048)).toMatchObject([{ position: { x: 50, y: 0 }, width: 240, height: 240 }]);
});

test("when the picture that a node showed is deleted, it shows the next one that arrives", () => {
  const [node, config] = waiting() as [CanvasNode, CanvasNode];
  // Empty content with a primary picture still named is what a deletion leaves behind.
  const left = { ...node, metadata: { ...node.metadata, content: "", primaryImageId: "a" } };
  const [shown] = deliver([left, config], taskOf("pending", "b"), "x");
  expect(shown?.metadata).toMatchObject({ content: "x", primaryImageId: "b" });
  // "a" arrives last and fills its own item, but the node goes on showing "b", although "a" was
  // its primary picture before.
  const [after] = deliver(deliver([left, config], taskOf("pending", "b"), "x"), taskOf("pending", "a"), "y");
  expect(after?.metadata).toMatchObject({
    content: "x",
    primaryImageId: "b",
    images: [{ content: "y" }, { content: "x" }],
  });
});

test("a file that is put into a waiting node stays there, whatever becomes of the task", () => {
  // The capability must equal the node's type, or no place would be found for that reason alone
  // and the test would prove nothing.
  const task: TaskState = {
    ...taskOf("pending"),
    capability: "video",
    target: { projectId: "p", canvasId: "c", nodeId: "film" },
  };
  // Content with status "success" and no `remoteTask` marks a file of the user's own.
  const own = { content: "own", status: "success" } as const;
  const nodes = [node("film", "video", own)];
  expect(applyTaskStateToNodes(nodes, task)).toBe(nodes);
  const output = {
    capability: "video",
    value: { url: "made", storageKey: "video:1", bytes: 1, mimeType: "video/mp4" },
  } as const;
  expect(applyTaskDelivery(nodes, { task, output })).toBe(nodes);
  // One that is made anew holds its former film meanwhile.
  const [again] = applyTaskDelivery([node("film", "video", { ...own, status: "loading" })], { task, output });
  expect(again?.metadata).toMatchObject({ content: "made", status: "success", remoteTask: { status: "succeeded" } });
});

test("what has arrived stays, whatever is said of its task later, and comes only once", () => {
  const nodes = deliver(waiting(), taskOf("pending", "a"), "x");
  // The delivery has stored the task as succeeded, though it was handed over as pending; that is
  // what turns away both later calls.
  expect(applyTaskStateToNodes(nodes, taskOf("interrupted", "a"))).toBe(nodes);
  expect(deliver(nodes, taskOf("pending", "a"), "y")).toBe(nodes);
});

test("a task has no say over a place that a newer one has taken", () => {
  // Submitted at 2 against 1. Only a strictly later task with another id shuts out the older one.
  const nodes = applyTaskStateToNodes(waiting(), { ...taskOf("pending", "a", 2), id: "newer" });
  expect(deliver(nodes, taskOf("pending", "a"), "x")).toBe(nodes);
});

test("a configuration node doesn't wait for a node that was deleted", () => {
  const config = node("config", "config", { status: "loading" });
  // The list holds no picture node, so the task has no place. While it is active its configuration
  // node is left as it is; once it is over, nothing else waits and the node turns idle.
  expect(applyTaskStateToNodes([config], taskOf("pending"))[0]).toBe(config);
  expect(applyTaskStateToNodes([config], taskOf("interrupted"))[0]?.metadata).toEqual({ status: "idle" });
});
