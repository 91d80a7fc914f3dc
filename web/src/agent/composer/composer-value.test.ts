/*
 * Checks how a prompt is cut into text, nodes and commands, and which nodes "@" offers under which
 * labels. Both tests work on bare picture nodes whose labels come from
 * `toActiveComposerReferences`, which numbers them by their place among the nodes. The built-in
 * node types are registered once before that.
 */
import { beforeAll, expect, test } from "vitest";
import { type ComposerReference, toActiveComposerReferences } from "../../project/graph/references.ts";
import { registerBuiltinNodeTypes } from "../../project/model/builtin-node-types.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import { namedReferences, offerReferences, segmentComposerValue } from "./composer-value.ts";

beforeAll(() => registerBuiltinNodeTypes());
const picture = (id: string) =>
  ({
    id,
    type: "image",
    title: id,
    position: { x: 0, y: 0 },
    width: 1,
    height: 1,
    metadata: { content: "data:," },
  }) as CanvasNode;
const labelsOf = (references: readonly ComposerReference[]) =>
  references.map(({ nodeId, label }) => `${nodeId} ${label}`);

test("a prompt is cut at its markers, the longer one first", () => {
  const references = toActiveComposerReferences(Array.from({ length: 10 }, (_, index) => picture(`n${index + 1}`)));
  // Commands come out wrapped in an array, to tell them from text and node ids.
  const cut = (value: string) =>
    segmentComposerValue(value, references, ["make", "make-film"]).map((segment) =>
      segment.type === "text" ? segment.value : segment.type === "command" ? [segment.name] : segment.reference.nodeId,
    );
  expect(cut("@图片10 x")).toEqual(["n10", " x"]);
  expect(cut("/make-film of @图片1和@图片2")).toEqual([["make-film"], " of ", "n1", "和", "n2"]);
  // Without a number it is no node's marker, and stays text.
  expect(cut("@图片")).toEqual(["@图片"]);
  // An empty prompt still has one segment.
  expect(cut("")).toEqual([""]);
  // The order is that of the first mention, not of the canvas.
  expect(labelsOf(namedReferences("@图片2 @图片1 @图片2", references))).toEqual(["n2 图片2", "n1 图片1"]);
});

test("selected nodes are offered first under their own numbers, and no label is given twice in a prompt", () => {
  const [a, b, c] = ["a", "b", "c"].map(picture) as [CanvasNode, CanvasNode, CanvasNode];
  expect(labelsOf(offerReferences([a, b, c], ["c"], []))).toEqual(["c 图片3", "a 图片1", "b 图片2"]);
  // Only "b", which holds the label 图片2 from here on.
  const named = offerReferences([a, b, c], [], []).slice(1, 2);
  expect(labelsOf(offerReferences([a, b, c], [], named))).toEqual(["a 图片1", "c 图片3"]);
  // "a" was deleted: "c" is the second picture now, but the prompt calls "b" so.
  expect(labelsOf(offerReferences([b, c], [], named))).toEqual(["c 图片3"]);
});
