/*
 * Checks that the configuration store saves each change, restores it after a restart and follows
 * the interface language. A restart is imitated by resetting the store in memory and then calling
 * rehydrate, which reads local storage through the store's own merge. Every test begins with a
 * reset store and no stored entry.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { setUiLanguage } from "../../ui/i18n/runtime.ts";
import { AI_CONFIG_STORAGE_KEY, useAiConfigStore } from "./ai-config-store.ts";
import { DEFAULT_AI_CONFIG, DEFAULT_WEBDAV_CONFIG } from "./defaults.ts";

const restart = async () => {
  // Passing true replaces the whole state instead of merging into it. The persist middleware saves
  // on this call too, so a reset overwrites the stored entry with the defaults.
  useAiConfigStore.setState({ ...useAiConfigStore.getInitialState(), config: DEFAULT_AI_CONFIG }, true);
};
const stored = () => JSON.parse(localStorage.getItem(AI_CONFIG_STORAGE_KEY) ?? "null");

beforeEach(async () => {
  // The reset comes first because it writes to storage; in the other order the entry would be back
  // before the test starts.
  await restart();
  localStorage.removeItem(AI_CONFIG_STORAGE_KEY);
});

test("a fresh installation keeps the defaults, and each change is written at once", async () => {
  await useAiConfigStore.persist.rehydrate();
  const { config, updateConfig, updateWebdavConfig, openConfigDialog } = useAiConfigStore.getState();
  expect(config).toEqual(DEFAULT_AI_CONFIG);
  updateConfig("size", "9:16");
  updateWebdavConfig("url", "http://dav");
  openConfigDialog(true, "preferences");
  // Exact equality also proves that the dialog's state, changed just above, stays out of storage.
  expect(stored()).toEqual({
    state: { config: { ...DEFAULT_AI_CONFIG, size: "9:16" }, webdav: { ...DEFAULT_WEBDAV_CONFIG, url: "http://dav" } },
    version: 0,
  });
});

test("a model deleted from the default provider is still gone after a restart", async () => {
  const channels = structuredClone(DEFAULT_AI_CONFIG.channels);
  channels[0]?.models.shift();
  useAiConfigStore.getState().updateConfig("channels", channels);
  // Taken before the restart, which overwrites the entry, and put back afterwards for rehydrate to
  // read.
  const text = localStorage.getItem(AI_CONFIG_STORAGE_KEY) ?? "";
  await restart();
  localStorage.setItem(AI_CONFIG_STORAGE_KEY, text);
  await useAiConfigStore.persist.rehydrate();
  const { config } = useAiConfigStore.getState();
  expect(config.channels[0]?.models.map(({ name }) => name)).not.toContain("gpt-image-2");
  expect(config.models).not.toContain("default::gpt-image-2");
});

test("the provider that comes with the program is called in the user's language, one that he named is not", async () => {
  const own = { ...structuredClone(DEFAULT_AI_CONFIG.channels[0]), id: "own", name: "我的渠道" };
  const channels = [...DEFAULT_AI_CONFIG.channels, own] as typeof DEFAULT_AI_CONFIG.channels;
  useAiConfigStore.getState().updateConfig("channels", channels);
  const names = () => useAiConfigStore.getState().config.channels.map(({ name }) => name);
  setUiLanguage("en-US");
  await vi.waitFor(() => expect(names()).toEqual(["Default provider", "我的渠道"]));
  setUiLanguage("zh-CN");
  await vi.waitFor(() => expect(names()).toEqual(["默认渠道", "我的渠道"]));
});
