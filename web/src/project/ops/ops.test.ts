/*
 * Runs lists of operations through applyCanvasAgentOps and checks both the canvas that comes out
 * and the receipts. Small helpers build nodes of 100 by 100, canvases and scripts, so the expected
 * places can be worked out by hand. Tables cover refusals and metadata rules, and single cases
 * follow for patches, stacks, paid runs, deletion, placement and scripts. Near the end a
 * repeatable stream of odd input is sent through all kinds of operations, to show that nothing
 * throws and that the result can still be stored.
 */
import { expect, test } from "vitest";
import { createScriptShot } from "../../lib/script/record.ts";
import type { CanvasNode, CanvasSnapshot, ImageItem, NodeMetadata, Point } from "../../types/canvas.ts";
import type { ScriptOutput, ScriptRecord } from "../../types/script.ts";
import { createCanvasNode } from "../model/node-factory.ts";
import { isStoredProject } from "../store/stored-projects.ts";
import { applyCanvasAgentOps, CANVAS_OP_TYPES, summarizeCanvasOps } from "./apply-canvas-ops.ts";
import { findFreeNodePosition } from "./node-placement.ts";

/**
 * Id, place and size are set over what the factory makes. The fixed size of 100 by 100 is what the
 * sums in the placement tests rest on.
 */
const node = (id: string, type = "text", at: Point = { x: 0, y: 0 }, metadata: NodeMetadata = {}): CanvasNode => ({
  ...createCanvasNode(type, at, metadata),
  id,
  position: at,
  width: 100,
  height: 100,
});
/**
 * At scale 1 the view's middle is (600, 360), so a node of 100 by 100 goes to (550, 310) and one
 * of 340 by 240 to (430, 240).
 */
const canvas = (nodes: CanvasNode[], rest: Partial<CanvasSnapshot> = {}): CanvasSnapshot => ({
  projectId: "p",
  canvasId: "c",
  title: "t",
  nodes,
  connections: [],
  selectedNodeIds: [],
  viewport: { x: 0, y: 0, k: 1 },
  viewportSize: { width: 1200, height: 720 },
  ...rest,
});
/**
 * The id joins both ends, so the link from b to c can be named as "bc" in an operation.
 */
const link = (fromNodeId: string, toNodeId: string) => ({ id: `${fromNodeId}${toNodeId}`, fromNodeId, toNodeId });

