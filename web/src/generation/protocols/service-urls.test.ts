/*
 * Checks which version ends up in a request's address for different providers and ways of writing
 * the base. The bases vary in slashes, spaces and the case of the version, since users type them
 * by hand.
 */
import { expect, test } from "vitest";
import { buildModelsUrl } from "../entry/list-models.ts";
import { compatibleUrl, geminiContentUrl, geminiModelUrl, minimaxUrl } from "./service-urls.ts";

// Each row holds a provider, the base as entered and the full address expected for "/chat". A
// version already there is kept, v3 and v4 included, except for deepseek, which loses its v1.
test.each([
  ["custom", "https://a.b", "https://a.b/v1/chat"],
  ["custom", " https://a.b/V1/ ", "https://a.b/V1/chat"],
  ["custom", "https://a.b/api/v3", "https://a.b/api/v3/chat"],
  ["minimax-cn", "https://a.b/v1", "https://a.b/v1/chat"],
  ["deepseek", "https://a.b/V1/", "https://a.b/chat"],
  ["deepseek", "https://a.b", "https://a.b/chat"],
  ["zhipu", "https://a.b/api/paas/v4/", "https://a.b/api/paas/v4/chat"],
  ["moonshot", "https://a.b/v1", "https://a.b/v1/chat"],
  ["openrouter", "https://a.b/api/v1", "https://a.b/api/v1/chat"],
] as const)("%s at %s is asked at %s", (provider, base, expected) => {
  expect(compatibleUrl(provider, base, "/chat")).toBe(expected);
  // The list of models must lie under the same root as the chat, so the expected address differs
  // only in its last word.
  expect(buildModelsUrl(provider, base)).toBe(expected.replace(/chat$/, "models"));
});

test.each([
  ["https://g.c/", "/v1beta", "/v1beta"],
  ["https://g.c/v1", "/v1", "/v1beta"],
  ["https://g.c/V1beta/", "/V1beta", "/v1beta"],
])("Gemini at %s keeps %s for text and takes %s for speech and films", (base, content, media) => {
  // "models/a b" loses its prefix, which the path adds itself, and its space is encoded.
  expect(geminiContentUrl(base, "models/a b", "go")).toBe(`https://g.c${content}/models/a%20b:go`);
  expect(geminiModelUrl(base, "a", "go")).toBe(`https://g.c${media}/models/a:go`);
});

test("MiniMax brings its own version", () => {
  expect(minimaxUrl("https://m.m/V1/", "/v2/video")).toBe("https://m.m/v2/video");
});
