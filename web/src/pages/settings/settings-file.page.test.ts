/*
 * Checks that an import of settings takes effect as a whole or not at all, asks before keys are
 * lost, and can be taken back after an interruption. The tests run in a browser against the real
 * stores, the page database and localStorage. Before each one these are brought to a known state,
 * and state() reduces the outcome to the three parts that an import replaces.
 */
import { createElement } from "react";
import { beforeEach, expect, test } from "vitest";
import { render } from "vitest-browser-react";
import { AI_CONFIG_STORAGE_KEY, useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import { normalizeChannel } from "../../generation/config/channels.ts";
import { DEFAULT_AI_CONFIG, DEFAULT_WEBDAV_CONFIG } from "../../generation/config/defaults.ts";
import { NO_AI_SOURCES } from "../../generation/sources/ai-source-preferences.ts";
import { AI_IMPORT_BACKUP_KEY, useAiSourceStore } from "../../generation/sources/ai-source-store.ts";
import { pageStore } from "../../lib/storage/page-database.ts";
import { Questions } from "../../ui/controls/confirm.tsx";
import { setUiLanguage } from "../../ui/i18n/runtime.ts";
import { importSettingsFile, recoverInterruptedImport } from "./settings-file.ts";

/**
 * The same page store in which the importer keeps its backup, so that a test can look for one or
 * plant one.
 */
const stored = pageStore<unknown>("ai_preferences");
const chosen = { version: 1, selections: { agent: { source: "chatgpt", modelId: "m" } } } as const;
/**
 * A string goes in as it is, which allows broken JSON; everything else is serialised.
 */
const file = (content: unknown) => new Blob([typeof content === "string" ? content : JSON.stringify(content)]);
/**
 * The smallest file that is accepted. What is passed in replaces whole top-level fields and isn't
 * merged: a config given here loses the imported system prompt unless it repeats it.
 */
const settings = (more: object = {}) => ({
  app: "lumavane",
  version: 2,
  config: { systemPrompt: "imported" },
  webdav: { url: "https://dav.example" },
  aiSourcePreferences: chosen,
  ...more,
});

beforeEach(async () => {
  // The tests look for English messages, so the language is fixed first.
  setUiLanguage("en-US");
  // A backup left by an earlier test would make every import be refused.
  await stored.remove(AI_IMPORT_BACKUP_KEY);
  useAiSourceStore.setState({ status: "ready", error: null, applying: false });
  await useAiSourceStore.getState().replace(NO_AI_SOURCES);
  // A prompt that is neither the default nor the imported one shows whether the settings were left
  // alone.
  useAiConfigStore.setState({ config: { ...DEFAULT_AI_CONFIG, systemPrompt: "mine" }, webdav: DEFAULT_WEBDAV_CONFIG });
});
const state = () => {
  const { config, webdav } = useAiConfigStore.getState();
  return [config.systemPrompt, webdav.url, useAiSourceStore.getState().preferences];
};

test("an import replaces settings, sync and sources together", async () => {
  await importSettingsFile(file(settings()));
  expect(state()).toEqual(["imported", "https://dav.example", chosen]);
  // A finished import leaves no backup behind; otherwise the next one, just below, would be
  // refused.
  expect(await stored.get(AI_IMPORT_BACKUP_KEY)).toBeUndefined();
  // The file still holds source choices, but version 1 is read as having none, so the earlier ones
  // are cleared.
  await importSettingsFile(file(settings({ version: 1 })));
  expect(state()).toEqual(["imported", "https://dav.example", NO_AI_SOURCES]);
});

test.each([
  ["no JSON", "{"],
  ["another program's", settings({ app: "other" })],
  ["a later version", settings({ version: 3 })],
  ["a list for the configuration", settings({ config: [] })],
  ["a number as password", settings({ webdav: { password: 1 } })],
  ["an unknown source", settings({ aiSourcePreferences: { version: 1, selections: { agent: { source: "x" } } } })],
])("a file is refused and changes nothing: %s", async (_, content) => {
  // These files fail while being read, before a backup or any store is written.
  await expect(importSettingsFile(file(content))).rejects.toThrow("format is invalid");
  expect(state()).toEqual(["mine", "", NO_AI_SOURCES]);
});

test("one question comes before keys and the password of the sync go that the file doesn't hold", async () => {
  const screen = await render(createElement(Questions));
  const channels = ["First", "Second"].map((name) => normalizeChannel({ id: name, name, apiKey: `key of ${name}` }));
  const webdav = { ...DEFAULT_WEBDAV_CONFIG, password: "secret" };
  useAiConfigStore.setState(({ config }) => ({ config: { ...config, channels }, webdav }));
  // Not awaited yet, since the import waits for the answer to its question. The file holds only
  // the key of First and no password, so Second and WebDAV are named.
  const importing = importSettingsFile(file(settings({ config: { channels: channels.slice(0, 1) } })));
  await expect.element(screen.getByText(/saved for Second and WebDAV/)).toBeVisible();
  await screen.getByRole("button", { name: "Cancel" }).click();
  expect([await importing, state()]).toEqual([false, ["mine", "", NO_AI_SOURCES]]);

  // The same keys in another order and the same password: nothing is lost, so the import finishes
  // without a question.
  const whole = { config: { channels: channels.toReversed(), systemPrompt: "imported" }, webdav };
  expect(await importSettingsFile(file(settings(whole)))).toBe(true);
  expect(state()).toEqual(["imported", "", chosen]);
});

test("an import that was cut short is taken back to the letter", async () => {
  // The added space is still valid JSON but differs from what the store writes by itself, so the
  // comparison below proves that the text was put back unchanged.
  const raw = `${localStorage.getItem(AI_CONFIG_STORAGE_KEY)} `;
  const { config, webdav } = useAiConfigStore.getState();
  await stored.set(AI_IMPORT_BACKUP_KEY, { version: 1, id: "1", configRaw: raw, sourceRaw: chosen, config, webdav });
  useAiConfigStore.setState({ config: { ...config, systemPrompt: "half" } });
  // While a backup exists, neither a new import nor a retry goes through; only the recovery clears
  // the way.
  await expect(importSettingsFile(file(settings()))).rejects.toThrow("format is invalid");
  await expect(useAiSourceStore.getState().retry()).rejects.toThrow("ai_source_preferences_unavailable");

  await recoverInterruptedImport();
  expect(state()).toEqual(["mine", "", chosen]);
  expect(localStorage.getItem(AI_CONFIG_STORAGE_KEY)).toBe(raw);
  expect(useAiSourceStore.getState()).toMatchObject({ status: "ready", error: null, applying: false });
  // The first recovery removed the backup, so a second one finds nothing to take back.
  await expect(recoverInterruptedImport()).rejects.toThrow("format is invalid");
});
