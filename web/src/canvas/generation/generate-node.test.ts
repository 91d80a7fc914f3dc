/*
 * Runs whole generations on a TestCanvas and checks what the services were asked and what then
 * stands on the canvas. A test adds nodes, connects them, queues answers and calls generate or
 * retry; without a queued answer the canvas makes up a numbered one, such as data:generation-1.
 * Orders the page waits for gather in asked, long film orders in tasks, messages in notices. Tests
 * that need a moment in the middle of a run hold an answer back as an open promise and wait until
 * the order is out. The UI language, the node registry and the plan catalogue are shared by the
 * whole file, so tests that change them put them back.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { normalizeChannel } from "../../generation/config/channels.ts";
import { getReferenceImageSession } from "../../generation/references/session.ts";
import { useManagedCatalog } from "../../generation/sources/managed-catalog.ts";
import { nodeToken } from "../../project/graph/mention-tokens.ts";
import { registerNodeTypes, unregisterNodeTypes } from "../../project/model/node-registry.ts";
import type { NodeMetadata } from "../../types/canvas.ts";
import { setUiLanguage } from "../../ui/i18n/runtime.ts";
import { composeNodeRequest } from "./node-request.ts";
import { promptOf, promptToSendAgain } from "./prompt-text.ts";
import { TestCanvas } from "./test-canvas.ts";

// Notices and prompt labels are compared as English text below, so the language has to be fixed
// before the first test.
beforeAll(() => {
  vi.stubGlobal("localStorage", { setItem() {}, getItem: () => null });
  setUiLanguage("en-US");
});
// The language is changed while the storage stub is still in place; the stubs go last.
afterAll(() => {
  setUiLanguage("zh-CN");
  vi.unstubAllGlobals();
});

/**
 * Some tests put this object in as a node's whole metadata. It has no status and no prompt, so
 * whatever a run had marked on the node is wiped by it.
 */
const picture = { content: "data:cat" };

/** A text and a picture that go into a configuration node. */
function configured(metadata: NodeMetadata = {}): TestCanvas {
  // The three nodes are added first, so the results of a run start at index 3 of canvas.nodes.
  const canvas = new TestCanvas();
  canvas.add("words", "text", { content: "a red hat" });
  canvas.add("cat", "image", picture);
  // The given metadata comes last, so a test can override the mode as well as add to it.
  canvas.add("config", "config", { generationMode: "image", ...metadata });
  canvas.connect("words>config", "cat>config");
  return canvas;
}

// The text keeps its label in the sentence and its content follows below under the same label; the
// picture becomes "Image 1" and its data goes along. The mention of a node that doesn't exist
// leaves nothing behind in the prompt.
test("a configuration node sends what its text mentions, and nothing else", async () => {
  const composerContent = `${nodeToken("words")} on ${nodeToken("cat")}${nodeToken("gone")}`;
  const canvas = configured({ composerContent });
  const [result] = await canvas.generate("config", "image", composerContent);
  expect(canvas.asked).toMatchObject([
    { what: "edit", prompt: "【Text 1】 on Image 1\n\n【Text 1】\na red hat", pictures: ["data:cat"] },
  ]);
  expect(result?.metadata).toMatchObject({ status: "success", generationType: "edit", content: "data:edit-1" });
  expect(canvas.node("config").metadata.status).toBe("success");

  // Both inputs are still connected here, but the text mentions neither, so neither is sent and
  // the order is a plain generation instead of an edit.
  const plain = configured({ composerContent: "a dog" });
  await plain.generate("config", "image", "a dog");
  expect(plain.asked).toMatchObject([{ what: "generation", prompt: "a dog", pictures: [] }]);
});

