/*
 * Checks on a small fixed canvas how references are collected and numbered. Each case hands node
 * ids and connections to the functions under test and compares the resulting ids in order, so both
 * the choice of nodes and their sequence are pinned down. The fixture mixes filled and empty
 * pictures, a group with one member and a configuration node.
 */
import { expect, test } from "vitest";
import type { CanvasNode, Connection, NodeMetadata } from "../../types/canvas.ts";
import { createCanvasNode } from "../model/node-factory.ts";
import {
  isReferenceLeaf,
  mentionReferencesOf,
  toActiveComposerReferences,
  upstreamReferenceNodes,
} from "./references.ts";

const make = (id: string, type: string, metadata: NodeMetadata = {}): CanvasNode => ({
  ...createCanvasNode(type, { x: 0, y: 0 }, metadata),
  id,
  title: id,
});
/**
 * A pair such as "a>config" becomes a connection from "a" to "config", with the pair itself as its
 * id.
 */
const link = (pair: string, lineage?: boolean): Connection => {
  const [fromNodeId = "", toNodeId = ""] = pair.split(">");
  return { id: pair, fromNodeId, toNodeId, lineage };
};
const nodes = [
  make("a", "image", { content: "https://media.test/a" }),
  make("empty", "image"),
  make("film", "video", { content: "https://media.test/film", mimeType: "video/mp4" }),
  make("note", "text", { prompt: "hello" }),
  make("paper", "file", { content: "https://media.test/paper", mimeType: "application/pdf" }),
  make("group", "group"),
  make("b", "image", { content: "https://media.test/b", groupId: "group" }),
  make("config", "config"),
];
const ids = (list: readonly { id: string }[]) => list.map(({ id }) => id);
const find = (id: string) => nodes.find((node) => node.id === id) as CanvasNode;

test("references are numbered by kind and carry what can be shown of them", () => {
  const references = toActiveComposerReferences(nodes);
  expect(references.map(({ id, kind, previewUrl, text }) => [id, kind, previewUrl, text])).toEqual([
    ["a", "image", "https://media.test/a", undefined],
    ["film", "video", "https://media.test/film", undefined],
    ["note", "text", undefined, "hello"],
    ["paper", "text", undefined, "paper"],
    ["b", "image", "https://media.test/b", undefined],
  ]);
  expect(new Set(references.map(({ label }) => label)).size).toBe(5);
  // "b" is the second picture to get a number: "empty" has no content, so it is left out and uses
  // none up.
  expect(references[4]?.label).toContain("2");
});

test("a text sees the inputs of its configuration node first, a generation its own, groups opened", () => {
  const connections = ["a>config", "group>config", "b>config", "empty>config"].map((pair) => link(pair));
  expect(ids(upstreamReferenceNodes("a", nodes, [link("film>a"), ...connections]))).toEqual(["film"]);
  expect(ids(upstreamReferenceNodes("a", nodes, connections))).toEqual(["group", "b"]);
  expect(ids(upstreamReferenceNodes("a", nodes, connections, { strictReferences: true }))).toEqual([
    "group",
    "b",
    "empty",
  ]);
  // The configuration node wins over the film connected directly, and "b" appears once although it
  // comes both by itself and through its group.
  expect(ids(mentionReferencesOf(find("a"), nodes, [link("film>a"), ...connections]))).toEqual(["b"]);
  // The note's connection is marked as lineage, so it is no input.
  expect(ids(mentionReferencesOf(find("a"), nodes, [link("film>a"), link("note>a", true)]))).toEqual(["film"]);
  expect(ids(mentionReferencesOf(find("a"), nodes, []))).toEqual(["a"]);
  expect(ids(mentionReferencesOf(find("empty"), nodes, []))).toEqual([]);
  expect(isReferenceLeaf(find("note"), { strictReferences: true })).toBe(true);
});
