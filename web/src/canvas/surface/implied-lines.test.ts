/*
 * Runs impliedLines on plain node and entity objects, without an open canvas. One script with two
 * shots names three entities in each, which gives six candidate pairs; one of them is expected to
 * come out as a line. The others drop out for different reasons, so the single expected line
 * covers several rules at once.
 */
import { expect, test } from "vitest";
import { createDefaultScript, createScriptShot } from "../../lib/script/record.ts";
import { createCanvasNode } from "../../project/model/node-factory.ts";
import type { NodeMetadata } from "../../types/canvas.ts";
import type { ScriptEntity } from "../../types/script.ts";
import { impliedLines } from "./implied-lines.ts";

test("a film is joined to the pictures of those who are in it, unless a real connection does so", () => {
  const entity = (id: string, nodeId: string) =>
    ({ id, refs: [{ id: "ref", label: "", state: "ready", nodeId }] }) as unknown as ScriptEntity;
  const entityRefs = ["tom", "cat", "elsewhere"];
  // Shot "two" leads to a node id that is not among the nodes, so its three pairs are skipped.
  const output = {
    status: "done" as const,
    shots: ["one", "two"].map((shotId, index) => createScriptShot(index + 1, { shotId, entityRefs })),
    expandedShotNodes: { one: "film", two: "gone" },
  };
  const node = (id: string, type: string, metadata?: NodeMetadata) => ({
    ...createCanvasNode(type, { x: 0, y: 0 }, metadata),
    id,
  });
  const nodes = [
    node("script", "script", { script: { ...createDefaultScript(), output } }),
    ...["tom-picture", "cat-picture"].map((id) => node(id, "image")),
    node("film", "video"),
  ];
  // This pair is drawn already, which leaves the cat without an implied line to the film.
  const connections = [{ id: "real", fromNodeId: "cat-picture", toNodeId: "film" }];
  // No node here has the id "other-canvas", so the third entity gets no picture to start from.
  const entities = [entity("tom", "tom-picture"), entity("cat", "cat-picture"), entity("elsewhere", "other-canvas")];
  const nodeOf = (id: string) => nodes.find((one) => one.id === id);
  expect(impliedLines({ nodes, connections }, nodeOf, entities)).toMatchObject([
    { fromNodeId: "tom-picture", toNodeId: "film" },
  ]);
});
