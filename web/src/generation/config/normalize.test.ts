/*
 * Feeds old, empty, edited and damaged records to the normalizer and checks what comes out, then
 * does the same for single channels. The last test uses a ready configuration to check the helpers
 * that read references, labels, readiness and addresses. Together they fix that what the user
 * deleted or left empty on purpose is not filled up again.
 */
import { expect, test, vi } from "vitest";
import type { AiConfig } from "../../types/ai-config.ts";
import { normalizeChannel } from "./channels.ts";
import { DEFAULT_AI_CONFIG } from "./defaults.ts";
import {
  buildV1Url,
  formatModelRefLabel,
  isAiConfigReady,
  resolveCapabilityModel,
  resolveModelConfig,
} from "./model-config.ts";
import { normalizeAiConfig } from "./normalize.ts";

// The channel's list is built from the general, image, video, text and audio choices in that
// order, with the defaults where the record is silent. The agent's model isn't added to it, and
// gpt-9 stays a plain name because no channel holds it.
test("a record from before there were channels becomes one channel", () => {
  const config = normalizeAiConfig({ baseUrl: "http://old", apiKey: "k", model: "gpt-image-1", agentModel: "gpt-9" });
  const [channel] = config.channels;
  expect(channel).toMatchObject({ id: "default", baseUrl: "http://old", apiKey: "k", provider: "custom" });
  expect(channel?.models.map(({ name }) => name)).toEqual([
    "gpt-image-1",
    "gpt-image-2",
    "grok-imagine-video",
    "gpt-5.5",
    "gpt-4o-mini-tts",
  ]);
  expect(config.agentModel).toBe("gpt-9");
});

test("an empty record has the default models with what their names tell", () => {
  const { channels } = normalizeAiConfig({});
  expect(channels[0]?.models).toEqual([
    { name: "gpt-image-2", capability: "image" },
    { name: "grok-imagine-video", capability: "text" },
    { name: "gpt-5.5", capability: "text", supportsImageInput: true },
    { name: "gpt-4o-mini-tts", capability: "audio", supportsImageInput: true },
  ]);
});

test("deleted models stay deleted, and what pointed to them is cleared", () => {
  // The clone keeps the shift below from changing the defaults that the other tests share.
  const stored = structuredClone(DEFAULT_AI_CONFIG);
  stored.channels[0]?.models.shift();
  // The trip through JSON gives the record the form it has after being stored.
  const config = normalizeAiConfig(JSON.parse(JSON.stringify(stored)));
  expect(config.models).not.toContain("default::gpt-image-2");
  expect(config.imageModel).toBe("");
  // Normalizing a second time must change nothing, since a saved result is read in again.
  expect(normalizeAiConfig(config)).toEqual(config);
  const pictures = { ...stored.channels[0], models: [{ name: "gpt-image-2", capability: "image" }] };
  // Only a picture model is left, so neither the text nor the agent choice may fall back to it.
  const wordless = normalizeAiConfig({ ...stored, channels: [pictures], textModel: "", agentModel: "" });
  expect([wordless.textModel, wordless.agentModel]).toEqual(["", ""]);

  const channel = { id: "a", provider: "openai", baseUrl: "http://a" };
  // Without a list, the channel gets the models that are chosen from it. The reference splits at
  // its first separator, into channel a and model x::y.
  const listless = normalizeAiConfig({ channels: [channel], textModel: "a::x::y" });
  expect(listless.channels[0]).toMatchObject({ provider: "custom", models: [{ name: "x::y" }] });
  expect(listless.textModel).toBe("a::x::y");
});

// The null entry is dropped before ids are given, so the channel with id 5 comes first and becomes
// default; the next one claims the same id and becomes default-2.
test("foreign values in a record don't reach the program", () => {
  const config = normalizeAiConfig({
    channels: [
      null,
      { id: 5, models: ["a", " a ", { name: "b", capability: "film", note: 1 }, 7] },
      { id: "default", apiKey: "k" },
    ],
    managedModels: [],
    systemPrompt: { text: "x" },
    audioVoice: "",
    compressReferenceImages: "false",
    credentialMode: "lumavane",
    credentialModes: { image: "lumavane" },
  });
  expect(config.channels.map(({ id }) => id)).toEqual(["default", "default-2"]);
  // The second a is a repeat once trimmed, 7 is no model, and film gives way to a known
  // capability. The extra note survives.
  expect(config.channels[0]?.models).toEqual([
    { name: "a", capability: "text" },
    { name: "b", capability: "text", note: 1 },
  ]);
  // The text "false" is not the value false, so compression stays on. With no account on the page
  // the old single mode falls back to byok, but a mode stored for one capability is kept.
  expect(config).toMatchObject({
    systemPrompt: "",
    audioVoice: "alloy",
    compressReferenceImages: true,
    credentialMode: "byok",
    credentialModes: { image: "lumavane", text: "byok" },
  });
});

test("a new channel of a known service starts with its address and models", () => {
  expect(normalizeChannel({ provider: "zhipu" })).toMatchObject({
    baseUrl: expect.stringMatching(/\/api\/paas\/v4$/),
    models: [{ capability: "text" }, { capability: "image" }, { capability: "video" }],
  });
  // An empty list is a choice and stays empty; only a missing one is filled from the service's
  // models.
  expect(normalizeChannel({ provider: "zhipu", models: [] }).models).toEqual([]);
  expect(normalizeChannel({ provider: "hiapi" }).models).toHaveLength(43);
  expect(normalizeChannel({ provider: "fal" }).models).toEqual([]);
});

/**
 * Channel b has no key, which the readiness checks below rely on.
 */
const config: AiConfig = {
  ...DEFAULT_AI_CONFIG,
  channels: [
    normalizeChannel({ id: "a", name: "Mine", baseUrl: "http://a", apiKey: "k", models: ["veo-3"] }),
    normalizeChannel({ id: "b", provider: "deepseek", models: ["x"] }),
  ],
  videoModel: "a::veo-3",
};

test("a reference finds its channel, its label and its readiness", () => {
  expect(formatModelRefLabel(config, "a::veo-3")).toBe("veo-3（Mine）");
  expect(formatModelRefLabel(config, "gone::veo-3")).toBe("veo-3");
  // A channel that is gone is replaced by the first one, while the model's name is kept.
  expect(resolveModelConfig(config, "gone::m")).toMatchObject({ model: "m", baseUrl: "http://a", apiKey: "k" });
  expect(resolveCapabilityModel(config, undefined, "video")).toBe("default::grok-imagine-video");
  expect(isAiConfigReady(config, "a::veo-3", "video")).toBe(true);
  expect(isAiConfigReady(config, "b::x", "text")).toBe(false);
  const managed: AiConfig = { ...config, credentialModes: { ...config.credentialModes, text: "lumavane" } };
  // The managed mode alone is not enough while the page offers nothing to reach it with.
  expect(isAiConfigReady(managed, "b::x", "text")).toBe(false);
  // A plan that the page can reach needs no key.
  vi.stubGlobal("window", { lumavane: { managedModels: {} } });
  expect(isAiConfigReady(managed, "b::x", "text")).toBe(true);
  vi.unstubAllGlobals();
  // A version already at the end of the address is kept in its own spelling and not added twice.
  expect(buildV1Url(" http://a/V1/ ", "/images")).toBe("http://a/V1/images");
});
