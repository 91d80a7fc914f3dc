/*
 * Checks which names and values readRuntimeConfig accepts from an environment: values are trimmed,
 * blank ones and unrelated names such as HOME are dropped.
 */
import { expect, test } from "vitest";
import { readRuntimeConfig } from "./endpoints.ts";

test("a service's address may come under a name that every shell passes on", () => {
  const both = { "SERVICE_fal-catalog": "http://a.test", SERVICE_fal_catalog: "http://b.test" };
  expect(readRuntimeConfig({ SERVICE_chatgpt_sign_in: " http://a.test ", SERVICE_fal: " ", HOME: "/" })).toEqual({
    "SERVICE_chatgpt-sign-in": "http://a.test",
  });
  expect(readRuntimeConfig(both)).toEqual({ "SERVICE_fal-catalog": "http://a.test" });
  // An empty dashed value counts as unset, so the underscore name supplies it.
  expect(readRuntimeConfig({ ...both, "SERVICE_fal-catalog": "" })).toEqual({ "SERVICE_fal-catalog": "http://b.test" });
});
