/*
 * Checks what a further attempt at a node sends out and what it leaves on the canvas. A test sets
 * up nodes and lines, lists in `answers` how the coming requests end, and runs generate or retry.
 * The requests are then read from `asked` or `tasks`, the outcome from the node's metadata. Where
 * the moment matters, an answer is held back as a promise, so that the canvas can change in
 * between. The language is set for all tests, since a notice is compared in English.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { NodeMetadata } from "../../types/canvas.ts";
import { setUiLanguage } from "../../ui/i18n/runtime.ts";
import { TestCanvas } from "./test-canvas.ts";

beforeAll(() => {
  vi.stubGlobal("localStorage", { setItem() {}, getItem: () => null });
  setUiLanguage("en-US");
});
afterAll(() => {
  setUiLanguage("zh-CN");
  vi.unstubAllGlobals();
});

/**
 * Plays an edit made on the canvas: the given fields are laid over the node's metadata, and the
 * others stay.
 */
const change = (canvas: TestCanvas, id: string, metadata: NodeMetadata) =>
  canvas.host.setNodes((nodes) =>
    nodes.map((node) => (node.id === id ? { ...node, metadata: { ...node.metadata, ...metadata } } : node)),
  );

/**
 * The promise runs its callback at once, so `answer` is already the real resolver when the pair is
 * returned. A failure is handed over as an Error value and not as a rejection, which nobody might
 * be waiting for yet.
 */
function answerLater() {
  let answer: (answer: string | Error) => void = () => {};
  const promise = new Promise<string | Error>((resolve) => {
    answer = resolve;
  });
  return [promise, answer] as const;
}

test("a failed film is made with its configuration node as it is now, one from elsewhere with its own prompt", async () => {
  const canvas = new TestCanvas();
  canvas.add("words", "text", { content: "at night" });
  canvas.add("config", "config", { generationMode: "video", prompt: "it runs" });
  canvas.connect("words>config");
  canvas.answers = [new Error("not kept")];
  const [film] = await canvas.generate("config", "video", "it runs");
  const id = film?.id ?? "";
  expect(canvas.node(id).metadata).toMatchObject({ status: "error", errorDetails: "not kept" });
  expect(canvas.node("config").metadata.status).toBe("error");

  // The film has no typed prompt of its own and a line leads to it from the configuration node, so
  // the retry takes its words from there, along with the text connected to that node.
  change(canvas, "config", { prompt: "it sleeps" });
  await canvas.retry(id);
  expect(canvas.tasks[1]).toMatchObject({ prompt: "it sleeps\n\nat night", target: { nodeId: id } });
  expect(canvas.node(id).metadata).toMatchObject({
    status: "loading",
    remoteTask: undefined,
    prompt: "it sleeps\n\nat night",
  });

  // With that line gone, the film itself is the source. It remembers "at night" as part of its
  // prompt and is now connected to the same text, which still may go out only once.
  canvas.connections = canvas.connections.filter(({ toNodeId }) => toNodeId !== id);
  canvas.connect(`words>${id}`);
  await canvas.retry(id);
  expect(canvas.tasks[2]?.prompt).toBe("it sleeps\n\nat night");

  // A result that can be fetched ends the retry before a request is composed, so the count stays
  // at three.
  canvas.recovers = true;
  await canvas.retry(id);
  expect(canvas.tasks).toHaveLength(3);
});

test("a retry that fails takes nothing away, and without a prompt there is none", async () => {
  const canvas = new TestCanvas();
  canvas.add("text", "text", { content: "Once.", prompt: "a story", status: "error" });
  canvas.add("sound", "audio", { status: "error", errorDetails: "busy" });
  canvas.answers = [new Error("busy")];
  // The failure is told in a notice, but a node that still has its text is settled as a success
  // and not as an error.
  await canvas.retry("text");
  expect(canvas.node("text").metadata).toMatchObject({ content: "Once.", status: "success" });
  await canvas.retry("text");
  expect(canvas.node("text").metadata.content).toBe("data:text-2");
  // Without a prompt the retry ends before the node is marked as waiting. That is why its old
  // error is still there below.
  await canvas.retry("sound");
  expect(canvas.notices).toEqual(["busy", "No prompt found for retry"]);
  expect(canvas.node("sound").metadata).toMatchObject({ status: "error", errorDetails: "busy" });
});