test("each operation that can't be done says why and changes nothing", () => {
  // Holds a link and a 3D node so that the rows get past the check for missing nodes and reach the
  // later refusals, such as a repeated link or a distance of 0.
  const state = canvas([node("a"), node("b"), node("cube", "3d")], {
    connections: [link("a", "b")],
    selectedNodeIds: ["a"],
  });
  // Each row is an operation, then the type, status and, where it matters, the reason its receipt
  // must show. Status tells bad input (invalid) from input that is well formed but doesn't fit
  // this canvas (skipped). The row with 9000 nested lists must be refused like the others instead
  // of exhausting the stack.
  const table: [unknown, string, string, string?][] = [
    ["x", "unknown", "invalid", "op 结构无法解析"],
    [{ type: "foo" }, "foo", "invalid", "不支持的 op 类型：foo"],
    [{ op: "fitView" }, "unknown", "invalid", "op 结构无法解析"],
    [{ type: "script_generate_storyboard" }, "script_generate_storyboard", "invalid"],
    [{ type: "add_node", id: "a" }, "add_node", "skipped", "节点 id 已存在：a"],
    [{ type: "add_node", id: 5 }, "add_node", "invalid"],
    [{ type: "add_node", position: { x: "left", y: 0 } }, "add_node", "invalid"],
    [{ type: "update_node" }, "update_node", "skipped", "节点不存在：（缺少 id）"],
    [{ type: "update_node", id: "a", patch: { width: Number.NaN } }, "update_node", "invalid"],
    [{ type: "add_node", metadata: { images: [null] } }, "add_node", "invalid", "metadata 中这些字段的值无效：images"],
    [
      { type: "update_node", id: "a", patch: { metadata: { texts: [{ content: "no id" }] } }, metadata: { model: 5 } },
      "update_node",
      "invalid",
      "metadata 中这些字段的值无效：texts、model",
    ],
    [
      { type: "add_node", metadata: { nested: JSON.parse("[".repeat(9000) + "]".repeat(9000)) } },
      "add_node",
      "invalid",
    ],
    [{ type: "delete_node", ids: [], id: "a" }, "delete_node", "skipped", "节点不存在：（未指定 id）"],
    [{ type: "delete_node", ids: ["y", "z"] }, "delete_node", "skipped", "节点不存在：y、z"],
    [{ type: "delete_node", ids: "a", nodeType: "text" }, "delete_node", "invalid"],
    [{ type: "delete_connections" }, "delete_connections", "skipped", "未指定要删除的连线 id"],
    [{ type: "delete_connections", id: "z" }, "delete_connections", "skipped", "连线不存在：z"],
    [{ type: "connect_nodes", fromNodeId: "a" }, "connect_nodes", "invalid", "connect_nodes 缺少 fromNodeId/toNodeId"],
    [{ type: "connect_nodes", fromNodeId: "y", toNodeId: "z" }, "connect_nodes", "skipped", "节点不存在：y、z"],
    [{ type: "connect_nodes", fromNodeId: "a", toNodeId: "b" }, "connect_nodes", "skipped", "连线已存在"],
    [{ type: "set_viewport" }, "set_viewport", "invalid", "set_viewport 缺少 viewport"],
    [{ type: "select_nodes" }, "select_nodes", "invalid", "select_nodes 需要 ids 字段"],
    [{ type: "select_nodes", ids: ["z"] }, "select_nodes", "skipped", "节点不存在"],
    [{ type: "set_3d_camera", nodeId: "a" }, "set_3d_camera", "skipped", "节点不是 3D 节点：a"],
    [
      { type: "set_3d_camera", nodeId: "cube", camera: { azimuth: 0, elevation: 0, distanceRatio: 0 } },
      "set_3d_camera",
      "skipped",
      "摄像机参数非法",
    ],
    [{ type: "add_text_nodes", items: [] }, "add_text_nodes", "invalid", "add_text_nodes.items 不能为空"],
    [{ type: "script_delete_shot", nodeId: "a", shotId: "s" }, "script_delete_shot", "skipped", "不是脚本节点：a"],
  ];
  // All rows run as one list on one canvas, so a single operation that slips through shows up in
  // the comparison of the whole state.
  const { next, receipts } = applyCanvasAgentOps(
    state,
    table.map(([op]) => op),
  );
  expect(next).toEqual(state);
  for (const [index, [, opType, status, reason]] of table.entries()) {
    // A row without a reason leaves the wording open and checks only type and status.
    const receipt = { opIndex: index, opType, status, ...(reason && { reason }) };
    expect(receipts[index]).toMatchObject(receipt);
  }
  // Something that isn't a list gives no receipts at all, as there is no operation to answer for.
  expect(applyCanvasAgentOps(state, "no list")).toEqual({ next: state, receipts: [] });
});

test("new nodes take defaults, then the model's settings, then what was given", () => {
  // Records each call for defaults, to show which mode and model were asked for and that the group
  // asked for none.
  const asked: unknown[] = [];
  const { next, receipts } = applyCanvasAgentOps(
    canvas([]),
    [
      { type: "add_node", nodeType: "image", position: { x: " 10 ", y: "20" }, metadata: { size: "1:1", model: "m" } },
      { type: "add_node", nodeType: "nothing known", x: 5, metadata: { generationMode: "video" } },
      { type: "add_node", nodeType: "group", x: 0, width: "300", height: 0 },
    ],
    (mode, model) => {
      asked.push([mode, model]);
      // The size competes with one given for the image, and the status with the preset's, so both
      // steps of the order can be seen.
      return { size: "16:9", quality: "high", status: "success" };
    },
  );
  const [image, text, group] = next.nodes;
  // The given "1:1" wins over the "16:9" of the settings, while quality, which nobody gave, comes
  // from them. Coordinates written as text, even with spaces, are read as numbers.
  expect(image).toMatchObject({
    type: "image",
    position: { x: 10, y: 20 },
    metadata: { content: "", size: "1:1", quality: "high" },
  });
  // The unknown type became text. Its font size is the preset's, its status comes from the
  // settings, and the missing y counts as 0.
  expect(text).toMatchObject({ type: "text", position: { x: 5, y: 0 }, metadata: { fontSize: 14, status: "success" } });
  // A height of 0 stands for the standard one, here 480. The status stays "idle" because a group
  // gets no model settings.
  expect(group).toMatchObject({ width: 300, height: 480, metadata: { status: "idle" } });
  // The text node asks for "video", since the mode in its metadata goes before its type.
  expect(asked).toEqual([
    ["image", "m"],
    ["video", undefined],
  ]);
  // Each added node takes the selection over, so the last one is left selected.
  expect([next.selectedNodeIds, receipts[2]?.nodeIds]).toEqual([[group?.id], [group?.id]]);
});

