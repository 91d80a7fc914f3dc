import { expect, test } from "vitest";
import type { ImageItem } from "../../types/canvas.ts";
import { composeReferenceContext } from "./reference-context.ts";
import { TestCanvas } from "./test-canvas.ts";

const canvas = new TestCanvas();
canvas.add("a", "image", { content: "data:a" });
canvas.add("group", "group");
canvas.add("b", "image", { content: "data:b", groupId: "group" });
canvas.add("c", "image", { content: "data:c", groupId: "group" });
canvas.add("words", "text", { content: "at night" });
canvas.add("node", "image", { composerContent: "an edit that is being typed" });
canvas.connect("a>node", "b>node", "group>node", "words>node");
const cat = { id: "node", name: "cat.png", type: "image/png", dataUrl: "data:cat" };

test.each([
  ["everything that is connected, each thing once", "run", false, "run\n\nat night", "abc"],
  ["nodes stay as they are written where nothing was composed", "@[node:a]", false, "@[node:a]\n\nat night", "abc"],
  ["one asset is one picture", "@[asset:logo]@[asset:logo]", false, "图片4图片4\n\nat night", "abc logo"],
  ["strictly, all of it too", "run", true, "run\n\nat night", "cat abc"],
  ["strictly, only what is mentioned", "@[node:group] @[node:c]", true, "图片2、图片3 图片3", "cat bc"],
])("%s", (_, prompt, strictReferences, text, sent) => {
  const { nodes, connections } = canvas;
  const context = composeReferenceContext("node", nodes, connections, prompt, {
    strictReferences,
    sourceImages: strictReferences ? [cat] : [],
    resolveAsset: () => ({ kind: "image", title: "Logo", dataUrl: "data:logo", mimeType: "image/png" }),
  });
  expect(context.prompt).toBe(text);
  const names = sent.split(" ").flatMap((name) => (/^[abc]+$/.test(name) ? [...name] : name));
  expect(context.referenceImages.map(({ dataUrl }) => dataUrl)).toEqual(names.map((name) => `data:${name}`));
});

test.each([
  ["in the prompt of a sound", "sound", "文本2！ 文本1", "Good day！ Hello"],
  ["in a composed one", "config", "@[node:b]！ @[node:a]", "Good day！ Hello"],
  ["and what isn't mentioned follows", "sound", "So: 文本2", "So: Good day\n\nHello"],
  ["nor does a picture show that", "picture", "A sign: 文本2", "A sign: Good day\n\nHello"],
])("a voice says texts where they are mentioned, and not what they are called: %s", async (_, id, prompt, said) => {
  const board = new TestCanvas();
  board.add("a", "text", { content: "Hello" });
  board.add("b", "text", { content: "Good day" });
  const type = { sound: "audio", picture: "image", config: "config" }[id] ?? "";
  board.add(id, type, { composerContent: id === "config" ? prompt : undefined });
  board.connect(`a>${id}`, `b>${id}`);
  await board.generate(id, id === "picture" ? "image" : "audio", prompt);
  expect(board.asked.map((asked) => asked.prompt)).toEqual([said]);
});

test("a node is made from what is connected to it; what goes into its configuration node with it only when it is named", async () => {
  const board = new TestCanvas();
  for (const id of ["fox", "sea"]) board.add(id, "image", { content: `data:${id}` });
  board.add("new", "image");
  board.add("config", "config");
  board.connect("new>config", "sea>config");
  const ask = async (prompt: string) => {
    board.nodes = board.nodes.map((node) => (node.id === "new" ? { ...node, metadata: {} } : node));
    await board.generate("new", "image", prompt);
    return board.asked.at(-1)?.pictures;
  };
  expect(await ask("a cat")).toEqual([]);
  expect(await ask("a cat at 图片1")).toEqual(["data:sea"]);
  board.connect("fox>new");
  expect(await ask("a cat")).toEqual(["data:fox"]);
  board.connect("config>sea");
  await board.generate("config", "image", "both");
  expect(board.asked.at(-1)?.pictures).toEqual([board.node("new").metadata.content, "data:sea"]);
});

test("a film takes the picture that a stack shows: another one of it would be its last frame", async () => {
  const board = new TestCanvas();
  const images = ["a", "b"].map((id) => ({ id, status: "success", content: `data:${id}`, mimeType: "image/png" }));
  board.add("stack", "image", { content: "data:b", images: images as ImageItem[] });
  const { nodes } = board;
  const connections = [{ id: "c", fromNodeId: "stack", toNodeId: "film" }];
  const sent = (["video", "image"] as const).map((mode) =>
    composeReferenceContext("film", nodes, connections, "", {
      ...{ strictReferences: true, mode, resolveAsset: () => undefined },
    }).referenceImages.map(({ dataUrl }) => dataUrl),
  );
  expect(sent).toEqual([["data:b"], ["data:a", "data:b"]]);
});