test("a text that breaks off is no text", async () => {
  const canvas = new TestCanvas();
  canvas.add("text", "text", { prompt: "a story", status: "error" });
  const [answer, breakOff] = answerLater();
  canvas.answers = [answer];
  const retry = canvas.retry("text");
  // The half text has to be on the node before the break, or the empty content at the end would
  // prove nothing.
  await vi.waitFor(() => expect(canvas.node("text").metadata.content).toBe("half a"));
  breakOff(new Error("busy"));
  await retry;
  expect(canvas.node("text").metadata).toMatchObject({ content: "", status: "error", errorDetails: "busy" });
});

test("what is written for the next one while a sound is made again stays", async () => {
  const canvas = new TestCanvas();
  canvas.add("sound", "audio", { prompt: "rain", audioVoice: "alloy", status: "error" });
  const [sound, answer] = answerLater();
  canvas.answers = [sound];
  const retry = canvas.retry("sound");
  // By the time of the request the retry has read "rain". The edit after it differs from what the
  // node held at the start, so the record of the finished sound leaves that field alone.
  await vi.waitFor(() => expect(canvas.asked).toHaveLength(1));
  change(canvas, "sound", { prompt: "wind" });
  answer("data:rain");
  await retry;
  expect(canvas.node("sound").metadata).toMatchObject({ prompt: "wind", audioVoice: "alloy", status: "success" });
});

test("a picture that was made of references alone is retried so", async () => {
  const canvas = new TestCanvas();
  canvas.add("cat", "image", { content: "data:cat" });
  canvas.add("config", "config", { generationMode: "image" });
  canvas.connect("cat>config");
  canvas.answers = [new Error("busy")];
  const [picture] = await canvas.generate("config", "image");
  // An empty prompt is let through because the connected picture is a reference. Without any, the
  // retry would end with a warning.
  await canvas.retry(picture?.id ?? "");
  expect(canvas.asked.map(({ prompt, pictures }) => [prompt, pictures])).toEqual([
    ["", ["data:cat"]],
    ["", ["data:cat"]],
  ]);
  expect(canvas.node(picture?.id ?? "").metadata.status).toBe("success");
});

test("two failed pictures of one node are retried side by side, each in its place and with the node's size", async () => {
  const canvas = new TestCanvas();
  canvas.add("node", "image", { count: 3 });
  canvas.answers = ["data:1", new Error("busy"), new Error("busy")];
  await canvas.generate("node", "image", "a cat");
  change(canvas, "node", { freeResize: true });
  const { width, height, metadata } = canvas.node("node");
  const [, second, third] = metadata.images ?? [];
  // Each retry names its picture and is registered under that picture's id, so neither replaces
  // the other. Naming one also means that it isn't a retry of the whole node.
  await Promise.all([canvas.retry("node", second?.id), canvas.retry("node", third?.id)]);
  expect(canvas.node("node")).toMatchObject({ width, height, metadata: { status: "success", content: "data:1" } });
  expect(canvas.node("node").metadata.images?.map(({ content }) => content)).toEqual([
    "data:1",
    "data:generation-4",
    "data:generation-5",
  ]);
});

test("what is made once more is asked for as it was typed, and with its configuration node as it is by now", async () => {
  const canvas = new TestCanvas();
  canvas.add("words", "text", { content: "at night" });
  canvas.add("film", "video");
  canvas.connect("words>film");
  canvas.answers = [new Error("busy")];
  await canvas.generate("film", "video", "like @[asset:logo]");
  change(canvas, "words", { content: "at noon" });
  await canvas.retry("film");
  // The typed words are composed anew each time, with the connected text as it is now. A second
  // retry shows that "at noon" doesn't pile up.
  await canvas.retry("film");
  expect(canvas.tasks.map(({ prompt, references }) => [prompt, references?.length])).toEqual([
    ["like Image 1\n\nat night", 1],
    ["like Image 1\n\nat noon", 1],
    ["like Image 1\n\nat noon", 1],
  ]);

  canvas.add("config", "config", { generationMode: "image", prompt: "blood", count: 2 });
  canvas.answers = ["data:1", new Error("refused")];
  const [stack] = await canvas.generate("config", "image", "blood");
  change(canvas, "config", { prompt: "ketchup" });
  // Only the refused picture is made in the new words. Its neighbour was made from "blood", so the
  // node's record stays as it was, with the count of 2 although the retry asks for one picture.
  await canvas.retry(stack?.id ?? "", stack && canvas.node(stack.id).metadata.images?.[1]?.id);
  expect(canvas.asked.at(-1)).toMatchObject({ what: "generation", prompt: "ketchup" });
  expect(canvas.node(stack?.id ?? "").metadata).toMatchObject({ content: "data:1", prompt: "blood", count: 2 });
});