test("what the service refuses stands beside what it made, and is retried by itself", async () => {
  const canvas = configured({ count: "4", composerContent: "a dog" });
  // Answers are taken in the order of asking, so the second and the fourth picture are the refused
  // ones.
  canvas.answers = ["data:1", new Error("refused"), "data:3", new Error("refused")];
  const [result, ...more] = await canvas.generate("config", "image", "a dog");
  if (!result) throw new Error("nothing was made");
  // generateFromNode wraps the config in a reference session once, before it asks. Were it done
  // for each picture, these sessions would differ.
  const [session, ...others] = canvas.asked.map(({ config }) => getReferenceImageSession(config));
  expect(session && others.every((other) => other === session)).toBe(true);
  const { position, width } = canvas.node("config");
  // Four pictures make one node: they are entries of its images list, and the first that succeeded
  // is its content.
  expect(more).toEqual([]);
  // The first picture is square: it keeps the middle of the node that waited for it.
  expect(result.position.x + result.width / 2).toBe(position.x + width + 96 + 170);
  // Read anew at each call, because the retry below changes the list.
  const statuses = () => canvas.node(result.id).metadata.images?.map(({ status }) => status);
  expect(statuses()).toEqual(["success", "error", "success", "error"]);
  expect(result.metadata).toMatchObject({ status: "success", content: "data:1" });
  expect(canvas.notices).toEqual(["Some images failed to generate"]);
  expect(canvas.connections.at(-1)).toMatchObject({ fromNodeId: "config", toNodeId: result.id });

  // The queue is used up by now, so this retry gets a made-up answer and succeeds. The fourth
  // picture was refused too and must stay as it is.
  await canvas.retry(result.id, result.metadata.images?.[1]?.id);
  expect(statuses()).toEqual(["success", "success", "success", "error"]);
  // The node was set to four pictures, but a retry of one orders one; otherwise three more would
  // be paid for.
  expect(canvas.asked.at(-1)).toMatchObject({ prompt: "a dog", config: { count: "1" } });
  // The new picture fills its place in the list. It neither moves the node nor takes over from
  // data:1 as the one shown.
  expect(canvas.node(result.id)).toMatchObject({ position: result.position, metadata: { content: "data:1" } });
});

// The run and the retry overlap on one node. When the run ends, whether its last picture came or
// was refused, it must not settle the node while the retry is still open.
test.each<[string, string | Error]>([
  ["come", "data:2"],
  ["are refused too", new Error("refused")],
])("a refused picture that is made again stays under way while the others %s", async (_, other) => {
  const canvas = new TestCanvas();
  canvas.add("node", "image", { count: 2 });
  const answer: ((answer: string | Error) => void)[] = [];
  // A promise runs its function at once, so answer is filled while the list below is built:
  // answer[0] belongs to the run's second picture, answer[1] to the retry.
  const later = () => new Promise<string | Error>((resolve) => answer.push(resolve));
  canvas.answers = [new Error("refused"), later(), later()];
  const run = canvas.generate("node", "image", "a cat");
  const picture = () => canvas.node("node").metadata.images?.[0];
  // The first refusal shows on the canvas while the second picture is still open, so the user can
  // retry it before the run is over.
  await vi.waitFor(() => expect(picture()?.status).toBe("error"));
  const retry = canvas.retry("node", picture()?.id);
  // Two orders of the run and one of the retry. Waiting for the third makes sure that the retry
  // has taken its own answer before the run is finished.
  await vi.waitFor(() => expect(canvas.asked).toHaveLength(3));
  answer[0]?.(other);
  await run;
  // The run has ended, yet node and picture both still load, since the retry holds them.
  expect([canvas.node("node").metadata.status, picture()?.status]).toEqual(["loading", "loading"]);
  // Pressed once more, it is neither given up nor paid twice.
  await canvas.retry("node", picture()?.id);
  answer[1]?.("data:1");
  await retry;
  expect([canvas.node("node").metadata.status, picture()?.content]).toEqual(["success", "data:1"]);
  // Still three: the second press ordered nothing.
  expect(canvas.asked).toHaveLength(3);
});

