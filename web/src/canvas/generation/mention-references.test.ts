/*
 * Checks that the labels in a prompt, such as "Image 2", name the same pictures that go out with
 * the request. Some tests build nodes and connections, list the references and compare their
 * numbers with the composed request. The others relabel a written prompt after its references have
 * changed.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ComposerReference } from "../../project/graph/references.ts";
import { createCanvasNode } from "../../project/model/node-factory.ts";
import { registerNodeTypes, unregisterNodeTypes } from "../../project/model/node-registry.ts";
import type { CanvasNode, ImageItem, NodeMetadata } from "../../types/canvas.ts";
import { setUiLanguage } from "../../ui/i18n/runtime.ts";
import { resolveNodeSettingsConfig } from "../node-settings/node-config.ts";
import { mentionReferences } from "./mention-references.ts";
import { composeNodeRequest } from "./node-request.ts";
import { mentionsIn, relabelMentions, relabelWritten } from "./relabel-mentions.ts";
import { TestCanvas } from "./test-canvas.ts";

// The expectations spell out English labels such as "Image 1", so the language is set before each
// test. Afterwards it is set back while the stubbed storage is still in place.
beforeEach(() => {
  vi.stubGlobal("localStorage", { setItem() {}, getItem: () => null });
  setUiLanguage("en-US");
});
afterEach(() => {
  setUiLanguage("zh-CN");
  vi.unstubAllGlobals();
});

/**
 * The id doubles as the title, so expectations can name a node by its id.
 */
const node = (id: string, type: string, metadata: NodeMetadata) => ({
  ...createCanvasNode(type, { x: 0, y: 0 }, metadata),
  id,
  title: id,
});
const reference = (id: string, label: string): ComposerReference => ({
  ...{ id, nodeId: id, label, title: id },
  kind: "image",
  active: true,
});
const item = (id: string): ImageItem => ({
  id,
  status: "success",
  content: `blob:${id}`,
  naturalWidth: 1,
  naturalHeight: 1,
  bytes: 1,
  mimeType: "image/png",
});
/**
 * The picture shown is the first of the two: both have the content "blob:1".
 */
const STACK = { content: "blob:1", images: [item("1"), item("2")] };

// The stack takes one place for the first model, so "new" is Image 2. For the second it takes two,
// so "new" is Image 3. Texts are numbered on their own, hence Text 1 in both cases.
test.each([
  ["one that takes the picture shown", undefined, ["stack Image 1", "new Image 2", "note Text 1"]],
  ["one that takes every picture of a stack", "f::fal-ai/flux-2-pro", ["stack Image 1", "new Image 3", "note Text 1"]],
])("a mention is numbered as the picture goes out, to %s", (_, model, expected) => {
  const target = node("target", "image", { model });
  const sources = [node("stack", "image", STACK), node("new", "image", { content: "blob:3" })];
  const nodes = [...sources, node("note", "text", { content: "words" }), target];
  // The target is last in the list, so the first three are all connected to it, in this order.
  const connections = nodes.slice(0, 3).map(({ id }) => ({ id, fromNodeId: id, toNodeId: "target" }));
  const config = resolveNodeSettingsConfig(new TestCanvas().config, target, "image");
  const source = { node: target, mode: "image", config, nodes, connections } as const;
  const references = mentionReferences(source);
  expect(references.map(({ nodeId, label }) => `${nodeId} ${label}`)).toEqual(expected);

  const sent = composeNodeRequest({ ...source, nodeId: "target", prompt: "", resolveAsset: () => undefined });
  // The label must match the real position in the request: index 1 means Image 2, index 2 means
  // Image 3.
  const place = sent.referenceImages.findIndex(({ id }) => id === "new");
  expect(references[1]?.label).toBe(`Image ${place + 1}`);
});

test("a picture that is changed comes before what is connected to it", () => {
  // Its own content makes the target the picture that is changed, so it takes the first place.
  const target = node("target", "image", { content: "blob:own" });
  const nodes = [node("other", "image", { content: "blob:1" }), target];
  const connections = [{ id: "c", fromNodeId: "other", toNodeId: "target" }];
  const config = resolveNodeSettingsConfig(new TestCanvas().config, target, "image");
  const labels = mentionReferences({ node: target, mode: "image", config, nodes, connections }).map(
    ({ nodeId, label }) => `${nodeId} ${label}`,
  );
  expect(labels).toEqual(["target Image 1", "other Image 2"]);
});