test("a patch changes everything but what a node is", () => {
  const camera = { azimuth: 1, elevation: 2, distanceRatio: 3 };
  // The patch names id, type and generationContract, which must have no effect, and gives content
  // both inside the patch and beside it.
  const { next } = applyCanvasAgentOps(
    canvas([
      node("a", "image", { x: 1, y: 2 }, { content: "old", size: "1:1" }),
      node("cube", "3d", undefined, { model3d: { name: "n" } }),
    ]),
    [
      {
        type: "update_node",
        id: "a",
        patch: {
          id: 7,
          type: null,
          title: "T",
          position: { x: "9" },
          generationContract: 1,
          metadata: { content: "p" },
        },
        metadata: { content: "m" },
      },
      { type: "set_3d_camera", nodeId: "cube", camera },
      { type: "set_viewport", viewport: { x: "5", y: 6, k: 99 } },
      { op: "moveNode", nodeId: "cube", position: { x: 3, y: "4" } },
    ],
  );
  // The content beside the patch, "m", wins over "p". The y of 2 is the node's own, as the patch
  // names only x, and the size that nobody mentioned stays.
  expect(next.nodes[0]).toMatchObject({
    id: "a",
    type: "image",
    title: "T",
    position: { x: 9, y: 2 },
    metadata: { content: "m", size: "1:1" },
  });
  expect(next.nodes[0]).not.toHaveProperty("generationContract");
  // The camera joins the model's name instead of replacing it, and the older spelling moveNode
  // still moves the node.
  expect(next.nodes[1]).toMatchObject({ position: { x: 3, y: 4 }, metadata: { model3d: { name: "n", camera } } });
  // The scale of 99 comes out as 5, while x and y pass through as numbers.
  expect(next.viewport).toEqual({ x: 5, y: 6, k: 5 });
});

test("a text that is written anew is the one that its node shows, whatever was generated there", () => {
  // Two finished texts, of which the node shows the second, so a write that went to the first
  // would be noticed.
  const texts = ["1", "2"].map((id) => ({ id, status: "success" as const, content: id }));
  const story = node("a", "text", undefined, { content: "2", texts, primaryTextId: "2" });
  const { next } = applyCanvasAgentOps(canvas([story]), [
    { type: "update_node", id: "a", metadata: { content: "new" } },
  ]);
  // The new words are in the node and in entry 2, the chosen one. Entry 1 keeps its own, so
  // switching back still finds them.
  expect(next.nodes[0]?.metadata).toMatchObject({ content: "new", texts: [{ content: "1" }, { content: "new" }] });
});

test("a picture that is chosen from a stack brings its file and its shape along, a text its words", () => {
  // Empty content makes a picture that has failed. The others are twice as high as they are wide,
  // which the square node has to adapt to.
  const picture = (id: string, content = `blob:${id}`): ImageItem => ({
    ...{ id, status: content ? "success" : "error", content, storageKey: `image:${id}` },
    ...{ naturalWidth: 50, naturalHeight: 100, bytes: 1, mimeType: "image/png" },
  });
  const images = [picture("1"), picture("2"), picture("3", "")];
  const texts = ["1", "2"].map((id) => ({ id, status: "success" as const, content: id }));
  // Both nodes show their first entry to begin with, so choosing the second is a real change, not
  // one that withChosen passes over.
  const state = canvas([
    node("stack", "image", undefined, { content: "blob:1", storageKey: "image:1", primaryImageId: "1", images }),
    node("texts", "text", undefined, { content: "1", primaryTextId: "1", texts }),
  ]);
  const { next } = applyCanvasAgentOps(state, [
    { type: "update_node", id: "stack", metadata: { primaryImageId: "2" } },
    { type: "update_node", id: "texts", metadata: { primaryTextId: "2" } },
  ]);
  // The width shrinks from 100 to 50 for the upright picture, and x moves by (100 - 50) / 2 = 25,
  // so the node's middle stays at 50. File and content both come from entry 2.
  expect(next.nodes).toMatchObject([
    { position: { x: 25 }, width: 50, metadata: { content: "blob:2", storageKey: "image:2", primaryImageId: "2" } },
    { metadata: { content: "2", primaryTextId: "2" } },
  ]);
  // Starts from the first state again, so the choices made above don't count here.
  const { next: written, receipts } = applyCanvasAgentOps(state, [
    { type: "update_node", id: "stack", metadata: { primaryImageId: "3" } },
    { type: "update_node", id: "texts", metadata: { primaryTextId: "2", content: "new" } },
  ]);
  expect(receipts[0]?.reason, "it has failed").toBe("metadata 中这些字段的值无效：primaryImageId");
  // Choosing and writing in one operation puts the new words into the chosen entry and shows them,
  // instead of bringing its old "2" back.
  expect(written.nodes[1]?.metadata).toMatchObject({ content: "new", texts: [{ content: "1" }, { content: "new" }] });
});