test.each(["image", "video", "audio", "text"] as const)(
  "an empty %s node is filled itself, under the name that it was given",
  async (mode) => {
    const canvas = new TestCanvas();
    // The page waits for the film of this model, so the film is there when generate returns. With
    // a long task the node would still be loading.
    canvas.config = { ...canvas.config, videoModel: "s::film-script" };
    canvas.add("node", mode);
    // The list holds the nodes that a run added; a node that is filled itself adds none and needs
    // no connection.
    expect(await canvas.generate("node", mode, "a cat")).toEqual([]);
    expect(canvas.connections).toEqual([]);
    expect(canvas.node("node")).toMatchObject({ title: "node", metadata: { status: "success", prompt: "a cat" } });
    // The made-up content ends in the number of the order, so this is the answer to the first one.
    expect(canvas.node("node").metadata.content).toMatch(/-1$/);
    expect(canvas.started).toEqual([{ nodeId: "node", taskIds: [] }]);
    // Both the mark of the source and that of the result have to be released, or the node would
    // count as running for good.
    expect(canvas.aborts.entries()).toEqual([]);
  },
);

// Saving before the order means that a reload in between finds a node that waits, not one that
// knows nothing of an order already paid for.
test.each([
  ["image", ""],
  ["video", ""],
  ["video", "s::film-script"],
  ["audio", ""],
  ["text", ""],
] as const)("an ordered %s is kept before its service is asked and when it is there (%s)", async (mode, videoModel) => {
  const canvas = new TestCanvas();
  if (videoModel) canvas.config = { ...canvas.config, videoModel };
  canvas.add("node", mode);
  const kept: unknown[] = [];
  // The state is noted at the moment of each save; looked at after the run, both entries would
  // show the end.
  vi.spyOn(canvas.host, "saveNow").mockImplementation(async () => {
    kept.push([canvas.asked.length + canvas.tasks.length, canvas.node("node").metadata.status]);
  });
  await canvas.generate("node", mode, "a cat");
  // Whether the order was a long one is read from where it landed. Such a film is saved a second
  // time once its service has it, and still loads then; the others are saved with their result.
  const isLong = canvas.tasks.length > 0;
  expect(kept).toEqual([
    [0, "loading"],
    [1, isLong ? "loading" : "success"],
  ]);
});

test.each(["image", "text"] as const)("the first %s of several is kept while the others are made", async (mode) => {
  const canvas = new TestCanvas();
  // Pictures are counted by count and texts by textCount; with both set, one node serves both
  // modes.
  canvas.add("node", mode, { count: 2, textCount: 2 });
  let finish = (_answer: string) => {};
  canvas.answers = ["data:1", new Promise((resolve) => (finish = resolve))];
  const run = canvas.generate("node", mode, "a cat");
  const isKept = vi.fn();
  vi.spyOn(canvas.host, "saveNow").mockImplementation(async () => isKept(canvas.node("node").metadata.content));
  // The second answer is still open here. If saving waited for the whole run, this would time out,
  // and a reload would lose the first result.
  await vi.waitFor(() => expect(isKept).toHaveBeenCalledWith("data:1"));
  finish("data:2");
  await run;
});

