/*
 * Pins down group geometry and connection direction with small hand-placed nodes. A node's place
 * in the array is its depth, later ones lying on top. Where toBe compares arrays, the very same
 * array must come back because nothing had to change.
 */
import { expect, test } from "vitest";
import type { CanvasNode } from "../../types/canvas.ts";
import { createCanvasNode } from "../model/node-factory.ts";
import { connectionAnchorPoint, resolveConnectionDirection } from "./connections.ts";
import { findGroupDropTarget, fitNodesIntoGroup, settleGroupMembership } from "./groups.ts";

const at = (id: string, type: string, x: number, y: number, width: number, height = width): CanvasNode => ({
  ...createCanvasNode(type, { x: 0, y: 0 }),
  id,
  position: { x, y },
  width,
  height,
});
const places = (nodes: readonly CanvasNode[]) =>
  nodes.map(({ position, metadata }) => [position.x, position.y, metadata.groupId]);

test("nodes fall into the topmost group that holds one of their middles, edges included", () => {
  // The node's middle is (200, 10), on the right edge of "low" and inside "high", so both hold it
  // and the later one wins.
  const [low, high] = [at("low", "group", 0, 0, 200), at("high", "group", 100, 0, 200)];
  const node = at("n", "image", 190, 0, 20);
  expect(findGroupDropTarget(["n"], [low, high, node])).toBe(high);
  expect(findGroupDropTarget(["n"], [low, node])).toBe(low);
  expect(findGroupDropTarget(["n"], [low, { ...node, position: { x: 191, y: 0 } }])).toBeUndefined();
  // A group among the dragged nodes rules out a target for all of them.
  expect(findGroupDropTarget(["n", "high"], [low, high, node])).toBeUndefined();
});

test("members keep their places to each other inside the group's padding", () => {
  const group = at("g", "group", 0, 0, 348);
  const nodes = [group, at("a", "image", -50, 300, 100), at("b", "image", 60, 310, 100)];
  // Together the two span x -50 to 160 and y 300 to 410, and the room inside the padding is 24 to
  // 324. So they move by 24 + 50 = 74 and 324 - 410 = -86.
  expect(places(fitNodesIntoGroup(["a", "b"], nodes, group))).toEqual([
    [0, 0, undefined],
    [24, 214, "g"],
    [134, 224, "g"],
  ]);
  const wide = [at("a", "image", 200, 50, 500, 10), group];
  // 500 is wider than the room of 300, so the left edge is aligned to 24 and the rest sticks out.
  expect(places(fitNodesIntoGroup(["a"], wide, group))[0]).toEqual([24, 50, "g"]);
  expect(fitNodesIntoGroup(["g"], nodes, group)).toBe(nodes);
});

test("a node dragged out of every group belongs to none; one that is right stays untouched", () => {
  const group = at("g", "group", 0, 0, 200);
  const member = { ...at("n", "image", 500, 0, 20), metadata: { groupId: "g", content: "x" } };
  const [, free] = settleGroupMembership(["n"], [group, member]);
  expect(free?.metadata).toEqual({ content: "x" });
  const nodes = [group, at("n", "image", 500, 0, 20)];
  expect(settleGroupMembership(["n"], nodes)).toBe(nodes);
  // "other" covers "g" and lies above it, so dragging "n" alone would move it there. With "g"
  // dragged along, it keeps its group.
  const moved = [
    group,
    { ...at("n", "image", 50, 50, 20), metadata: { groupId: "g" } },
    at("other", "group", 0, 0, 200),
  ];
  expect(settleGroupMembership(["g", "n"], moved)).toBe(moved);
});

test("connections run from outputs to inputs, whichever end they are drawn from, and into configuration nodes", () => {
  const nodes = ["text", "image", "config", "config", "group"].map((type, index) =>
    at(`${type}${index}`, type, 0, 0, 10),
  );
  // Start, end, handle and result. A target handle swaps the ends unless the end is a
  // configuration node, as the second row shows.
  const directions = [
    ["text0", "config2", "source", "text0>config2"],
    ["text0", "config2", "target", "text0>config2"],
    ["config2", "image1", "target", "image1>config2"],
    ["config2", "image1", "source", "config2>image1"],
    ["image1", "text0", "target", "text0>image1"],
    ["image1", "text0", "source", "image1>text0"],
    ["config2", "config3", "source", undefined],
    ["image1", "group4", "source", undefined],
    ["image1", "image1", "source", undefined],
    ["image1", "gone", "source", undefined],
  ] as const;
  for (const [start, end, handle, expected] of directions) {
    const found = resolveConnectionDirection(start, end, nodes, handle);
    expect(found && `${found.fromNodeId}>${found.toNodeId}`, `${start} ${end} ${handle}`).toBe(expected);
  }
  const node = at("n", "image", 10, 20, 100, 50);
  // The height is 20 + 50 / 2 = 45. A line from an output meets the left edge at 10, one from an
  // input the right edge at 10 + 100 = 110.
  expect(connectionAnchorPoint(node, { nodeId: "m", handleType: "source" })).toEqual({ x: 10, y: 45 });
  expect(connectionAnchorPoint(node, { nodeId: "m", handleType: "target" })).toEqual({ x: 110, y: 45 });
});
