import { afterEach, expect, test } from "vitest";
import { nodeFeatures, provideNodeFeatures } from "../open/features.ts";
import { retryNode } from "./retry.ts";
import { TestCanvas } from "./test-canvas.ts";

const { generate, retry } = nodeFeatures();
afterEach(() => provideNodeFeatures({ generate, retry }));

test("a failed node is made again in its own way, and nothing takes its place", async () => {
  const calls: unknown[][] = [];
  provideNodeFeatures({
    generate: async (_host, ...asked) => void calls.push(["generate", ...asked]),
    retry: async (_host, ...asked) => void calls.push(["retry", ...asked]),
  });
  const canvas = new TestCanvas();
  canvas.add("config", "config", { status: "error", generationMode: "audio", prompt: "old", composerContent: "new" });
  canvas.add("sound", "audio", { status: "error" });
  const texts = ["a", "b"].map((id) => ({ id, status: "error" as const, content: "" }));
  canvas.add("texts", "text", { status: "error", prompt: "a tale", texts });
  canvas.add("half", "text", { status: "error", prompt: "a tale", texts, content: "Once" });
  await retryNode(canvas.host, "config");
  await retryNode(canvas.host, "sound");
  await retryNode(canvas.host, "texts");
  await retryNode(canvas.host, "half");
  expect(calls).toEqual([
    ["generate", "config", "audio", "new"],
    ["retry", "sound", undefined],
    ["generate", "texts", "text", "a tale"],
    ["retry", "half", undefined],
  ]);
});
