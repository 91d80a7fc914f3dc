import { expect, test } from "vitest";
import { createDefaultScript, createScriptShot } from "../../../lib/script/record.ts";
import { scriptOf } from "../../../project/model/script-node.ts";
import type { CanvasNode, NodeMetadata } from "../../../types/canvas.ts";
import { copyMetadata, copyNodes } from "./clipboard.ts";
import { findConnectionTarget } from "./connection-drag.ts";
import { resizeRatio, resizeRect } from "./resize-node.ts";

const node = (id: string, type: string, x = 0, metadata: NodeMetadata = {}): CanvasNode => ({
  id,
  type,
  title: id,
  position: { x, y: 0 },
  width: 340,
  height: 240,
  metadata,
});

test.each([
  { corner: "bottom-left", dx: 200, dy: 0, ratio: null, becomes: { x: 120, y: 0, width: 220, height: 240 } },
  { corner: "top-left", dx: 400, dy: 400, ratio: null, becomes: { x: 120, y: 80, width: 220, height: 160 } },
  { corner: "bottom-right", dx: 60, dy: 10, ratio: 2, becomes: { x: 0, y: 0, width: 400, height: 200 } },
  // The height is corrected first, then the width: a tall film stays tall.
  { corner: "bottom-right", dx: -300, dy: 0, ratio: 0.5, becomes: { x: 0, y: 0, width: 220, height: 440 } },
  { corner: "top-right", dx: -300, dy: 0, ratio: 4, becomes: { x: 0, y: 80, width: 640, height: 160 } },
] as const)("pulling the $corner corner by $dx, $dy keeps the opposite one", ({ corner, dx, dy, ratio, becomes }) => {
  expect(resizeRect({ x: 0, y: 0, width: 340, height: 240 }, corner, dx, dy, ratio)).toEqual(becomes);
});

test("every film keeps its ratio, a picture unless it is free, a text never", () => {
  const size = { naturalWidth: 1600, naturalHeight: 900 };
  expect(resizeRatio(node("v", "video", 0, { ...size, freeResize: true }))).toBeCloseTo(16 / 9);
  expect(resizeRatio(node("i", "image", 0, size))).toBeCloseTo(16 / 9);
  expect(resizeRatio(node("i", "image", 0, { ...size, freeResize: true }))).toBeNull();
  expect(resizeRatio(node("t", "text"))).toBeNull();
});

test("a dropped connection joins what lies under it before what is near, and never two configuration nodes", () => {
  const nodes = [
    node("start", "text", -1000),
    node("under", "image"),
    node("beside", "image", 350),
    node("conf", "config", 2000),
  ];
  const find = (x: number, startId = "start", k = 1) =>
    findConnectionTarget(nodes, nodes, { x, y: 120 }, { nodeId: startId, handleType: "source" }, k);
  expect(find(330).nodeId).toBe("under");
  expect(find(345).nodeId).toBe("beside");
  expect(find(1400)).toEqual({ nodeId: null, refusedId: null });
  expect(find(1900, "start", 0.3).nodeId).toBe("conf");
  nodes.push(node("other", "config", 3000));
  expect(find(2100, "other")).toEqual({ nodeId: null, refusedId: "conf" });
});

test("copies belong to the copied group, keep inner connections and wait for no run", () => {
  const remoteTask = { id: "t", status: "pending", submittedAt: 0 } as const;
  const mentions = { text: "Image 1", nodes: { "Image 1": "a", "Image 2": "nobody" } };
  const source = {
    nodes: [
      node("g", "group"),
      node("a", "image", 0, { groupId: "g", mentions, reference3dViews: { a: "left", nobody: "top" } }),
      node("b Copy", "text", 0, { groupId: "elsewhere", prompt: "@[node:a] @[node:nobody] @[asset:a]" }),
    ],
    connections: [
      { id: "in", fromNodeId: "b Copy", toNodeId: "a", lineage: true },
      { id: "out", fromNodeId: "a", toNodeId: "nobody" },
    ],
  };
  const { nodes, connections } = copyNodes(source, { x: 1000, y: 1000 });
  expect(nodes.map(({ title }) => title)).toEqual(["g Copy", "a Copy", "b Copy"]);
  expect(nodes.map(({ metadata }) => metadata.groupId)).toEqual([undefined, nodes[0]?.id, undefined]);
  expect(nodes[2]?.metadata.prompt).toBe(`@[node:${nodes[1]?.id}] @[node:nobody] @[asset:a]`);
  expect(nodes[1]?.metadata.mentions?.nodes).toEqual({ "Image 1": nodes[1]?.id, "Image 2": "nobody" });
  expect(nodes[1]?.metadata.reference3dViews).toEqual({ [nodes[1]?.id ?? ""]: "left", nobody: "top" });
  expect(nodes[0]?.position).toEqual({ x: 830, y: 880 });
  expect(connections).toMatchObject([{ fromNodeId: nodes[2]?.id, toNodeId: nodes[1]?.id, lineage: true }]);

  const picture = { content: "u", naturalWidth: 1, naturalHeight: 1, bytes: 1, mimeType: "" };
  const copy = copyMetadata({
    status: "loading",
    remoteTask,
    primaryImageId: "open",
    images: [
      { id: "open", status: "loading", ...picture, remoteTask },
      { id: "done", status: "success", ...picture },
    ],
  });
  expect(copy).toEqual({
    status: "idle",
    primaryImageId: "done",
    images: [{ id: "done", status: "success", ...picture }],
  });
});

test("a copied script has the films that were copied with it, and none of the original's", () => {
  const refOf = (shotId: string) => ({ shotVideoRef: { scriptNodeId: "script", shotId } });
  const script = {
    ...createDefaultScript(),
    output: {
      status: "done" as const,
      shots: [createScriptShot(1, { shotId: "one", sfxAudio: { name: "rain", storageKey: "k", audioNodeId: "rain" } })],
      expandedShotNodes: { one: "new", two: "other" },
      shotVideoVersions: {
        one: ["new", "old"].map((nodeId, i) => ({ nodeId, no: 2 - i })),
        two: [{ nodeId: "other", no: 1 }],
      },
    },
  };
  const nodes = [node("script", "script", 0, { script }), node("new", "video", 0, refOf("one"))];
  const [whole, film] = copyNodes({ nodes, connections: [] }, { x: 0, y: 0 }).nodes;
  expect(scriptOf(whole)?.output).toMatchObject({
    shots: [{ sfxAudio: { name: "rain", storageKey: "k" } }],
    expandedShotNodes: { one: film?.id },
    shotVideoVersions: { one: [{ nodeId: film?.id, no: 2 }] },
  });
  expect(scriptOf(whole)?.output.shots[0]?.sfxAudio).not.toHaveProperty("audioNodeId");
  expect(film?.metadata.shotVideoRef).toEqual({ scriptNodeId: whole?.id, shotId: "one" });
  expect(copyMetadata(refOf("one"))).toEqual({});
});