test("a refused picture of a stack is asked for in new words, but not in those that changed its neighbour", async () => {
  const canvas = new TestCanvas();
  canvas.add("node", "image", { count: 2 });
  canvas.answers = ["data:1", new Error("refused")];
  await canvas.generate("node", "image", "blood");
  const refused = canvas.node("node").metadata.images?.[1]?.id;
  canvas.answers = [new Error("refused")];
  // No connected result has these words in its prompt, so they count as new ones for the refused
  // picture.
  change(canvas, "node", { composerContent: "ketchup" });
  await canvas.retry("node", refused);
  canvas.answers = ["data:edited"];
  change(canvas, "node", { composerContent: "with a hat" });
  // The node has a picture by now, so this change goes into another node with a line from here.
  // Its prompt holds "with a hat", and the next retry therefore falls back to the remembered
  // "blood".
  await canvas.generate("node", "image", "with a hat");
  await canvas.retry("node", refused);
  // The first two requests made the stack itself and are left out.
  const asked = canvas.asked.slice(2).map(({ what, prompt }) => `${what}: ${prompt}`);
  expect(asked.filter((one) => !one.startsWith("edit"))).toEqual(["generation: ketchup", "generation: blood"]);
});

test("a film that is made again without one of its pictures still means the others by their names", async () => {
  const canvas = new TestCanvas();
  for (const id of ["fox", "sea"]) canvas.add(id, "image", { content: `data:${id}` });
  const prompt = "Image 2 at night";
  canvas.add("film", "video", { prompt, mentions: { text: prompt, nodes: { "Image 1": "fox", "Image 2": "sea" } } });
  canvas.connect("fox>film", "sea>film");
  canvas.answers = [new Error("refused")];
  await canvas.generate("film", "video", prompt);
  // The fox's line goes, and the sea becomes the first picture. "Image 2" must then go out as
  // "Image 1", or it would name a picture that isn't sent.
  canvas.connections = canvas.connections.slice(1);
  await canvas.retry("film");
  expect(canvas.tasks.map((task) => task.prompt)).toEqual(["Image 2 at night", "Image 1 at night"]);
});

test("a refused picture is asked for with what its panel shows by now", async () => {
  const canvas = new TestCanvas();
  for (const id of ["face", "sea"]) canvas.add(id, "image", { content: `data:${id}` });
  canvas.add("words", "text", { content: "at night" });
  const typed = "Image 2 like @[asset:logo]";
  canvas.add("picture", "image", { mentions: { text: typed, nodes: { "Image 1": "face", "Image 2": "sea" } } });
  canvas.connect("face>picture", "sea>picture", "words>picture");
  canvas.answers = [new Error("no faces"), new Error("too dark")];
  await canvas.generate("picture", "image", typed);
  // Without the face, the sea moves from Image 2 to Image 1 and the logo, which follows the
  // connected pictures, from Image 3 to Image 2.
  canvas.connections = canvas.connections.slice(1);
  await canvas.retry("picture");
  change(canvas, "words", { content: "at noon" });
  await canvas.retry("picture");
  expect(canvas.asked.map(({ prompt, pictures }) => [prompt, pictures])).toEqual([
    ["Image 2 like Image 3\n\nat night", ["data:face", "data:sea", "data:logo"]],
    ["Image 1 like Image 2\n\nat night", ["data:sea", "data:logo"]],
    ["Image 1 like Image 2\n\nat noon", ["data:sea", "data:logo"]],
  ]);
  expect(canvas.node("picture").metadata).toMatchObject({ status: "success", generationType: "edit" });
});