/** What becomes of a node whose metadata an operation changes, and what its receipt says. */
function write(type: string, before: NodeMetadata, metadata: object) {
  // The metadata is set as a whole, not handed to the factory, so no defaults get into the exact
  // comparisons.
  const state = canvas([{ ...node("a", type), metadata: before }]);
  const { next, receipts } = applyCanvasAgentOps(state, [{ type: "update_node", id: "a", metadata }]);
  // The reason comes first because an operation that was applied may carry one too, as a note on
  // fields that were kept. Without one the status is returned.
  return [next.nodes[0]?.metadata, receipts[0]?.reason ?? receipts[0]?.status];
}

test("a node never holds what its readers don't expect, and plug-ins keep what they like", () => {
  const file = { backend: "project-file", assetId: "a", relativePath: "a.png", revision: 1 };
  // Builds the expected refusal, with the fields in the order in which they are reported.
  const wrong = (...fields: string[]) => `metadata 中这些字段的值无效：${fields.join("、")}`;
  const stored = { content: "blob:1", storageKey: "image:1" };
  // Each row gives type, metadata before, what is written, what must be there after, and the
  // reason if it isn't plainly applied. Null removes a known field but stays as a value in an
  // unknown one, and numbers and booleans become text where text is expected. Names such as
  // toString must not be mistaken for known fields because every object inherits them. A plug-in's
  // content may have any shape, yet its images and assetRef are still checked.
  const table: [string, NodeMetadata, object, NodeMetadata, string?][] = [
    ["image", { model: "m", prompt: "p" }, { model: null, prompt: null, other: null }, { other: null }],
    [
      "video",
      {},
      { seconds: 5, audioSpeed: 1.5, generateAudio: false },
      { seconds: "5", audioSpeed: "1.5", generateAudio: "false" },
    ],
    ["image", stored, { assetRef: "asset-1", seconds: [] }, stored, wrong("assetRef", "seconds")],
    ["image", stored, { assetRef: file }, stored, wrong("assetRef")],
    ["image", stored, { toString: 1, constructor: null }, { ...stored, toString: 1, constructor: null }],
    ["3d", {}, { model3d: { assetRef: "x" } }, {}, wrong("model3d")],
    ["sticky:note", {}, { content: { rows: 2 }, status: "new" }, { content: { rows: 2 }, status: "new" } as never],
    ["sticky:note", {}, { images: [5], assetRef: {} }, {}, wrong("images", "assetRef")],
    [
      "text",
      { content: "old", texts: [{ id: "1", status: "success", content: "old" }] },
      { content: null },
      { content: "", texts: [{ id: "1", status: "success", content: "" }] },
    ],
  ];
  for (const [type, before, given, after, said = "applied"] of table) {
    // The written metadata is the message, so a failure tells which row it was.
    expect(write(type, before, given), JSON.stringify(given)).toEqual([after, said]);
  }
});

