/*
 * Checks which rows the elements list shows for a filter, and what the second line of a row says.
 * Rows are written out as one short string, so that order, membership and fold state are compared
 * together. The expected summaries are the Chinese messages.
 */
import { beforeAll, expect, test } from "vitest";
import { registerBuiltinNodeTypes } from "../../../project/model/builtin-node-types.ts";
import type { CanvasNode, NodeMetadata } from "../../../types/canvas.ts";
import { type ElementFilter, elementSummary, listElements } from "./list-elements.ts";

// Titles of node types are looked up in a registry, which has to be filled first.
beforeAll(registerBuiltinNodeTypes);

const node = (id: string, type: string, metadata: NodeMetadata = {}): CanvasNode => ({
  ...{ id, type, title: id, position: { x: 0, y: 0 }, width: 1, height: 1 },
  metadata,
});
/**
 * Chosen for the edge cases: Cat comes before its own group, Cat's address contains "dog", Note
 * names a group that doesn't exist, Empty has no members and Memo has a type from elsewhere.
 */
const NODES = [
  node("Cat", "image", { groupId: "Pets", content: "blob:http://dog" }),
  node("Pets", "group"),
  node("Dog", "image", { groupId: "Pets", prompt: "A brown dog" }),
  node("Note", "text", { content: "the dog sleeps", groupId: "deleted" }),
  node("Empty", "group"),
  node("Memo", "others:note", { content: "Feed the cat" }),
];
const ANY: ElementFilter = { type: "all", query: "", folded: new Set() };

// The last number counts matching nodes, not rows. For " DOG " among images two rows appear, but
// only Dog matches; Pets is there to hold it.
test.each<[name: string, filter: Partial<ElementFilter>, rows: string, matching: number]>([
  ["members stand below their group", {}, "Pets open, -Cat, -Dog, Note, Empty, Memo", 6],
  [
    "a folded group hides them, and they still match",
    { folded: new Set(["Pets"]) },
    "Pets folded, Note, Empty, Memo",
    6,
  ],
  ["a member that fits brings its group along", { query: " DOG ", type: "image" }, "Pets open, -Dog", 1],
  ["texts and prompts are searched, addresses are not", { query: "dog" }, "Pets open, -Dog, Note", 2],
  ["notes of plug-ins are searched too", { query: "cat" }, "Pets open, -Cat, Memo", 2],
  ["nothing fits", { query: "bird" }, "", 0],
])("%s", (_, filter, rows, matching) => {
  const list = listElements(NODES, { ...ANY, ...filter });
  // A member gets a dash in front, a foldable group its state behind: "Pets open, -Cat".
  const told = list.rows.map(
    ({ node: { id }, isMember, fold }) => `${isMember ? "-" : ""}${id}${fold ? ` ${fold}` : ""}`,
  );
  expect(told.join(", ")).toBe(rows);
  expect(list.matching).toHaveLength(matching);
});

test("a row says what its node holds", () => {
  const sized = { content: "x", naturalWidth: 3, naturalHeight: 2 };
  // The audio node has the same sizes as the first image, yet must not show them. The last type is
  // unknown to the registry and so appears under its own name.
  const nodes = [
    node("", "image", sized),
    node("", "video", { content: "x" }),
    node("", "audio", sized),
    node("", "image"),
    node("", "text", { prompt: "Hi" }),
    node("", "script", { script: { output: { shots: [{}, {}] } } } as never),
    node("", "of a plug-in"),
  ];
  expect(nodes.map(elementSummary)).toEqual([
    "3 × 2",
    "已生成",
    "已生成",
    "空图片节点",
    "Hi",
    "2 个镜头",
    "of a plug-in",
  ]);
});