// The save before the order fails in both cases. A picture comes back to the open page, so it is
// worth making; a long film is found again through what was saved, so without a save it must not
// be paid for.
test("on a full disk a picture is made all the same, and a film, which would be lost, isn't ordered", async () => {
  const canvas = new TestCanvas();
  canvas.add("picture", "image");
  canvas.add("film", "video");
  const full = new DOMException("Encountered full disk", "UnknownError");
  vi.spyOn(canvas.host, "saveNow").mockRejectedValue(full);
  await canvas.generate("picture", "image", "a cat");
  expect(canvas.node("picture").metadata.status).toBe("success");
  await canvas.generate("film", "video", "a cat");
  expect(canvas.tasks).toEqual([]);
  expect(canvas.node("film").metadata.errorDetails).toMatch(/^There's no room left to save this/);
});

// The node's own picture is Image 1 and the connected hat Image 2, so the asset mentioned in the
// prompt becomes Image 3. The connected text follows after a blank line.
test("an edit sends its own picture first, and the numbers in its prompt follow", async () => {
  const canvas = new TestCanvas();
  canvas.add("cat", "image", picture);
  canvas.add("hat", "image", { content: "data:hat" });
  canvas.add("words", "text", { content: "in blue" });
  canvas.connect("hat>cat", "words>cat");
  const [edited] = await canvas.generate("cat", "image", "wear it like @[asset:logo]");
  expect(canvas.asked).toMatchObject([
    { prompt: "wear it like Image 3\n\nin blue", pictures: ["data:cat", "data:hat", "data:logo"] },
  ]);
  // The source already holds a picture, so the edit gets a node of its own and the cat stays.
  expect(canvas.node("cat").metadata).toMatchObject(picture);

  // The text that came in with the first prompt isn't added to it again.
  canvas.connect(`words>${edited?.id}`);
  // The prompt kept on the result already ends in "in blue". Sent again with the same text
  // connected, it has to come out unchanged instead of ending in it twice.
  await canvas.generate(edited?.id ?? "", "image", edited?.metadata.prompt);
  expect(canvas.asked[1]?.prompt).toBe(canvas.asked[0]?.prompt);

  // A mention that can't be resolved stops the order: two were sent before, and two it stays.
  await canvas.generate("cat", "image", "@[asset:gone]");
  expect(canvas.notices).toEqual(["Missing or unavailable reference: gone"]);
  expect(canvas.asked).toHaveLength(2);
});

test("a film gets the picture that is connected to it, and so does the film made from it", async () => {
  const canvas = configured();
  const model = "f::fal-ai/veo3.1";
  const [still] = await canvas.generate("config", "image", "a cat");
  // This film is a long task: it lands in tasks, and generate returns as soon as the service has
  // it.
  canvas.add("film", "video", { model: "default::grok-imagine-video" });
  canvas.connect(`${still?.id}>film`);
  await canvas.generate("film", "video", "it runs");
  expect(canvas.tasks).toMatchObject([
    {
      capability: "video",
      prompt: "it runs",
      references: [{ dataUrl: still?.metadata.content }],
      target: { projectId: "project", canvasId: "canvas", nodeId: "film", sourceNodeId: "film" },
    },
  ]);
  expect(canvas.started.at(-1)).toEqual({ nodeId: "film", taskIds: ["task-1"] });

  // Nothing delivers the finished task here, so the film is put in by hand. Now that the node
  // holds something, the next film gets a node of its own.
  canvas.nodes = canvas.nodes.map((node) =>
    node.id === "film" ? { ...node, metadata: { ...node.metadata, content: "data:film" } } : node,
  );
  const [second] = await canvas.generate("film", "video", "it runs on");
  // The one reference is the still that was connected to the first film; the first film itself
  // isn't sent.
  expect(canvas.tasks[1]?.references).toHaveLength(1);
  expect(second?.metadata.typedPrompt).toEqual({ text: "it runs on", sent: "it runs on" });
  const lines = canvas.connections.filter(({ toNodeId }) => toNodeId === second?.id);
  // The line from the film marks descent, the one from the still marks an input. The second film
  // needs its own line to the still, so that a later run from it finds the picture too.
  expect(lines.map(({ fromNodeId, lineage = false }) => [fromNodeId, lineage])).toEqual([
    ["film", true],
    [still?.id, false],
  ]);

  // A service that refuses what is incomplete is never asked.
  canvas.add("empty", "image");
  canvas.add("strict", "video", { model });
  canvas.connect("empty>strict");
  await canvas.generate("strict", "video", "it runs");
  expect(canvas.notices).toEqual(["Missing or unavailable reference: empty"]);
  // The order stopped before anything began, so the node is neither loading nor failed.
  expect(canvas.node("strict").metadata.status).toBe("idle");

  // Of a file that is gone only its old address is left.
  canvas.add("tune", "audio", { content: "blob:gone", storageKey: "audio:gone" });
  canvas.add("dance", "video", { model: "default::grok-imagine-video" });
  canvas.connect("tune>dance");
  await canvas.generate("dance", "video", "it dances");
  expect(canvas.notices.at(-1)).toBe("Missing or unavailable reference: tune.mp3");
  expect(canvas.tasks).toHaveLength(2);
});

test("a film that the model can't be sent stops the order, but no change of a frame that was taken from it", async () => {
  const canvas = new TestCanvas();
  canvas.add("film", "video", { content: "data:film" });
  // The film is connected to an empty node of each kind, and the same notice comes for a text, a
  // picture and a film. No node is added for a refused order: the film and these three make four.
  for (const mode of ["text", "image", "video"] as const) {
    canvas.add(mode, mode);
    canvas.connect(`film>${mode}`);
    await canvas.generate(mode, mode, "like this");
    expect(canvas.notices.at(-1)).toMatch(/^It isn't known how model \S+ takes references, so nothing was sent/);
  }
  expect([canvas.asked, canvas.tasks, canvas.nodes.length]).toEqual([[], [], 4]);

  // Here the node holds a picture already. The film connected to it counts as where the picture
  // came from, not as a reference, and doesn't stop the edit.
  canvas.add("frame", "image", picture);
  canvas.connect("film>frame");
  await canvas.generate("frame", "image", "brighter");
  expect(canvas.asked).toMatchObject([{ what: "edit", pictures: ["data:cat"] }]);
  const config = { ...canvas.config, model: "f::fal-ai/flux-2-pro" };
  const request = { nodeId: "frame", mode: "image", prompt: "brighter", config } as const;
  const { nodes, connections, services } = canvas;
  // Composed directly for a fal model, to see that the film is left out of the request itself and
  // not dropped later on.
  const context = composeNodeRequest({ ...request, nodes, connections, resolveAsset: services.resolveAsset });
  expect([context.referenceImages.length, context.referenceVideos]).toEqual([1, []]);
});

test("a film is made without the sound that its model doesn't take, and each order says so", async () => {
  const canvas = new TestCanvas();
  canvas.add("voice", "audio", { content: "data:voice" });
  const left = "The audio wasn't sent: this model takes none";
  // The first model makes a long task, the second is waited for by the page, so both ways of
  // ordering are covered.
  for (const model of ["default::grok-imagine-video", "s::film-script"]) {
    canvas.add(model, "video", { model });
    canvas.connect(`voice>${model}`);
    // One refusal is queued, so the first order fails and the retry goes through.
    canvas.answers = [new Error("busy")];
    await canvas.generate(model, "video", "he speaks");
    await canvas.retry(model);
    // The remark about the sound comes with the first order and again with the retry, around the
    // refusal. Taking the notices out leaves an empty list for the next model.
    expect(canvas.notices.splice(0)).toEqual([left, expect.stringContaining("busy"), left]);
  }
  // The refused order counts as well, which makes two for each model.
  expect([canvas.tasks.length, canvas.asked.length]).toEqual([2, 2]);

  // The fal model is strict: it turns the whole order down instead of leaving the sound out.
  canvas.add("strict", "video", { model: "f::fal-ai/veo3.1" });
  canvas.connect("voice>strict");
  await canvas.generate("strict", "video", "he speaks");
  expect(canvas.notices).toEqual([expect.stringMatching(/^This fal model .*audio/)]);
});

test("a film says when its model gets only the first of its pictures", async () => {
  const canvas = new TestCanvas();
  const models = [{ name: "hailuo-2.3", capability: "video" }];
  // A model is named by its channel's id and its own name, so this channel with the id "m" is what
  // "m::hailuo-2.3" points to.
  const minimax = normalizeChannel({ id: "m", provider: "minimax-cn", apiKey: "key", models });
  canvas.config = { ...canvas.config, channels: [...canvas.config.channels, minimax] };
  for (const title of ["dawn", "dusk"]) canvas.add(title, "image", picture);
  for (const model of ["m::hailuo-2.3", "default::grok-imagine-video"]) {
    canvas.add(model, "video", { model });
    canvas.connect(`dawn>${model}`, `dusk>${model}`);
    await canvas.generate(model, "video", "from dawn to dusk");
  }
  // Both films get the same two pictures; one notice in all shows that the other model says
  // nothing.
  expect(canvas.notices).toEqual(["Only the first image is sent: this model takes one"]);
});

test("texts are written side by side; only the good ones stay, and a text is revised beside itself", async () => {
  const canvas = new TestCanvas();
  canvas.add("story", "text", { content: "Once.", textCount: 3 });
  // Three texts are asked for and one succeeds. Its thinking part is cut off, and the two failures
  // leave no empty entries in texts, just one notice.
  canvas.answers = [new Error("busy"), "<think>hm</think>Twice.", new Error("busy")];
  const [result] = await canvas.generate("story", "text", "again");
  // The node holds a text already, so the prompt carries that text along with the instructions,
  // and the result goes into a new node.
  expect(canvas.asked[0]?.prompt).toContain(String.raw`Original:\nOnce.\n\nInstructions:\nagain`);
  expect(result?.metadata).toMatchObject({ status: "success", content: "Twice.", texts: [{ content: "Twice." }] });
  expect(canvas.notices).toEqual(["Some text alternatives failed to generate"]);
  expect(canvas.node("story").metadata.content).toBe("Once.");
  // What was sent is the wrapped instruction, which isn't shown as the prompt of the new text.
  expect(promptOf(result?.metadata ?? {})).toBe("");

  // When no text succeeds the node stays, with the error on it, so that the user can see the
  // reason and retry.
  canvas.answers = Array(3).fill(new Error("No content returned"));
  const [empty] = await canvas.generate("story", "text", "again");
  expect(empty?.metadata).toMatchObject({ status: "error", content: "", errorDetails: "No content returned" });

  // A blank prompt for a sound is dropped without an order. Without channels no model is ready, so
  // the settings are opened instead. The six orders are the two times three from above.
  expect(await canvas.generate("story", "audio", " ")).toEqual([]);
  canvas.config = { ...canvas.config, channels: [] };
  expect(await canvas.generate("story", "image", "a cat")).toEqual([]);
  expect([canvas.asked.length, canvas.settingsOpened, canvas.aborts.entries()]).toEqual([6, 1, []]);
});

test("no source loses what it holds, whatever is made from it", async () => {
  const canvas = new TestCanvas();
  canvas.add("film", "video", { content: "data:film" });
  canvas.add("note", "text");
  await canvas.generate("film", "image", "a still");
  await canvas.generate("note", "image", "a cat");
  expect(canvas.node("film")).toMatchObject({ type: "video", metadata: { content: "data:film", status: "success" } });
  // An empty text node takes the prompt as its own text; it isn't turned into a picture node.
  expect(canvas.node("note")).toMatchObject({ type: "text", metadata: { content: "a cat" } });

  // One of its pictures is there and is worked on, the other one is still being made.
  canvas.add("stack", "image", { ...picture, status: "loading" });
  await canvas.generate("stack", "image", "a hat");
  // The mark belongs to the picture still being made, so a run that merely starts from this node
  // must not clear it.
  expect(canvas.node("stack").metadata.status).toBe("loading");

  // The error belongs to the node of the sound. The note it was made from keeps its text and its
  // success.
  canvas.answers = [new Error("refused")];
  const [failed] = await canvas.generate("note", "audio", "purr");
  expect(failed?.metadata).toMatchObject({ status: "error", errorDetails: "refused" });
  expect(canvas.node("note").metadata.status).toBe("success");
});

test("a prompt that failed is there again as it was typed", async () => {
  const canvas = new TestCanvas();
  canvas.add("words", "text", { content: "at night" });
  canvas.add("node", "image");
  canvas.connect("words>node");
  canvas.answers = [new Error("busy")];
  await canvas.generate("node", "image", "like @[asset:logo]");
  const { metadata } = canvas.node("node");
  // This is the prompt as sent: the mention has become a number and the connected text is added.
  // Sending it again as it stands would lose the link to the asset.
  expect(metadata.prompt).toBe("like Image 1\n\nat night");
  expect(promptToSendAgain(metadata)).toBe("like @[asset:logo]");
  // The typed wording is used as long as the prompt is still the one that was sent; once the user
  // has changed it, the change counts.
  expect(promptToSendAgain({ ...metadata, prompt: "a dog" })).toBe("a dog");
});

test("an empty node that got a picture, or was deleted, while its run began keeps that, and the result is there", async () => {
  const canvas = new TestCanvas();
  // These are 32 characters but 33 code units, because the cat takes two. A title cut by code
  // units at 32 would end in half a cat.
  const prompt = `${"a".repeat(31)}🐈`;
  canvas.add("node", "image");
  const run = canvas.generate("node", "image", prompt);
  // Done without waiting, so the run has begun but hasn't come to its order. It then finds the
  // node occupied and puts the result into a new one.
  canvas.nodes = canvas.nodes.map((node) => ({ ...node, metadata: picture }));
  const [result] = await run;
  expect(canvas.node("node").metadata).toMatchObject(picture);
  expect(result).toMatchObject({ title: prompt, metadata: { content: "data:generation-1" } });

  canvas.add("gone", "image");
  const orphaned = canvas.generate("gone", "image", "a cat");
  canvas.nodes = canvas.nodes.filter(({ id }) => id !== "gone");
  expect(await orphaned).toMatchObject([{ metadata: { content: "data:generation-2" } }]);
  // The one connection is that of the first result. The second has no source left to be connected
  // to, but is made and kept all the same.
  expect(canvas.connections).toHaveLength(1);
});

test("a file that is put into a waiting node stays there when the picture comes", async () => {
  const canvas = new TestCanvas();
  canvas.add("node", "image");
  let arrive = (_: string) => {};
  canvas.answers = [new Promise((resolve) => (arrive = resolve))];
  const run = canvas.generate("node", "image", "a cat");
  // Unlike in the test before, the order is already out when the file is put in, so the answer
  // comes back to a node that no longer waits for it.
  await vi.waitFor(() => expect(canvas.asked).toHaveLength(1));
  canvas.nodes = canvas.nodes.map((node) => ({ ...node, metadata: picture }));
  arrive("data:late");
  await run;
  expect(canvas.node("node").metadata).toMatchObject(picture);
});

// Both runs start from the same node, and the second aborts the first. The old one may close its
// own result, but not clear the loading mark or the abort entry that now belong to the newer run.
test("a run that is replaced leaves nothing waiting, and the newer one's marks alone", async () => {
  const canvas = configured({ composerContent: "a dog" });
  let stop: (error: Error) => void = () => {};
  let finish: (url: string) => void = () => {};
  canvas.answers = [
    new Promise((_, reject) => {
      stop = reject;
    }),
    new Promise((resolve) => {
      finish = resolve;
    }),
  ];
  const old = canvas.generate("config", "image", "a dog");
  // The first run must have its result node and its open answer before the second starts;
  // otherwise the answers could go to the wrong runs.
  await vi.waitFor(() => expect(canvas.asked).toHaveLength(1));
  const next = canvas.generate("config", "image", "a dog");
  await vi.waitFor(() => expect(canvas.asked).toHaveLength(2));
  stop(new Error("canceled"));
  await old;
  // Index 3 is the result of the old run, index 4 that of the new one.
  const [stopped, running] = canvas.nodes.slice(3);
  expect(stopped?.metadata).toMatchObject({ status: "idle", images: [{ errorDetails: "Request canceled" }] });
  expect(canvas.node("config").metadata.status).toBe("loading");
  expect(canvas.aborts.isRunning(running?.id ?? "")).toBe(true);
  // The new result is placed below the stopped one instead of on top of it.
  expect(running?.position.y).toBeGreaterThan(stopped?.position.y ?? 0);
  finish("data:dog");
  await next;
  // The rejection came after the abort, so settleRun closes the run without reporting an error.
  expect(canvas.notices).toEqual([]);
  expect(canvas.node("config").metadata.status).toBe("success");
});

test("without its views a 3D model stops the generation before anything is paid", async () => {
  const canvas = new TestCanvas();
  canvas.add("model", "3d", { model3d: {} });
  // A failure while the request is read is caught by settleRun and becomes a notice; by then
  // nothing was ordered and no result node was added.
  expect([await canvas.generate("model", "image", "a cat"), canvas.asked]).toEqual([[], []]);
  expect(canvas.notices).toEqual([expect.stringContaining("3D")]);
});

/** A type whose nodes show their own pictures. */
function registerGlobe(): void {
  // Because of writeBackToSelf a picture made from such a node goes into the node itself. The
  // prefix is put before the prompt when it is sent.
  const useBuiltinPanel = { mode: "image", promptPrefix: "All around: ", writeBackToSelf: true } as const;
  registerNodeTypes([{ type: "globe", title: "", defaultSize: { width: 1, height: 1 }, useBuiltinPanel }], "test");
}

test("a node that shows its own pictures gets them from the user's plan too", async () => {
  registerGlobe();
  // The plan's models are looked up through the window and the catalogue, so both have to be there
  // before the run starts.
  vi.stubGlobal("window", { lumavane: { managedModels: {} } });
  const model = { id: "p", name: "P", capability: "image", execution: "direct" } as const;
  useManagedCatalog.setState({ snapshot: { status: "ready", models: [model], fetchedAt: 1 } });
  const canvas = new TestCanvas();
  canvas.config = { ...canvas.config, credentialModes: { ...canvas.config.credentialModes, image: "lumavane" } };
  canvas.add("globe", "globe");
  await canvas.generate("globe", "image", "a beach");
  // No model was chosen on the node; it got the one from the plan.
  expect(canvas.node("globe").metadata).toMatchObject({ content: "data:generation-1", model: "p" });
  // Writing back applies to pictures alone, so the film gets a node of its own beside the globe.
  await canvas.generate("globe", "video", "it turns");
  expect(canvas.node("globe").metadata.content).toBe("data:generation-1");
  expect(canvas.nodes).toMatchObject([{ type: "globe" }, { type: "video" }]);
  useManagedCatalog.setState({ snapshot: null });
  // Unstubbing all globals here would take the localStorage stub of the whole file along.
  vi.stubGlobal("window", undefined);
  unregisterNodeTypes("test");
});

test("a node that shows its own pictures stays what it is when it is retried, and keeps what the user puts there", async () => {
  registerGlobe();
  const canvas = new TestCanvas();
  canvas.add("globe", "globe", { content: "data:old" });
  canvas.answers = [new Error("busy")];
  await canvas.generate("globe", "image", "a beach");
  await canvas.retry("globe");
  // The node keeps the prompt without its prefix, so the retry adds it once and not a second time.
  expect(canvas.asked.map(({ prompt }) => prompt)).toEqual(Array(2).fill("All around: a beach"));
  expect(canvas.node("globe")).toMatchObject({
    type: "globe",
    metadata: { content: "data:generation-2", prompt: "a beach" },
  });

  let arrive = (_: string) => {};
  canvas.answers = [
    new Promise((resolve) => {
      arrive = resolve;
    }),
  ];
  const run = canvas.generate("globe", "image", "a forest");
  await vi.waitFor(() => expect(canvas.asked).toHaveLength(3));
  // The user's picture replaces the metadata while the order is out, so the late answer has to be
  // discarded.
  canvas.nodes = canvas.nodes.map((node) => ({ ...node, metadata: { ...picture, status: "success" } }));
  arrive("data:late");
  await run;
  expect(canvas.node("globe").metadata).toMatchObject(picture);

  const another = canvas.generate("globe", "image", "a desert");
  // The node is gone before anything was ordered. This run would have nowhere to put its picture,
  // so the count stays at the two orders for the beach and the one for the forest.
  canvas.nodes = [];
  await another;
  expect(canvas.asked, "nothing that would have no place").toHaveLength(3);
  unregisterNodeTypes("test");
});
