/*
 * Checks what composeReferenceContext sends along with a prompt: the final text, and the pictures
 * in the order of their labels. One test goes through board.generate and reads from board.asked
 * which pictures went out; the others call the function directly on boards built with TestCanvas.
 * Labels count from one for each kind, in the order in which things are added, so the order of the
 * connections is part of what is tested.
 */
import { expect, test } from "vitest";
import type { ImageItem } from "../../types/canvas.ts";
import { composeReferenceContext } from "./reference-context.ts";
import { TestCanvas } from "./test-canvas.ts";

const canvas = new TestCanvas();
canvas.add("a", "image", { content: "data:a" });
canvas.add("group", "group");
// It reaches the node twice, by its own connection and through the group, and must still go out
// once.
canvas.add("b", "image", { content: "data:b", groupId: "group" });
canvas.add("c", "image", { content: "data:c", groupId: "group" });
canvas.add("words", "text", { content: "at night" });
// Composing counts in configuration nodes alone, so the text typed into this image node must not
// change what is sent.
canvas.add("node", "image", { composerContent: "an edit that is being typed" });
canvas.connect("a>node", "b>node", "group>node", "words>node");
const cat = { id: "node", name: "cat.png", type: "image/png", dataUrl: "data:cat" };

// In the third row a, b and c take places 1 to 3, so the asset is 图片4 both times. In the last row
// cat is 图片1, the group gives 图片2、图片3, and the later mention of c finds its label again; a and the
// text are not mentioned and stay out.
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
  // "abc logo" becomes a, b, c and logo, while "cat" has a letter beyond a to c and stays one
  // name.
  const names = sent.split(" ").flatMap((name) => (/^[abc]+$/.test(name) ? [...name] : name));
  expect(context.referenceImages.map(({ dataUrl }) => dataUrl)).toEqual(names.map((name) => `data:${name}`));
});

test("a picture of the library that is gone is told of by its name, without another extension", () => {
  // The resolver does answer, but with no address, storageKey or assetRef, so the error arises
  // when the file is added to the list.
  const gone = (title: string, mimeType: string) =>
    composeReferenceContext("node", canvas.nodes, [], "@[asset:cat]", {
      resolveAsset: () => ({ kind: "image", title, dataUrl: "", mimeType }),
    });
  expect(() => gone("Cat.png", "image/png")).toThrow(/：Cat\.png$/);
  expect(() => gone("Cat.jpeg", "image/jpeg")).toThrow(/：Cat\.jpeg$/);
  expect(() => gone("Cat", "")).toThrow(/：Cat\.png$/);
});

// Where both texts are mentioned, nothing is left to append. In the third row just the second one
// is, so "Hello" follows after a blank line.
test.each([
  ["audio", "sound", "文本2！ 文本1", "Good day！ Hello"],
  ["audio", "config", "@[node:b]！ @[node:a]", "Good day！ Hello"],
  ["audio", "sound", "So: 文本2", "So: Good day\n\nHello"],
  ["image", "picture", "A sign: 文本2", "A sign: Good day\n\nHello"],
  ["text", "answer", "Translate 文本2", "Translate 文本2\n\n【文本1】\nHello\n\n【文本2】\nGood day"],
] as const)(
  "a mentioned text is what it says, and only a writer knows it by its name: %s of %s",
  (mode, id, prompt, sent) => {
    const board = new TestCanvas();
    board.add("a", "text", { content: "Hello" });
    board.add("b", "text", { content: "Good day" });
    board.add(id, id === "config" ? "config" : mode, { composerContent: id === "config" ? prompt : undefined });
    board.connect(`a>${id}`, `b>${id}`);
    const options = { mode, resolveAsset: () => undefined };
    expect(composeReferenceContext(id, board.nodes, board.connections, prompt, options).prompt).toBe(sent);
  },
);

test("a node is made from what is connected to it; what goes into its configuration node with it only when it is named", async () => {
  const board = new TestCanvas();
  for (const id of ["fox", "sea"]) board.add(id, "image", { content: `data:${id}` });
  board.add("new", "image");
  board.add("config", "config");
  board.connect("new>config", "sea>config");
  const ask = async (prompt: string) => {
    // Each question starts from an empty node, without the picture that the previous one left in
    // it.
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
  // The first picture is the one that the last question made in "new". The sea is now on both
  // sides of the configuration node and still goes out once.
  expect(board.asked.at(-1)?.pictures).toEqual([board.node("new").metadata.content, "data:sea"]);
});

test("a film takes the picture that a stack shows: another one of it would be its last frame", async () => {
  const board = new TestCanvas();
  const images = ["a", "b"].map((id) => ({ id, status: "success", content: `data:${id}`, mimeType: "image/png" }));
  board.add("stack", "image", { content: "data:b", images: images as ImageItem[] });
  const { nodes } = board;
  const connections = [{ id: "c", fromNodeId: "stack", toNodeId: "film" }];
  // The prompt is empty and mentions nothing, so everything connected goes out; the mode alone
  // makes the difference.
  const sent = (["video", "image"] as const).map((mode) =>
    composeReferenceContext("film", nodes, connections, "", {
      ...{ strictReferences: true, mode, resolveAsset: () => undefined },
    }).referenceImages.map(({ dataUrl }) => dataUrl),
  );
  expect(sent).toEqual([["data:b"], ["data:a", "data:b"]]);
});
