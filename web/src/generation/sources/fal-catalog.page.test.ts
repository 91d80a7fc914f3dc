/*
 * Runs the catalogue, the assessments and the schema review together, with `fetch` replaced and
 * the catalogue store in use. Each test gives the service's answer through `answerWith`, or a stub
 * of its own, and checks the resulting entries or errors. The stubs are removed after each test,
 * but the assessments and fetched documents live in module state and outlast it. That is why the
 * tests on withdrawal and on schemas end with their endpoint accepted again.
 */
import { afterEach, expect, test, vi } from "vitest";
import { getFalProfile } from "../../lib/models/fal/profiles.ts";
import { getFalModelAvailability, storeFalAssessment } from "./fal-assessments.ts";
import { builtinFalCatalog, fetchFalCatalogPage, withFalAssessments } from "./fal-catalog.ts";
import { clearFalSchemaReview, reviewFalModelSchema } from "./fal-schema-review.ts";
import { CATALOG_STORE, readModelCatalogCache, writeModelCatalogCache } from "./model-catalog.ts";

const BANANA = "fal-ai/nano-banana";
const query = { q: "", category: "" };

/**
 * The returned list fills up as requests are made, so it is read after the call under test.
 */
function answerWith(models: unknown[], more: object = { has_more: false }) {
  const asked: URL[] = [];
  vi.stubGlobal("fetch", async (url: string) => {
    asked.push(new URL(url));
    return Response.json({ models, ...more });
  });
  return asked;
}
afterEach(() => vi.unstubAllGlobals());

test("a withdrawn endpoint is refused until the catalogue lists it again", async () => {
  // The three models cover an endpoint with a profile, one without, and one whose category the
  // catalogue doesn't take; the last appears in neither result.
  const listed = (status: string) => [
    { endpoint_id: BANANA, metadata: { status, display_name: "Banana" } },
    { endpoint_id: "new/one", metadata: { status, category: "text-to-image" } },
    { endpoint_id: "new/speech", metadata: { category: "text-to-speech" } },
  ];
  const asked = answerWith(listed("disabled"));
  const page = await fetchFalCatalogPage({ ...query, q: "banana" });
  // The empty category is left out of the request instead of being sent as an empty filter.
  expect(Object.fromEntries(asked[0]?.searchParams ?? [])).toEqual({ status: "active", q: "banana" });
  expect(page.entries.map(({ id, displayName, availability }) => [id, displayName, availability])).toEqual([
    [BANANA, "Banana", "deprecated"],
    ["new/one", "new/one", "deprecated"],
  ]);
  expect(getFalModelAvailability(BANANA).availability).toBe("deprecated");
  answerWith(listed("active"));
  // Being listed as active lifts the withdrawal, yet `new/one` has no profile and turns from
  // `deprecated` to `unsupported`.
  expect((await fetchFalCatalogPage(query)).entries.map(({ availability }) => availability)).toEqual([
    "ready",
    "unsupported",
  ]);
  expect(getFalModelAvailability(BANANA).availability).toBe("ready");
});

test("the built-in catalogue is one page that can be searched", () => {
  expect(builtinFalCatalog(query).entries).toHaveLength(36);
  // With any cursor the answer is empty, since everything was on the first page.
  expect(builtinFalCatalog({ ...query, cursor: "2" }).entries).toEqual([]);
  const kling = builtinFalCatalog({ q: " KLING ", category: "image-to-video" }).entries;
  expect(kling.map(({ id }) => id)).toEqual([
    "fal-ai/kling-video/v3/pro/image-to-video",
    "fal-ai/kling-video/v3/standard/image-to-video",
  ]);
});

test("a page that isn't one fails", async () => {
  // More pages are promised without a cursor to reach them.
  answerWith([], { has_more: true });
  await expect(fetchFalCatalogPage(query)).rejects.toThrow("catalog_invalid_cursor");
  vi.stubGlobal("fetch", async () => new Response("", { status: 503 }));
  await expect(fetchFalCatalogPage(query)).rejects.toThrow("catalog_http_503");
});

test("a kept page of a later version is neither read nor overwritten", async () => {
  const page = builtinFalCatalog(query);
  await writeModelCatalogCache("kept", page);
  expect(await readModelCatalogCache("kept")).toEqual(page);
  await CATALOG_STORE.set("kept", { version: 2 });
  await expect(writeModelCatalogCache("kept", page)).rejects.toThrow("catalog_cache_version_unsupported");
  expect(await CATALOG_STORE.get("kept")).toEqual({ version: 2 });
});

test("an endpoint whose live schema has changed takes no new generations until it fits again", async () => {
  const id = "fal-ai/flux-2-pro";
  const profile = getFalProfile(id);
  const documentWith = (input: object) => ({
    paths: {
      [profile?.submitPath ?? ""]: {
        post: { requestBody: { content: { "application/json": { schema: { $ref: "#/components/schemas/Input" } } } } },
      },
      [profile?.resultPath ?? ""]: {
        get: { responses: { 200: { content: { "application/json": { schema: { type: "object" } } } } } },
      },
    },
    components: { schemas: { Input: input } },
  });
  // The additional keyword isn't among those the comparison looks at, so this schema still fits;
  // requiring `seed` below is what breaks it.
  const published = { ...profile?.inputSchema, additionalProperties: true };
  answerWith([{ endpoint_id: id, openapi: documentWith({ ...published, required: ["prompt", "seed"] }) }]);
  const changed = await reviewFalModelSchema(id);
  expect(changed).toMatchObject({
    availability: "schema-incompatible",
    diagnostics: ["input: newly required seed"],
    cacheUnavailable: false,
  });
  // The entry is built from the profile; the verdict comes from the assessment that the review has
  // just stored.
  const [entry] = (await withFalAssessments(builtinFalCatalog({ ...query, q: id }))).entries;
  expect(entry?.availability).toBe("schema-incompatible");

  answerWith([{ endpoint_id: id, openapi: documentWith(published) }]);
  // The service already answers with a fitting schema, but the document from the first review is
  // reused until it is cleared.
  expect((await reviewFalModelSchema(id)).availability).toBe("schema-incompatible");
  clearFalSchemaReview(id);
  expect((await reviewFalModelSchema(id)).availability).toBe("ready");

  clearFalSchemaReview(id);
  // A reference that leads out of the document isn't followed, so the whole input schema counts as
  // unavailable.
  answerWith([{ endpoint_id: id, openapi: documentWith({ $ref: "https://a.example/schema.json" }) }]);
  expect((await reviewFalModelSchema(id)).diagnostics).toEqual(["input: schema unavailable at reviewed paths"]);
  // The explicit undefined overwrites the stored review; leaving the field out would keep the
  // endpoint refused.
  await storeFalAssessment(id, {
    version: 1,
    source: "provider_models",
    providerStatus: "unknown",
    falSchema: undefined,
  });
});
