/*
 * Pins down where the default models go when the list of channels changes. The first test feeds
 * each result into the next call, so its steps depend on their order; the others start from the
 * default configuration.
 */
import { expect, test } from "vitest";
import { normalizeChannel } from "../../../generation/config/channels.ts";
import { DEFAULT_AI_CONFIG } from "../../../generation/config/defaults.ts";
import type { AiConfig } from "../../../types/ai-config.ts";
import { applyChannelList } from "./apply-channel-list.ts";

/**
 * Without `names` this gives a channel that has no models yet.
 */
const channel = (id: string, apiKey: string, ...names: string[]) =>
  normalizeChannel({ id, apiKey, models: names.map((name) => ({ name, capability: "image" })) });

test("the default model goes to who gets a first key, and stays with who loses one", () => {
  let config: AiConfig = { ...DEFAULT_AI_CONFIG, channels: [], imageModel: "" };
  const change = (...channels: ReturnType<typeof channel>[]) => {
    config = applyChannelList(config, channels);
    return config.imageModel;
  };
  // Nobody has a key, so the first model in the list is taken.
  expect(change(channel("a", "", "x"), channel("b", "", "y"))).toBe("a::x");
  // "a::x" can't be asked, while "b::y" can be for the first time, so the choice moves.
  expect(change(channel("a", "", "x"), channel("b", "key", "y"))).toBe("b::y");
  // "b::y" still works and stays. When "b" loses its key next, "a::x" was ready before and so
  // doesn't draw the choice away.
  expect(change(channel("a", "key", "x"), channel("b", "key", "y"))).toBe("b::y");
  // Somebody replaces the key.
  expect(change(channel("a", "key", "x"), channel("b", "", "y"))).toBe("b::y");
  expect(change(channel("a", "key", "x"), channel("b", "other", "y"))).toBe("b::y");
  // With "b" gone, the first model would be "c::z", which has no key. Now a model that was ready
  // before may step in, hence "a::x".
  expect(change(channel("c", "", "z"), channel("a", "key", "x"))).toBe("a::x");
  // The key came first, the models later.
  change(channel("a", "", "x"), channel("d", "key"));
  // "d" had its key already, but only with "w" does it have something that can be asked.
  expect(change(channel("a", "", "x"), channel("d", "key", "w"))).toBe("d::w");
});

test("films are made with a model that the service knows, as soon as one is chosen", () => {
  const [fresh] = DEFAULT_AI_CONFIG.channels;
  if (!fresh) throw new Error("no channel");
  const keyed = applyChannelList(DEFAULT_AI_CONFIG, [{ ...fresh, apiKey: "key" }]);
  // The key alone brings no better film model, so the preset one stays.
  expect(keyed.videoModel).toBe(DEFAULT_AI_CONFIG.videoModel);
  const models = [...fresh.models, { name: "sora-2", capability: "video" as const }];
  // The preset film model never counts as ready, so "sora-2" replaces it although the channel had
  // its key before.
  const both = applyChannelList(keyed, [{ ...fresh, apiKey: "key", models }]);
  expect(both).toMatchObject({ videoModel: "default::sora-2", imageModel: DEFAULT_AI_CONFIG.imageModel });
});

test("speech is made with a model that can be asked, whatever others are called", () => {
  const names = ["fish-speech", "gpt-4o-mini-tts", "tts-1"];
  const gateway = normalizeChannel({ id: "b", apiKey: "key", baseUrl: "https://gateway.test", models: names });
  expect(gateway.models.map(({ capability }) => capability)).toEqual(["audio", "audio", "audio"]);
  // "fish-speech" comes first by name but has no adapter, so it is sorted behind the others,
  // whether the gateway joins the default channels or stands alone.
  const added = applyChannelList(DEFAULT_AI_CONFIG, [...DEFAULT_AI_CONFIG.channels, gateway]);
  expect([added.audioModel, applyChannelList(DEFAULT_AI_CONFIG, [gateway]).audioModel]).toEqual([
    "b::gpt-4o-mini-tts",
    "b::gpt-4o-mini-tts",
  ]);
});
