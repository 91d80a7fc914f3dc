/*
 * Checks which references the picker lists and how a search groups them, both on one shared
 * configuration. The text models of the openrouter channel differ in their catalog alone, so what
 * becomes of them depends on that.
 */
import { expect, test } from "vitest";
import { normalizeAiConfig } from "../../generation/config/normalize.ts";
import { groupPickerRefs, listPickerRefs } from "./picker-options.ts";

const tools = (supportsTools?: boolean, providerStatus = "active") => ({ version: 1, supportsTools, providerStatus });
const text = (name: string, catalog?: object) => ({ name, capability: "text", catalog });
const config = normalizeAiConfig({
  channels: [
    {
      id: "a",
      name: "Home",
      provider: "custom",
      models: [text("gpt-5"), { name: "gpt-image-2", capability: "image" }],
    },
    {
      id: "r",
      name: "Router",
      provider: "openrouter",
      models: [
        text("with", tools(true)),
        text("without", tools(false)),
        text("gone", tools(true, "deprecated")),
        text("untold"),
      ],
    },
  ],
});
const query = { capability: "text", value: "", purpose: "agent" } as const;

test("the agent is offered only models that call tools", () => {
  // "without" fails on supportsTools, "gone" on its status and "untold" for want of a catalog.
  // "gpt-5" has no catalog either, but stays because its channel isn't an openrouter one.
  expect(listPickerRefs(config, query)).toEqual({ refs: ["a::gpt-5", "r::with"], dropped: true });
  expect(listPickerRefs(config, { ...query, purpose: "generation" }).refs).toHaveLength(5);
});

test("a search for a channel's name keeps all of its models", () => {
  const { refs } = listPickerRefs(config, { ...query, purpose: "generation" });
  expect([...groupPickerRefs(config, refs, "ROUTER").entries()]).toEqual([
    ["Router", ["r::with", "r::without", "r::gone", "r::untold"]],
  ]);
  // Here the text is found in the reference "a::gpt-5", not in the channel's name.
  expect([...groupPickerRefs(config, refs, "gpt").keys()]).toEqual(["Home"]);
});
