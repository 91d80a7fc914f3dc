/*
 * Tests the source store together with the page's real storage, and the parser for its
 * preferences. Both stored records and the store's state are put back before each test and after
 * the last, since they would otherwise carry over. The first two tests ask whether a capability
 * may be used with the user's own key; the last feeds the parser broken records.
 */
import { afterAll, beforeEach, expect, test } from "vitest";
import { pageStore } from "../../lib/storage/page-database.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { NO_AI_SOURCES, parseAiSourcePreferences } from "./ai-source-preferences.ts";
import {
  AI_IMPORT_BACKUP_KEY,
  AI_SOURCE_PREFERENCES_KEY,
  assertAiSourceAvailable,
  useAiSourceStore,
} from "./ai-source-store.ts";

const stored = pageStore<unknown>("ai_preferences");
const reset = async () => {
  await stored.remove(AI_SOURCE_PREFERENCES_KEY);
  await stored.remove(AI_IMPORT_BACKUP_KEY);
  // With `true` the state is replaced instead of merged, so nothing that a test added survives.
  useAiSourceStore.setState(useAiSourceStore.getInitialState(), true);
};
beforeEach(reset);
afterAll(reset);

test("a capability handed to a subscription is never paid with the user's own key", async () => {
  await assertAiSourceAvailable("image");
  const { select } = useAiSourceStore.getState();
  const selection = { source: "platform", modelId: "m" } as const;
  // Both choices start at once. The stored record must still hold the one for images afterwards,
  // which a second write based on an older record would have wiped out.
  await Promise.all([select("image", selection), select("agent", { source: "chatgpt", modelId: "n" })]);
  await expect(assertAiSourceAvailable("image")).rejects.toThrow(translate("aiSources.generationUnavailable"));
  await assertAiSourceAvailable("text");
  expect(await stored.get(AI_SOURCE_PREFERENCES_KEY)).toMatchObject({ selections: { image: selection } });
  await select("image", null);
  await assertAiSourceAvailable("image");
});

test("while an import waits to be taken back nothing is generated", async () => {
  // An empty object is enough: that a record exists under this key blocks the store, whatever is
  // in it.
  await stored.set(AI_IMPORT_BACKUP_KEY, {});
  await expect(assertAiSourceAvailable("text")).rejects.toThrow(translate("aiSources.preferencesFailed"));
  await stored.remove(AI_IMPORT_BACKUP_KEY);
  await useAiSourceStore.getState().retry();
  await assertAiSourceAvailable("text");
});

// The rows break one rule each: the version, a surplus field, a source that only `agent` may have,
// a blank model, an unknown capability, and a list in place of a record.
test.each([
  { version: 2, selections: {} },
  { version: 1, selections: {}, more: 1 },
  { version: 1, selections: { image: { source: "chatgpt", modelId: "m" } } },
  { version: 1, selections: { text: { source: "platform", modelId: " " } } },
  { version: 1, selections: { film: { source: "platform", modelId: "m" } } },
  [],
])("%j is no record of preferences", (value) => {
  expect(() => parseAiSourcePreferences(value)).toThrow("invalid_ai_source_preferences");
  // A proper record still passes, so the refusals above don't come from a parser that refuses
  // everything.
  expect(parseAiSourcePreferences({ ...NO_AI_SOURCES })).toEqual(NO_AI_SOURCES);
});
