import { expect, test } from "vitest";
import { createFalProfileRegistry, createReviewedFalProfile, type FalProfile, type Json } from "./profile.ts";
import { getFalProfile, listFalProfiles } from "./profiles.ts";
import { schemaErrors } from "./schema-check.ts";
import { record, text } from "./schema-parts.ts";

const profileOf = (id: string) => getFalProfile(id) as FalProfile;
const URL_OF = "https://a.example/1.png";
/** What is sent when the node says nothing: the defaults and one picture for each slot that needs one. */
const plainInput = (profile: FalProfile): Record<string, Json> => ({
  prompt: "a cat",
  ...profile.defaults,
  ...Object.fromEntries(
    profile.media
      .filter(({ required }) => required)
      .map(({ field, mode }) => [field, mode === "many" ? [URL_OF] : URL_OF]),
  ),
});

test("all 36 endpoints compile and take their own defaults", () => {
  expect(listFalProfiles()).toHaveLength(36);
  for (const profile of listFalProfiles()) {
    expect(schemaErrors(profile.inputSchema, plainInput(profile)), profile.id).toEqual([]);
    expect(Object.isFrozen(profile.inputSchema.properties?.prompt)).toBe(true);
    if (profile.fields.some(({ name }) => name === "generate_audio")) {
      expect(profile.defaults.generate_audio).toBe(false);
    }
  }
});

const KLING = "fal-ai/kling-video/v3/pro/text-to-video";
const LTX_FAST = "fal-ai/ltx-2.3/text-to-video/fast";
const SEEDREAM = "bytedance/seedream/v5/pro/edit";
const pictures = (length: number) => ({ image_urls: Array.from({ length }, () => URL_OF) });

test.each<[string, Record<string, Json>, boolean]>([
  [KLING, { prompt: "x".repeat(2500) }, true],
  [KLING, { prompt: "x".repeat(2501) }, false],
  [KLING, { prompt: "" }, false],
  [KLING, { duration: 5 }, false],
  ["wan/v2.6/text-to-video", { negative_prompt: "x".repeat(501) }, false],
  [SEEDREAM, pictures(10), true],
  [SEEDREAM, pictures(11), false],
  ["openai/gpt-image-2/edit", pictures(17), false],
  [SEEDREAM, pictures(0), false],
  [SEEDREAM, { image_urls: ["http://a.example/1.png"] }, false],
  [SEEDREAM, { image_urls: ["https://"] }, false],
  [SEEDREAM, { num_images: 2 }, false],
  ["fal-ai/flux-2-pro", { image_size: "21:9" }, false],
  ["fal-ai/flux-2-pro", { image_size: { width: 64, height: 64 } }, false],
  ["fal-ai/flux-2-pro", { sync_mode: true }, false],
  [LTX_FAST, { duration: 12, fps: 24 }, false],
  [LTX_FAST, { duration: 10, fps: 24 }, true],
  [LTX_FAST, { duration: 12, fps: 25, resolution: "1080p" }, true],
])("%s with %o fits: %s", (id, given, fits) => {
  const profile = profileOf(id);
  expect(schemaErrors(profile.inputSchema, { ...plainInput(profile), ...given }).length === 0).toBe(fits);
});

test("a picture of 16 MB fits as a data URL", () => {
  const profile = profileOf("fal-ai/nano-banana/edit");
  const picture = `data:image/png;base64,${"A".repeat(16_000_000)}`;
  expect(schemaErrors(profile.inputSchema, { ...plainInput(profile), image_urls: [picture] })).toEqual([]);
});

test("a field keeps its simple variant only", () => {
  const size = profileOf("fal-ai/flux-2-pro").fields.find(({ name }) => name === "image_size");
  expect(size).toMatchObject({ kind: "enum", advanced: false, options: expect.arrayContaining(["square_hd"]) });
  const seed = profileOf("fal-ai/flux-2-pro").fields.find(({ name }) => name === "seed");
  expect(seed).toMatchObject({ kind: "number", advanced: true, labelKey: "fal.fields.seed" });
  const descriptor = { endpointId: "a", submitPath: "/a", resultPath: "/a", defaults: {}, fields: [], media: [] };
  const compile = (fields: { name: string }[], more = {}) =>
    createReviewedFalProfile(
      { ...descriptor, fields, ...more },
      {
        inputSchema: record({ prompt: text(), both: { anyOf: [{ type: "string" }, { type: "integer" }] } }),
        outputSchema: {},
      },
      "image",
    );
  expect(() => compile([{ name: "both" }])).toThrow("fal_profile_invalid: selected field is not a simple control");
  expect(() => compile([{ name: "gone" }])).toThrow("missing selected field");
  expect(() => compile([], { propertyConstraints: { both: {} } })).toThrow("constraints for unsupported property");
  const twice = compile([]);
  expect(() => createFalProfileRegistry([twice, { ...twice, id: "b" }])).toThrow("duplicate registration");
});

test("only a known endpoint of version 1 is found", () => {
  expect([getFalProfile("toString"), getFalProfile(KLING, "1"), getFalProfile(KLING, 2)]).toEqual([
    undefined,
    undefined,
    undefined,
  ]);
});