test("what runs have written stays: an order without a trace would be paid once more", () => {
  const kept = (...fields: string[]) => `${fields.join("、")} 由生成任务写入，未更改`;
  // A timed out task hasn't succeeded, so isOpen still counts it as an open order.
  const remoteTask = { id: "t", status: "timed_out" as const, submittedAt: 1 };
  const film: NodeMetadata = { status: "error", errorDetails: "timed_out", remoteTask };
  // The order and its status stay, and the prompt in the same operation is still written. Only the
  // two fields that were held back are named in the note.
  expect(write("video", film, { remoteTask: null, status: "idle", prompt: "p" })).toEqual([
    { ...film, prompt: "p" },
    kept("remoteTask", "status"),
  ]);
  const item = { id: "1", status: "success", content: "blob:1" } as ImageItem;
  // The second picture has no content yet, only its order. Losing the entry would lose the way to
  // its result.
  const images = [item, { ...item, id: "2", content: "", remoteTask }];
  // Null would empty the list, but withPictures starts from the pictures that are there, so
  // nothing goes.
  expect(write("image", { images }, { images: null })).toEqual([{ images }, kept("images")]);
  // Entry 2 exists, so the bare one given for it is dropped and doesn't wipe its task. Entry 3 is
  // new and is added without the task it claims to have.
  const [grown] = write("image", { images }, { images: [{ id: "2" }, { id: "3", remoteTask }] });
  expect(grown).toEqual({ images: [...images, { id: "3" }] });
  // A text behind a spinner, or the word that it has failed, could neither be read nor written.
  expect(write("text", { content: "x", status: "idle" }, { status: "loading" })).toEqual([
    { content: "x", status: "idle" },
    kept("status"),
  ]);
  // A node that is just being added has no runs behind it, so a task in its metadata is not taken
  // over.
  const { next } = applyCanvasAgentOps(canvas([]), [{ type: "add_node", nodeType: "image", metadata: film }]);
  expect(next.nodes[0]?.metadata).not.toHaveProperty("remoteTask");
});

test("deleted nodes take their connections and their selection with them", () => {
  // The links run in both directions between b and c, to show that deleting one leaves the other.
  const state = canvas([node("a"), node("b"), node("c", "image")], {
    connections: [link("a", "b"), link("b", "c"), link("c", "b")],
    selectedNodeIds: ["a", "c"],
  });
  // The unknown id beside "a" must not stop the deletion. The second operation uses the older
  // spelling, with connectionId in place of id.
  const { next, receipts } = applyCanvasAgentOps(state, [
    { type: "delete_node", ids: ["a", "gone"] },
    { op: "deleteConnection", connectionId: "bc" },
  ]);
  // The link from a to b went with node a, and "bc" by its own operation. Only the one from c to b
  // is left, and a is gone from the selection.
  expect([next.nodes.length, next.connections, next.selectedNodeIds]).toEqual([2, [link("c", "b")], ["c"]]);
  expect(receipts[0]?.nodeIds).toEqual(["a"]);
  // Works on the first state again: with neither ids nor id, the type selects a and b, and the
  // image remains.
  const { nodes } = applyCanvasAgentOps(state, [{ type: "delete_node", nodeType: "text" }]).next;
  expect(nodes.map(({ id }) => id)).toEqual(["c"]);
});

test("free spots: beside the anchor ring by ring, else the middle of the view", () => {
  const size = { width: 100, height: 100 };
  // No view size is passed, so the default of 1200 by 720 applies. The rest can replace the
  // viewport.
  const spot = (nodes: CanvasNode[], selectedNodeIds: string[], rest = {}, referenceNodeIds: string[] = []) =>
    findFreeNodePosition({ nodes, selectedNodeIds, viewport: { x: 0, y: 0, k: 1 }, ...rest }, size, {
      referenceNodeIds,
    });
  const anchor = node("a");
  // Right of the anchor in the first ring: 0 + 100 + 48 = 148, centred on its height.
  expect(spot([anchor], ["a"])).toEqual({ x: 148, y: 0 });
  // With the right side taken the left one is next: 0 - 48 - 100 = -148.
  expect(spot([anchor, node("r", "text", { x: 148, y: 0 })], ["a"])).toEqual({ x: -148, y: 0 });
  expect(spot([anchor], [], {}, ["a"])).toEqual({ x: 148, y: 0 });
  // An id that no node has leaves no anchor, so the middle of the view is used: 600 - 50 and 360 -
  // 50.
  expect(spot([anchor], [], {}, ["gone"])).toEqual({ x: 550, y: 310 });
  // A scale that is no number counts as 1, or the place itself would be NaN.
  expect(spot([], [], { viewport: { x: 0, y: 0, k: Number.NaN } })).toEqual({ x: 550, y: 310 });
  // For this size the middle is 600 - 170 = 430 and 360 - 120 = 240, which the rows of text
  // further down start from.
  expect(findFreeNodePosition(canvas([]), { width: 340, height: 240 })).toEqual({ x: 430, y: 240 });
  // Wide enough to cover all spots in all rings, so the search has to give up.
  const wall = { ...node("wall", "group", { x: -5000, y: -5000 }), width: 10_000, height: 10_000 };
  // Without a free spot the node goes to the right at the distance of the last ring: 100 + 8 * 48
  // = 484.
  expect(spot([anchor, wall], ["a"])).toEqual({ x: 484, y: 0 });
  // Without an anchor the fallback is the middle itself, although it is covered.
  expect(spot([wall], [])).toEqual({ x: 550, y: 310 });
});

