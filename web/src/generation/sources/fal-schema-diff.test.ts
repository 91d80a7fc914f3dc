/*
 * Checks that the schema comparison reports what could make an endpoint refuse a profile's input,
 * and stays silent about harmless changes. The first test compares the built-in profiles with the
 * schemas in the image and video tables, dressed up with a provider's extra keys. The table after
 * it changes one small schema in one respect per row and expects the exact diagnostics, so their
 * wording and paths are fixed here too.
 */
import { expect, test } from "vitest";
import { imageSchemas } from "../../lib/models/fal/image-schemas.ts";
import type { JsonSchema } from "../../lib/models/fal/profile.ts";
import { falProfileDescriptors, listFalProfiles } from "../../lib/models/fal/profiles.ts";
import { videoSchemas } from "../../lib/models/fal/video-schemas.ts";
import { diffFalSchema } from "./fal-schema-diff.ts";

/** As a provider writes its schemas: with titles, examples and keys of its own. */
const dressed = (schema: JsonSchema): JsonSchema => ({
  ...schema,
  title: "Input",
  examples: [1],
  "x-order": ["prompt"],
  ...(schema.properties && {
    properties: Object.fromEntries(
      Object.entries(schema.properties).map(([name, property]) => [
        name,
        { ...dressed(property), ui: { large: true } },
      ]),
    ),
  }),
});

test("no profile is refused over the schema that it was made from", () => {
  for (const { id, inputSchema } of listFalProfiles()) {
    const live = { ...imageSchemas, ...videoSchemas }[id]?.inputSchema ?? {};
    // A rule that the profile adds itself isn't in the source schema, so it is passed along and
    // not taken for a change.
    const descriptor = falProfileDescriptors.find(({ endpointId }) => endpointId === id);
    expect(diffFalSchema(inputSchema, dressed(live), "input", descriptor?.inputConstraints?.allOf), id).toEqual([]);
  }
});

/**
 * `seed` and `size` carry a type beside their alternatives; that type picks the alternative to
 * compare with.
 */
const reviewed = {
  type: "object",
  required: ["prompt"],
  properties: {
    prompt: { type: "string" },
    seed: { type: "integer", anyOf: [{ type: "integer" }, { type: "null" }] },
    size: { type: "string", enum: ["a", "b"], anyOf: [{ type: "object" }, { type: "string", enum: ["a", "b"] }] },
    urls: { type: "array", items: { type: "string", format: "uri" } },
  },
};
/**
 * A property given here replaces the reviewed one whole, and `more` replaces top-level keywords: a
 * `required` of `user` alone drops `prompt`, which goes unreported as a loosening.
 */
const live = (properties: Record<string, JsonSchema>, more: JsonSchema = {}): JsonSchema => ({
  ...reviewed,
  properties: { ...reviewed.properties, ...properties },
  ...more,
});

test.each<[string, JsonSchema, string[]]>([
  ["one more choice", live({ size: { type: "string", enum: ["a", "b", "c"] } }), []],
  ["a change in an alternative that is never sent", live({ size: { anyOf: [{ type: "string" }] } }), []],
  ["a described reference", live({ size: { allOf: [{ type: "string", enum: ["a", "b"] }], default: "a" } }), []],
  ["one choice less", live({ size: { type: "string", enum: ["a"] } }), ["input.size: enum narrowed"]],
  [
    "choices where any text was taken",
    live({ prompt: { enum: ["a"], type: "string" } }),
    ["input.prompt: enum narrowed"],
  ],
  ["another type", live({ seed: { type: "string" } }), ["input.seed: type changed"]],
  ["other items", live({ urls: { type: "array", items: { type: "object" } } }), ["input.urls[]: type changed"]],
  ["a known field required", live({}, { required: ["prompt", "seed"] }), ["input: newly required seed"]],
  ["an unknown one required", live({}, { required: ["user"] }), ["input: newly required unsupported field"]],
  [
    "a further rule",
    live({}, { allOf: [{ required: ["seed"] }] }),
    ["input: allOf composition changed; review required"],
  ],
])("%s", (_, changed, diagnostics) => {
  // No rule of the profile's own is passed, so any `allOf` left on the published side counts as
  // changed.
  expect(diffFalSchema(reviewed, changed, "input")).toEqual(diagnostics);
});
