/*
 * Checks that a prompt sent again has the words of texts that have since been deleted or weren't
 * copied along. A canvas is built and generates once, then nodes are removed or copied, and the
 * prompt that would go out now is compared with the one expected. The last test reads what the
 * service was really asked.
 */
import { expect, test, vi } from "vitest";
import type { GenerationMode } from "../../types/canvas.ts";
import { copyNodes } from "../open/gestures/clipboard.ts";
import { withLostTexts } from "./lost-texts.ts";
import { promptToSendAgain } from "./prompt-text.ts";
import { TestCanvas } from "./test-canvas.ts";

/** A node that was asked for with two texts, one of them in a group. */
async function made(mode: GenerationMode, prompt: string, answers: TestCanvas["answers"] = []) {
  const canvas = new TestCanvas();
  canvas.config = { ...canvas.config, videoModel: "s::film-script" };
  canvas.add("group", "group");
  canvas.add("style", "text", { content: "like Monet" });
  canvas.add("mood", "text", { content: "at dawn", groupId: "group" });
  // The label 文本1 stands for "style" and 文本2 for "mood", which reaches the node only through its
  // group.
  canvas.add("made", mode, { mentions: { text: prompt, nodes: { 文本1: "style", 文本2: "mood" } } });
  canvas.connect("style>made", "group>made");
  canvas.answers = answers;
  await canvas.generate("made", mode, prompt);
  return canvas;
}
/**
 * Connections to a removed node stay in the list; only the node goes.
 */
const remove = (canvas: TestCanvas, ...ids: string[]) => {
  canvas.nodes = canvas.nodes.filter(({ id }) => !ids.includes(id));
};
/**
 * Gives one prompt per node titled "made…", copies included, in canvas order: the original comes
 * first.
 */
const said = ({ host, nodes }: TestCanvas) =>
  nodes.flatMap((node) =>
    node.title.startsWith("made") ? withLostTexts(host, node, promptToSendAgain(node.metadata)) : [],
  );

test.each<GenerationMode>(["image", "video", "audio", "text"])(
  "the prompt that made a result has the words of the texts that it was made with, once they have gone: %s",
  async (mode) => {
    const canvas = await made(mode, "a bay");
    const whole = "a bay\n\nlike Monet\n\nat dawn";
    expect(canvas.node("made").metadata.prompt).toBe(whole);
    // Both texts are still connected, so nothing is lost and the typed prompt comes back without
    // them.
    expect(said(canvas)).toEqual(["a bay"]);

    // The copy is made without "style" but with "mood" and its group, so only the words of "style"
    // have to be added to it.
    const copied = canvas.nodes.filter(({ id }) => id !== "style");
    const copies = copyNodes({ nodes: copied, connections: canvas.connections }, { x: 0, y: 0 });
    canvas.nodes = [...canvas.nodes, ...copies.nodes];
    canvas.connections = [...canvas.connections, ...copies.connections];
    expect(said(canvas)).toEqual(["a bay", "a bay\n\nlike Monet"]);

    remove(canvas, "style");
    // Another order of the same leaves it as it is.
    await canvas.generate("made", mode, said(canvas)[0]);
    remove(canvas, "mood");
    expect(said(canvas)[0]).toBe(whole);
  },
);

// In the last row "mood" is the only text left once "style" has gone, so its label changes from
// 文本2 to 文本1.
test.each<[GenerationMode, string, string, string]>([
  ["image", "a bay\n\nlike Monet", "a bay\n\nlike Monet", "a bay\n\nlike Monet\n\nat dawn"],
  ["image", "A sign: 文本1", "A sign: like Monet", "A sign: like Monet\n\nat dawn"],
  ["image", "like @[asset:logo]", "like @[asset:logo]\n\nlike Monet", "like @[asset:logo]\n\nlike Monet\n\nat dawn"],
  ["text", "Go on: 文本2", "Go on: 文本1\n\nlike Monet", "Go on: at dawn\n\nlike Monet"],
])("they come once, and where they were, and assets stay: %s, %s", async (mode, prompt, one, both) => {
  const canvas = await made(mode, prompt);
  // Copied alone, this node lacks both texts from the start, while the original loses them one
  // after the other.
  const { nodes } = copyNodes({ nodes: [canvas.node("made")], connections: [] }, { x: 0, y: 0 });
  canvas.nodes = [...canvas.nodes, ...nodes];
  remove(canvas, "style");
  expect(said(canvas)).toEqual([one, both]);
  remove(canvas, "mood");
  expect(said(canvas)).toEqual([both, both]);
});

test("a film that failed is made again with the words of a text that was deleted, but not of one that was taken out", async () => {
  vi.useFakeTimers();
  const canvas = await made("video", "a bay", [new Error("busy"), new Error("refused")]);
  remove(canvas, "style");
  await canvas.retry("made");
  // "mood" still exists and is merely disconnected, so its words are dropped. "style" was deleted,
  // so its words stay.
  canvas.connections = [];
  canvas.nodes = canvas.nodes.map((node) =>
    node.id === "made" ? { ...node, metadata: { ...node.metadata, groupId: "films" } } : node,
  );
  const starting = canvas.startFilms("films");
  // Timers are faked, so time must be advanced before the run is awaited. Ten seconds exceed the 4
  // that a group run allows for a refusal.
  await vi.advanceTimersByTimeAsync(10_000);
  await starting;
  vi.useRealTimers();
  const whole = "a bay\n\nlike Monet\n\nat dawn";
  expect(canvas.asked.map(({ prompt }) => prompt)).toEqual([whole, whole, "a bay\n\nlike Monet"]);
});