test("several new nodes stand beside what they are made of, or the selection that the list began with", () => {
  // The two nodes are far apart, so a result shows at once which of them a new node was placed by.
  const state = canvas([node("a"), node("far", "text", { x: 5000, y: 0 })], { selectedNodeIds: ["a"] });
  const add = { type: "add_node", width: 100, height: 100 };
  // The id "gone" belongs to no node and is left out, so "far" alone is the anchor.
  const ofFar = { ...add, anchorNodeIds: ["far", "gone"] };
  const { next } = applyCanvasAgentOps(state, [add, { ...add, anchorNodeIds: ["gone"] }, ofFar, ofFar]);
  // The second node is beside a again, not beside the first new one, though that was selected in
  // between. As the right side is taken, it goes left. The same happens around "far": 5000 + 148,
  // then 5000 - 148.
  expect(next.nodes.slice(2).map(({ position }) => position)).toEqual([
    { x: 148, y: 0 },
    { x: -148, y: 0 },
    { x: 5148, y: 0 },
    { x: 4852, y: 0 },
  ]);
  // On a crowded board they go as far as it takes to hide neither a node nor a title.
  const crowd = Array.from({ length: 400 }, (_, index) =>
    node(`n${index}`, "text", { x: (index % 20) * 110, y: Math.floor(index / 20) * 110 }),
  );
  // The selected node is in column 5 and row 10 of a grid of 20 by 20, whose gaps of 10 are too
  // narrow for a node. The rings find nothing and fall back to (1034, 1100). The nearest spot that
  // hides nothing is below the last row, at 2090 + 100 + 48 = 2238, under the column at 990. The
  // next node goes right of that one, at 990 + 148 = 1138.
  const full = canvas(crowd, { selectedNodeIds: ["n205"] });
  expect(
    applyCanvasAgentOps(full, [add, add])
      .next.nodes.slice(400)
      .map(({ position }) => position),
  ).toEqual([
    { x: 990, y: 2238 },
    { x: 1138, y: 2238 },
  ]);
  // Only the first has its own width. The others take the preset's 340.
  const items = [{ text: "1", width: 50 }, { text: "2" }, { text: "3" }];
  const row = applyCanvasAgentOps(canvas([]), [{ type: "add_text_nodes", items, direction: "row", gap: 10 }]).next
    .nodes;
  // Each x is the one before plus its width and the gap: 430 + 50 + 10 = 490, then 490 + 340 + 10
  // = 840.
  expect(row.map(({ position, metadata }) => [position.x, position.y, metadata.content])).toEqual([
    [430, 240, "1"],
    [490, 240, "2"],
    [840, 240, "3"],
  ]);
  // What stands in the way of the later ones is left uncovered.
  const beside = node("beside", "text", { x: 800, y: 300 });
  // The node in the way is clear of the single spot found first, which ends at 770, but not of the
  // whole row, which goes on to 1180. So the row moves below it as one, to 300 + 100 + 48 = 448.
  const added = applyCanvasAgentOps(canvas([beside]), [{ type: "add_text_nodes", items, direction: "row", gap: 10 }]);
  expect(added.next.nodes.slice(1).map(({ position }) => position.y)).toEqual([448, 448, 448]);
});

/**
 * Three shots, a to c, numbered from 1. What is passed in replaces fields of the output, so a test
 * can set a status or other shots.
 */
