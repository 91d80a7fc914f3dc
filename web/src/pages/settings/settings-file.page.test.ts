import { beforeEach, expect, test } from "vitest";
import { AI_CONFIG_STORAGE_KEY, useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import { DEFAULT_AI_CONFIG, DEFAULT_WEBDAV_CONFIG } from "../../generation/config/defaults.ts";
import { NO_AI_SOURCES } from "../../generation/sources/ai-source-preferences.ts";
import { AI_IMPORT_BACKUP_KEY, useAiSourceStore } from "../../generation/sources/ai-source-store.ts";
import { pageStore } from "../../lib/storage/page-database.ts";
import { setUiLanguage } from "../../ui/i18n/runtime.ts";
import { importSettingsFile, recoverInterruptedImport } from "./settings-file.ts";

const stored = pageStore<unknown>("ai_preferences");
const chosen = { version: 1, selections: { agent: { source: "chatgpt", modelId: "m" } } } as const;
const file = (content: unknown) => new Blob([typeof content === "string" ? content : JSON.stringify(content)]);
const settings = (more: object = {}) => ({
  app: "lumavane",
  version: 2,
  config: { systemPrompt: "imported" },
  webdav: { url: "https://dav.example" },
  aiSourcePreferences: chosen,
  ...more,
});

beforeEach(async () => {
  setUiLanguage("en-US");
  await stored.remove(AI_IMPORT_BACKUP_KEY);
  useAiSourceStore.setState({ status: "ready", error: null, applying: false });
  await useAiSourceStore.getState().replace(NO_AI_SOURCES);
  useAiConfigStore.setState({ config: { ...DEFAULT_AI_CONFIG, systemPrompt: "mine" }, webdav: DEFAULT_WEBDAV_CONFIG });
});
const state = () => {
  const { config, webdav } = useAiConfigStore.getState();
  return [config.systemPrompt, webdav.url, useAiSourceStore.getState().preferences];
};

test("an import replaces settings, sync and sources together", async () => {
  await importSettingsFile(file(settings()));
  expect(state()).toEqual(["imported", "https://dav.example", chosen]);
  expect(await stored.get(AI_IMPORT_BACKUP_KEY)).toBeUndefined();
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
  await expect(importSettingsFile(file(content))).rejects.toThrow("format is invalid");
  expect(state()).toEqual(["mine", "", NO_AI_SOURCES]);
});

test("an import that was cut short is taken back to the letter", async () => {
  const raw = `${localStorage.getItem(AI_CONFIG_STORAGE_KEY)} `;
  const { config, webdav } = useAiConfigStore.getState();
  await stored.set(AI_IMPORT_BACKUP_KEY, { version: 1, id: "1", configRaw: raw, sourceRaw: chosen, config, webdav });
  useAiConfigStore.setState({ config: { ...config, systemPrompt: "half" } });
  await expect(importSettingsFile(file(settings()))).rejects.toThrow("format is invalid");
  await expect(useAiSourceStore.getState().retry()).rejects.toThrow("ai_source_preferences_unavailable");

  await recoverInterruptedImport();
  expect(state()).toEqual(["mine", "", chosen]);
  expect(localStorage.getItem(AI_CONFIG_STORAGE_KEY)).toBe(raw);
  expect(useAiSourceStore.getState()).toMatchObject({ status: "ready", error: null, applying: false });
  await expect(recoverInterruptedImport()).rejects.toThrow("format is invalid");
});
