import { expect, test } from "vitest";
import type { FalProfile } from "./profile.ts";
import { getFalProfile } from "./profiles.ts";
import { buildFalProviderOptions, readProviderParams, validateProviderOptions } from "./provider-options.ts";

const ID = "fal-ai/nano-banana-pro";
const REF = `channel::${ID}`;
const entry = (params: unknown, more = {}) => ({ provider: "fal", profileId: ID, profileVersion: 1, params, ...more });
const options = (params: unknown, more = {}, ref = REF) => ({ version: 1, models: { [ref]: entry(params, more) } });

test("new values join the old ones and leave other models alone", () => {
  const before = { version: 1, models: { "other::x": { provider: "later", more: 1 }, ...options({ seed: 1 }).models } };
  const after = buildFalProviderOptions(before, REF, getFalProfile(ID) as FalProfile, { system_prompt: "plain" });
  expect(after.models["other::x"]).toEqual({ provider: "later", more: 1 });
  expect(readProviderParams(after, REF)).toEqual({ seed: 1, system_prompt: "plain" });
  expect(readProviderParams(undefined, REF)).toEqual({});
  expect(readProviderParams(options({}), "channel::toString")).toEqual({});
});

const loop: Record<string, unknown> = {};
loop.self = loop;

test.each([
  ["fal_options_version", { version: 2, models: {} }],
  ["fal_options_version", { version: 1 }],
  ["fal_options_profile", options({}, { profileId: `${ID}/edit` })],
  ["fal_options_profile", options({}, { profileVersion: 2 })],
  ["fal_options_invalid", options({ seed: Number.NaN })],
  ["fal_options_invalid", options([])],
  ["fal_options_invalid", options(loop)],
  ["fal_unsupported_parameter", options({ aspect_ratio: "1:1" })],
  ["fal_unsupported_parameter", options({ num_images: 2 })],
])("both processes refuse with %s: %o", (code, value) => {
  expect(() => readProviderParams(value, REF)).toThrow(code);
  expect(() => validateProviderOptions(value)).toThrow(/^fal_/);
});

test("what an agent writes is checked more strictly than what a node keeps", () => {
  const shared = ["x"];
  expect(validateProviderOptions(options({ seed: 42, enable_web_search: true }))).toEqual(
    options({ seed: 42, enable_web_search: true }),
  );
  for (const value of [
    options({ seed: "42" }),
    options({ system_prompt: "DATA:text/plain,x" }),
    options({ safety_tolerance: "9" }),
    options({ system_prompt: shared }),
    options({}, { note: "x" }),
    { ...options({}), note: "x" },
    undefined,
  ]) {
    expect(() => validateProviderOptions(value)).toThrow("fal_options_invalid");
  }
  expect(() => validateProviderOptions(options({}, {}, ID))).toThrow("fal_options_profile");
});