const script = (output: Partial<ScriptOutput> = {}): ScriptRecord => ({
  schemaVersion: 1,
  instruction: "i",
  globalStyle: "s",
  entityIds: ["e"],
  template: { shotCount: 3, imageGen: { model: "m", size: "1:1" } },
  output: {
    status: "idle",
    shots: ["a", "b", "c"].map((shotId, index) => createScriptShot(index + 1, { shotId })),
    ...output,
  },
});
function run(record: ScriptRecord, op: object) {
  const state = canvas([node("s", "script", undefined, { script: record })]);
  const { next, receipts } = applyCanvasAgentOps(state, [{ nodeId: "s", ...op }]);
  const changed = next.nodes[0]?.metadata.script as ScriptRecord;
  // The order is written as id and number together, such as "a1 b2 c3", so one comparison covers
  // both the sequence and the numbering.
  return {
    changed,
    receipt: receipts[0],
    order: changed.output.shots.map(({ shotId, no }) => `${shotId}${no}`).join(" "),
  };
}

test("scripts: shots stay numbered, and landing shots end the writing", () => {
  // This node is given no script of its own, and the first shot written to it must still find a
  // place.
  const added = canvas([node("s", "script")]);
  const { next } = applyCanvasAgentOps(added, [{ type: "script_upsert_shot", nodeId: "s", shot: { shotId: "first" } }]);
  expect(next.nodes[0]?.metadata.script).toMatchObject({ output: { shots: [{ shotId: "first", no: 1 }] } });
  // With b gone, c moves up from 3 to 2, so the numbers have no gap.
  expect(run(script(), { type: "script_delete_shot", shotId: "b" }).order).toBe("a1 c2");
  // A shot that the list leaves out isn't lost: b follows after those that are named.
  expect(run(script(), { type: "script_reorder_shots", shotIds: ["c", "a"] }).order).toBe("c1 a2 b3");
  const reordered = (shotIds: unknown) => run(script(), { type: "script_reorder_shots", shotIds });
  // One unknown id refuses the whole new order, even though "a" exists, and the reason names the
  // unknown ones.
  expect(reordered(["a", "x", "y"]).receipt).toMatchObject({
    status: "skipped",
    reason: "镜头 id 无效：x、y，顺序未变更",
  });
  // Naming a shot twice is no valid order either, and the sequence stays as it was.
  expect(reordered(["c", "c"])).toMatchObject({ order: "a1 b2 c3", receipt: { status: "skipped" } });
  // Carries the traces of a failed writing, which have to vanish once a shot lands.
  const failed = script({ status: "error", errorMessage: "e", raw: 1, generatedAt: 2 });
  const upserted = run(failed, { type: "script_upsert_shot", shot: { shotId: "d", duration: "long" } });
  // An unknown shot id adds a shot at the end, with the next number. A duration that can't be read
  // becomes 0.
  expect([upserted.order, upserted.changed.output.shots[3]?.duration]).toEqual(["a1 b2 c3 d4", 0]);
  // The error, the raw answer and the time are gone, and the status is "done".
  expect(upserted.changed.output).toEqual({ status: "done", shots: expect.anything() });
  // An empty list lands no shot, so a script that is being written stays in that state.
  expect(run(script({ status: "generating" }), { type: "script_replace_shots", shots: [] }).changed.output).toEqual({
    status: "generating",
    shots: [],
  });
  const set = run(script(), {
    type: "script_set_instruction",
    instruction: "new",
    template: { imageGen: { size: "x" } },
  });
  // Fields of the record and the template that weren't named stay as they were.
  expect(set.changed).toMatchObject({ instruction: "new", globalStyle: "s", template: { shotCount: 3 } });
  // Inside the template imageGen is replaced whole, so the model "m" is gone. An update through
  // metadata, tested below, merges it instead.
  expect(set.changed.template?.imageGen).toEqual({ size: "x" });
  // Binding an entity that is already bound doesn't list it twice.
  expect(run(script(), { type: "script_bind_entity", entityId: "e" }).changed.entityIds).toEqual(["e"]);
});

