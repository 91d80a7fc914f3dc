/*
 * Pins how a provider, a model's name and an optional word from the user turn into a modality, an
 * adapter and a confidence. The table goes through the rules and the cases around them; the later
 * tests cover the user's word, the provider read from an address and the capability read from a
 * bare name.
 */
import { expect, test } from "vitest";
import { type RouteProvider, resolveProviderId } from "../../lib/providers.ts";
import type { ApiFormat, ModelCapability } from "../../types/ai-config.ts";
import { inferModelCapability } from "./model-capability.ts";
import { resolveModelRoute } from "./model-routes.ts";

/**
 * Folds three fields of the route into one text to compare; a route without an adapter shows up as
 * "unknown null unknown".
 */
const route = (
  provider: RouteProvider,
  model: string,
  userCapability?: ModelCapability,
  apiFormat: ApiFormat = "openai",
) => {
  const { modality, adapterId, confidence } = resolveModelRoute({
    provider,
    baseUrl: "",
    apiFormat,
    model,
    userCapability,
  });
  return `${modality} ${adapterId} ${confidence}`;
};

// The fal pair shows that its ids are compared as written, while GPT-IMAGE-1 still fits a pattern
// that ignores case. A listed name such as cogvideox-3 is exact, and cogvideox fits the pattern
// alone, so it is family. The text fallback takes deepseek-next but not my-image-model, whose name
// holds a media word.
test.each([
  ["custom", "GPT-IMAGE-1", "image openai.image family"],
  ["fal", "fal-ai/veo3.1", "video fal.video exact"],
  ["fal", "fal-ai/Veo3.1", "unknown null unknown"],
  ["autodl", "minimax_h3_lightx2v", "video autodl.video exact"],
  ["hiapi", "flux-3", "video hiapi.video exact"],
  ["hiapi", "flux-3/image-to-video", "video hiapi.video family"],
  ["hiapi", "flux-2/text-to-image@beta", "image hiapi.image family"],
  ["hiapi", "grok-imagine/text-to-video", "video hiapi.video exact"],
  ["minimax-cn", "MiniMax-M2.7", "text openai-compatible.text exact"],
  ["minimax-global", "MiniMax-H3", "video minimax.video family"],
  ["minimax-cn", "MiniMax-Hailuo-2.3-Fast", "video minimax.video family"],
  ["zhipu", "cogvideox-3", "video zhipu.video exact"],
  ["zhipu", "cogvideox", "video zhipu.video family"],
  ["deepseek", "deepseek-next", "text openai-compatible.text compatible"],
  ["deepseek", "my-image-model", "unknown null unknown"],
  ["custom", "llama", "unknown null unknown"],
] as const)("%s runs %s as %s", (provider, model, expected) => {
  expect(route(provider, model)).toBe(expected);
});

test("what the user says a model makes helps where no rule knows it", () => {
  expect(route("openrouter", "some/model", "text")).toBe("text openai-compatible.text unknown");
  expect(route("openrouter", "some/model")).toBe("unknown null unknown");
  // A custom provider borrows the OpenAI rules only with the openai format, so here the name fits
  // nothing.
  expect(route("custom", "gpt-image-1", undefined, "gemini")).toBe("unknown null unknown");
  expect(route("gemini", "some-voice", "audio")).toBe("speech gemini.speech unknown");
  // For fal a name outside its lists is refused before the user's word is looked at.
  expect(route("fal", "some/model", "image")).toBe("unknown null unknown");
});

test("a custom provider is recognised by its address", () => {
  expect(resolveProviderId("custom", " https://API.openai.com/v1 ", "openai")).toBe("openai");
  // A provider named outright wins over what the address suggests.
  expect(resolveProviderId("deepseek", "https://api.openai.com", "openai")).toBe("deepseek");
  expect(resolveProviderId("custom", "no address", "openai")).toBe("custom");
  expect(resolveProviderId(undefined, "no address", "gemini")).toBe("gemini");
  expect(inferModelCapability("music-2.6", { provider: "minimax-cn" })).toBe("audio");
});

test("a name that speaks of speech is no writer's, unless the table knows better", () => {
  const makes = (names: string[]) => names.map((name) => inferModelCapability(name, { provider: "custom" }));
  expect(makes(["tts-1", "XTTS-v2", "vendor/fish-speech-1.5"])).toEqual(["audio", "audio", "audio"]);
  expect(makes(["gpt-4o-mini-tts", "sora-2", "whisper-1"])).toEqual(["audio", "video", "text"]);
  // The media words count as whole words only, so speechless and ttsimple stay with text.
  expect(makes(["speechless-llama2-13b", "ttsimple"])).toEqual(["text", "text"]);
});