test("what was asked for in its own panel is so once more, though a configuration node had it made first", async () => {
  const canvas = new TestCanvas();
  canvas.add("config", "config", { generationMode: "image", prompt: "a dog" });
  canvas.answers = Array(2).fill(new Error("refused"));
  const [picture] = await canvas.generate("config", "image", "a dog");
  // The refused picture is empty, so it is filled itself and remembers what was typed in its
  // panel. That outweighs the line from the configuration node, whose words would have been "a
  // dog".
  await canvas.generate(picture?.id ?? "", "image", "a cat");
  await canvas.retry(picture?.id ?? "");
  const [, typed, retried] = canvas.asked.map(({ prompt }) => prompt);
  expect(typed).toMatch(/^a cat/);
  expect(retried).toBe(typed);
});

test("new words for a refused picture of a stack name its references, and not the picture that is there", async () => {
  const canvas = new TestCanvas();
  canvas.add("fox", "image", { content: "data:fox" });
  canvas.add("stack", "image", { count: 2 });
  canvas.connect("fox>stack");
  canvas.answers = ["data:1", new Error("refused")];
  await canvas.generate("stack", "image", "Image 1 asleep");
  const text = "Image 2 awake";
  change(canvas, "stack", {
    composerContent: text,
    mentions: { text, nodes: { "Image 1": "stack", "Image 2": "fox" } },
  });
  // The stack's own picture is taken out before the request is composed. The fox is then the only
  // reference, and "Image 2" becomes "Image 1".
  await canvas.retry("stack", canvas.node("stack").metadata.images?.[1]?.id);
  expect(canvas.asked.at(-1)).toMatchObject({ prompt: "Image 1 awake", pictures: ["data:fox"] });
});

test("what is being made anew isn't ordered once more, but a refused picture is while others are awaited", async () => {
  const canvas = new TestCanvas();
  canvas.add("stack", "image", { count: 2 });
  canvas.add("config", "config", { generationMode: "image", prompt: "a cat" });
  canvas.answers = Array(3).fill(new Error("busy"));
  await canvas.generate("stack", "image", "a cat");
  await canvas.generate("config", "image", "a cat");
  // A picture of the failed run, whose place the next run makes anew.
  const old = canvas.node("stack").metadata.images?.[0]?.id;

  const [first, refuse] = answerLater();
  // Two requests share this promise: one answer later ends both the stack's second picture and the
  // one of the configuration node.
  const [others, answer] = answerLater();
  canvas.answers = [first, others, others];
  const runs = [canvas.generate("stack", "image", "a cat"), canvas.generate("config", "image", "a cat")];
  const retries = () => Promise.all([canvas.retry("stack"), canvas.retry("stack", old), canvas.retry("config")]);
  // Tried twice: here the runs have only just begun, and further down their requests are out. Six
  // is three failed requests, two for the stack and one for the configuration node.
  await retries();
  await vi.waitFor(() => expect(canvas.asked).toHaveLength(6));
  await retries();
  expect(canvas.asked).toHaveLength(6);

  refuse(new Error("busy"));
  const refused = () => canvas.node("stack").metadata.images?.find(({ status }) => status === "error")?.id;
  await vi.waitFor(() => expect(refused()).toBeDefined());
  // The run still waits for its other picture, but this one is already refused, so its retry is
  // let through as the seventh request.
  await canvas.retry("stack", refused());
  answer("data:late");
  await Promise.all(runs);
  expect(canvas.node("stack").metadata.images?.map(({ content }) => content)).toEqual([
    "data:generation-7",
    "data:late",
  ]);
});

test("nothing is ordered for a node that another machine has deleted just after the press", async () => {
  const canvas = new TestCanvas();
  for (const type of ["image", "video", "text"]) canvas.add(type, type, { prompt: "a cat", status: "error" });
  // Not awaited, so that the nodes can go while the retries are under way. Each registers its
  // controller before it reads its references, which is what the loop waits for.
  const runs = canvas.nodes.map(({ id }) => canvas.retry(id));
  // It comes while they read what they are made of.
  while (canvas.aborts.entries().length < runs.length) await Promise.resolve();
  // The retries look for their node once more after reading, and end there without a request or a
  // notice.
  canvas.nodes = [];
  await Promise.all(runs);
  expect([canvas.asked, canvas.tasks, canvas.notices]).toEqual([[], [], []]);
});