test("who writes a part of a script or a 3D model leaves the rest there, and replaces shots by naming them", () => {
  // The frame that belongs to shot a is what a careless update of the script would lose.
  const paid = script({ storyboardNodes: { a: "frame" } });
  const update = (given: object) => run(paid, { type: "update_node", id: "s", metadata: { script: given } }).changed;
  expect(update({ globalStyle: "noir" })).toEqual({ ...paid, globalStyle: "noir" });
  // The merge goes down to the single field: the size changes, and both the model beside it and
  // the shot count remain.
  expect(update({ template: { imageGen: { size: "9:16" } } }).template).toEqual({
    shotCount: 3,
    imageGen: { model: "m", size: "9:16" },
  });
  // Lists are not merged, so an empty one removes the shots, while the frames and the status
  // beside it stay.
  expect(update({ output: { shots: [] } }).output).toEqual({ ...paid.output, shots: [] });
  const model3d = { name: "Chair", storageKey: "model:1" };
  // A new name alone names no file, so the stored one is kept.
  expect(write("3d", { model3d }, { model3d: { name: "Seat" } })[0]).toEqual({ model3d: { ...model3d, name: "Seat" } });
  const assetRef = { backend: "library-file", assetId: "chair", relativePath: "chair.glb", revision: 1 };
  const other = { model3d: { storageKey: "model:2" } };
  // Here a file is given, so the old model goes whole. Its assetRef or views left beside the new
  // key would still point to the former one.
  expect(write("3d", { model3d: { assetRef, views: [] } } as never, other)[0]).toEqual(other);
});

test("no shape of input throws, and what it leaves can be stored and read again", () => {
  // Mixes values of wrong kinds with "a" and "s", which are ids of real nodes, so some operations
  // get through and change things instead of all being refused early.
  const junk: unknown[] = [
    undefined,
    null,
    "",
    "a",
    "s",
    "5",
    0,
    -1,
    Number.NaN,
    true,
    [],
    [null],
    ["a"],
    {},
    { x: null },
    { shotId: "a", text: 1 },
    { toString: 1 },
  ];
  const fields =
    "id ids nodeId nodeType patch metadata position x width items viewport camera shot shots shotIds fromNodeId toNodeId template entityId instruction textNode connection nodeIds gap".split(
      " ",
    );
  // Operations in the older form, with "op" in place of "type", take the same input.
  const legacy = ["addNode", "updateNode", "addConnection", "select", "setViewport", "deleteNode"].map((op) => ({
    op,
  }));
  // A fixed start makes the sequence the same on each run, so a failure can be repeated. The
  // products stay far below 2 to the power of 53, so the arithmetic is exact.
  let seed = 7;
  const pick = <T>(list: readonly T[]) => {
    seed = (seed * 48_271) % 2_147_483_647;
    return list[seed % list.length];
  };
  for (let round = 0; round < 300; round += 1) {
    // The script that is already stored is odd as well, not only the operations on it.
    const base = [node("a"), node("s", "script", undefined, { script: pick(junk) } as NodeMetadata), node("c", "3d")];
    // Every operation gets a value for all the fields, needed or not. Its kind is spread last so
    // that no field can replace it.
    const ops = [...CANVAS_OP_TYPES.map((type) => ({ type })), ...legacy].map((op) => ({
      ...Object.fromEntries(fields.map((field) => [field, pick(junk)])),
      ...op,
    }));
    // The operations run as one list, so the later ones meet whatever the earlier ones have left.
    const { next, receipts } = applyCanvasAgentOps(canvas(base), ops);
    // Each operation must be answered, whatever its shape, so that receipts and operations can be
    // matched by index.
    expect(receipts.length).toBe(ops.length);
    expect(isStoredProject({ id: "p", canvases: [{ id: "c", nodes: next.nodes }] })).toBe(true);
    const geometry = next.nodes.flatMap(({ position, width, height }) => [position.x, position.y, width, height]);
    // NaN and Infinity would turn into null when written as JSON, and the node would have lost its
    // place or size on the next read.
    expect([...geometry, ...Object.values(next.viewport)].every(Number.isFinite)).toBe(true);
    // The text doesn't matter here. It only has to be made without throwing.
    summarizeCanvasOps(ops);
  }
});

test("a list is summed up by kind, in order of appearance", () => {
  // The older addText counts as an added node, the unknown type is listed under its own name, and
  // the 5 is no operation and is left out.
  const ops = [{ type: "add_node" }, { type: "of_later_versions" }, { op: "addText" }, 5, { type: "delete_node" }];
  expect(summarizeCanvasOps(ops)).toBe("新增节点 2，of_later_versions 1，删除节点 1");
  // Something that isn't a list sums up to an empty text instead of throwing.
  expect(summarizeCanvasOps(null)).toBe("");
});
