/*
 * Retries failed nodes on a test canvas and reads from the recorded requests which way each retry
 * took. A configuration node first goes on with the tasks it started and runs again as it stands
 * if none is recovered. A text node with several texts and no content is generated anew, while one
 * that has content is retried as a single node.
 */
import { expect, test } from "vitest";
import { TestCanvas } from "./test-canvas.ts";

test("a failed node is made again in its own way, and nothing takes its place", async () => {
  const canvas = new TestCanvas();
  const texts = ["a", "b"].map((id) => ({ id, status: "error" as const, content: "" }));
  // composerContent goes before prompt here, so the retry sends "new" and not "old".
  canvas.add("config", "config", { status: "error", generationMode: "audio", prompt: "old", composerContent: "new" });
  canvas.add("sound", "audio", { status: "error", prompt: "rain" });
  canvas.add("texts", "text", { status: "error", prompt: "a tale", texts, textCount: 2 });
  // The content makes startsAnew false: one request goes out, where the node above with the same
  // two texts gets two.
  canvas.add("half", "text", { status: "error", prompt: "a poem", texts, textCount: 2, content: "Once" });
  const again = async (id: string) => {
    // Requests of earlier retries stay in the list, so it is cut at its former length.
    const before = canvas.asked.length;
    await canvas.retry(id);
    return canvas.asked.slice(before).map(({ what, prompt }) => `${what}: ${prompt}`);
  };
  expect(await again("config")).toEqual(["sound: new"]);
  expect(canvas.node("config").type).toBe("config");
  expect(await again("sound")).toEqual(["sound: rain"]);
  expect(await again("texts")).toEqual(Array(2).fill(expect.stringMatching(/^text: .*a tale/)));
  expect(await again("half")).toEqual([expect.stringMatching(/^text: .*a poem/)]);
  expect(canvas.node("half").metadata.content).toMatch(/^data:text/);
});

test("unfinished texts are begun anew with what is connected now", async () => {
  const canvas = new TestCanvas();
  const texts = ["a", "b"].map((id) => ({ id, status: "error" as const, content: "" }));
  const sent = "Go on\n\nOnce";
  // The stored prompt ends in "Once", which no connected node holds now; the typed part is joined
  // with "At last" instead.
  canvas.add("tale", "text", { status: "error", prompt: sent, typedPrompt: { text: "Go on", sent }, texts });
  canvas.add("beginning", "text", { content: "At last" });
  canvas.connect("beginning>tale");
  await canvas.retry("tale");
  expect(canvas.asked.map(({ prompt }) => JSON.parse(prompt)[0].content)).toEqual(["Go on\n\nAt last"]);
});

test("a configuration node has its last film fetched where that is possible, and else makes another one", async () => {
  const canvas = new TestCanvas();
  const failed = { status: "error", errorDetails: "timed_out" } as const;
  canvas.config = { ...canvas.config, videoModel: "s::film-script" };
  canvas.add("config", "config", { ...failed, generationMode: "video", prompt: "a cat" });
  const remoteTask = { id: "task", status: "timed_out", submittedAt: 1, sourceNodeId: "config" } as const;
  // The task is found through two matches: its sourceNodeId is the configuration node, and both
  // nodes have the same errorDetails.
  canvas.add("film", "video", { ...failed, remoteTask });
  canvas.recovers = true;
  await canvas.retry("config");
  expect(canvas.asked).toEqual([]);
  canvas.recovers = false;
  await canvas.retry("config");
  expect(canvas.asked.map(({ what }) => what)).toEqual(["film"]);
});
