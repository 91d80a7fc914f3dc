/*
 * Checks that the registry refuses a faulty list as a whole and keeps what it held before, and
 * that unknown IDs find nothing.
 */
import { expect, test } from "vitest";
import type { MediaAdapter } from "./contract.ts";
import { getMediaAdapter, registerMediaAdapters } from "./registry.ts";

const made = { id: "a.image", version: 1, modality: "image" } as const;

test("a list that breaks the contract changes nothing", () => {
  const direct = getMediaAdapter("openai.image") as MediaAdapter;
  expect(() => registerMediaAdapters([direct, direct])).toThrow("duplicate media adapter: openai.image");
  // Each half lacks an operation that its execution needs: the first has no `generate`, the second
  // no `query`. The types forbid this, hence the cast.
  const halves = [
    { ...made, execution: "direct" },
    { ...made, execution: "remote_task", submit: async () => ({ taskId: "" }) },
  ] as unknown as MediaAdapter[];
  for (const half of halves) expect(() => registerMediaAdapters([half])).toThrow("a.image must implement");
  expect(getMediaAdapter("openai.image")).toBe(direct);
  expect([getMediaAdapter(""), getMediaAdapter(null), getMediaAdapter("toString")]).toEqual([
    undefined,
    undefined,
    undefined,
  ]);
});
