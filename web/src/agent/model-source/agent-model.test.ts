import { expect, test } from "vitest";
import { normalizeChannel } from "../../generation/config/channels.ts";
import { DEFAULT_AI_CONFIG } from "../../generation/config/defaults.ts";
import { NO_AI_SOURCES } from "../../generation/sources/ai-source-preferences.ts";
import type { ChannelModel } from "../../types/ai-config.ts";
import { cleanGeneratedTitle } from "../controller/canvas-title.ts";
import { readAgentModel } from "./agent-model.ts";

const sources = { status: "ready", applying: false, error: null, preferences: NO_AI_SOURCES } as const;
const router = (catalog?: object) => {
  const model = { name: "vendor/m", capability: "text", catalog } as ChannelModel;
  const channel = normalizeChannel({ id: "r", provider: "openrouter", apiKey: "key", models: [model] });
  return { ...DEFAULT_AI_CONFIG, channels: [channel], agentModel: "r::vendor/m" };
};

test("a model of the user's own channels drives the agent when it can use tools", () => {
  const catalog = { version: 1, supportsTools: true, inputModalities: ["text", "image"] };
  const { config } = readAgentModel(router(catalog), sources);
  expect(config).toMatchObject({ model: "vendor/m", apiKey: "key", provider: "openrouter", supportsImageInput: true });
  const missing = { missing: "config.catalog.agentRequiresTools" };
  expect(readAgentModel(router(), sources)).toEqual(missing);
  expect(readAgentModel(router({ ...catalog, version: 2 }), sources)).toEqual(missing);
  expect(readAgentModel(router({ ...catalog, providerStatus: "deprecated" }), sources)).toEqual(missing);
});

test("what keeps the agent without a model is told", () => {
  expect(readAgentModel(DEFAULT_AI_CONFIG, sources)).toEqual({ missing: "agent.pi.notConfigured" });
  expect(readAgentModel(DEFAULT_AI_CONFIG, { ...sources, status: "loading" })).toEqual({});
  const selections = { agent: { source: "chatgpt", modelId: "m" } } as const;
  expect(readAgentModel(router(), { ...sources, preferences: { version: 1, selections } })).toEqual({
    missing: "aiSources.sourceNotReady",
  });
});

test.each([
  ["<think>which?\n</think>\n\nTitle: 「Night  train」.", "Night train"],
  ["画布标题：雨夜车站。", "雨夜车站"],
  ["**", null],
  ["x".repeat(31), `${"x".repeat(30)}…`],
])("the answer %j names a canvas %j", (answer, title) => {
  expect(cleanGeneratedTitle(answer)).toBe(title);
});