test("a picture in a group that is connected to it has one number, as it goes out once", () => {
  const [target, other] = ["target", "other"].map((id) =>
    node(id, "image", { content: `blob:${id}`, groupId: "group" }),
  );
  if (!target || !other) throw new Error();
  const nodes = [node("group", "group", {}), target, other];
  // The target is itself a member of the connected group. It would come in a second time through
  // the group, but already holds Image 1, so "other" gets Image 2.
  const connections = [{ id: "c", fromNodeId: "group", toNodeId: "target" }];
  const config = resolveNodeSettingsConfig(new TestCanvas().config, target, "image");
  const references = mentionReferences({ node: target, mode: "image", config, nodes, connections });
  expect(references.map(({ nodeId, label }) => `${nodeId} ${label}`)).toEqual(["target Image 1", "other Image 2"]);
});

test("a mention keeps its picture when others come or go, and goes with its own", () => {
  const name = (...ids: string[]) => ids.map((id, index) => reference(id, `Image ${index + 1}`));
  const prompt = "Image 1, Image 2 and Image 3";
  // A label follows the node, not the number: "a" was Image 1 and becomes Image 2 behind "own".
  expect(relabelMentions(prompt, name("a", "b", "c"), name("own", "a", "b", "c"))).toBe("Image 2, Image 3 and Image 4");
  // Without "b" its label is cut out, which leaves two spaces, and "c" moves from Image 3 to Image
  // 2.
  expect(relabelMentions(prompt, name("a", "b", "c"), name("a", "c"))).toBe("Image 1,  and Image 2");
});

test("a node that shows its own pictures gets a new one without them, and numbers the others so", () => {
  // This type writes its result back to itself and has a picture as its resource, yet that picture
  // must not count as a reference.
  const useBuiltinPanel = { mode: "image", writeBackToSelf: true } as const;
  const resource = ({ metadata: { content = "" } }: CanvasNode) => ({ kind: "image", url: content }) as const;
  registerNodeTypes(
    [{ type: "globe", title: "", defaultSize: { width: 1, height: 1 }, useBuiltinPanel, resource }],
    "test",
  );
  const target = node("target", "globe", { content: "blob:own" });
  const nodes = [node("other", "image", { content: "blob:1" }), target];
  const connections = [{ id: "c", fromNodeId: "other", toNodeId: "target" }];
  const source = { node: target, mode: "image", config: new TestCanvas().config, nodes, connections } as const;
  // Had "blob:own" taken a place, "other" would be Image 2 here and the request below would hold
  // two pictures.
  expect(mentionReferences(source)).toMatchObject([{ nodeId: "other", label: "Image 1" }]);
  const sent = composeNodeRequest({ ...source, nodeId: "target", prompt: "", resolveAsset: () => undefined });
  expect(sent.referenceImages).toMatchObject([{ id: "other" }]);
  // The registry outlives the test, so the type is removed under the same name it was registered
  // with.
  unregisterNodeTypes("test");
});

// The second column lists what is connected now; the prompt was written for "a", or for "a b c".
// In the fourth row "a" has gone and Image 1 is now "own", so its label becomes Image 4, one past
// the three present, while "b" stays Image 2.
test.each([
  ["the first was deleted", "b c", "Image 1 beside Image 2", " beside Image 1"],
  ["one came before them", "new a b", "Image 1 beside Image 2", "Image 2 beside Image 3"],
  ["another one was put in the place of the only one", "new", "Image 1", "Image 1"],
  ["its picture is there, and the first has gone", "own b c", "Image 1 beside Image 2", "Image 4 beside Image 2"],
  ["it goes out alone, and what it was made of has gone", "own", "Image 1", "Image 1"],
  ["so have several pictures", "own", "Image 1 beside Image 2", "Image 1 beside Image 2"],
  ["nothing is connected any more", "", "Image 1 beside Image 2", "Image 1 beside Image 2"],
])("a prompt that was written earlier means the same pictures: %s", (_, connected, prompt, expected) => {
  // Splitting an empty string gives one empty id, which is skipped so that the list is really
  // empty.
  const name = (ids: string) => ids.split(" ").flatMap((id, index) => (id ? reference(id, `Image ${index + 1}`) : []));
  const mentions = mentionsIn(prompt, name(prompt === "Image 1" ? "a" : "a b c"));
  // A list that starts with "own" stands for a node whose own picture took the first place after
  // the prompt was sent.
  expect(mentions && relabelWritten(mentions.nodes, prompt, name(connected), connected.startsWith("own"))).toBe(
    expected,
  );
  // A prompt that names no reference has nothing to note, so the result is undefined rather than
  // an empty record.
  expect(mentionsIn("a cat", name("a"))).toBeUndefined();
});
