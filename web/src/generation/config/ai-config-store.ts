/*
 * Keeps the AI and WebDAV settings and the state of the settings dialog in one store. Only the
 * settings reach local storage, and on the way back they are normalized or filled up from the
 * defaults before they enter the state. A language listener, registered when the module loads,
 * renames the default provider through the same update as a user's edit, so the new name is saved
 * as well.
 */
import { useMemo } from "react";
import { create } from "zustand";
import { persist } from "zustand/middleware";
import { isFields } from "../../lib/fields.ts";
import { guardedLocalStorage } from "../../lib/storage/guarded-storage.ts";
import type { AiConfig, CredentialCapability, ModelRef, WebdavConfig } from "../../types/ai-config.ts";
import { onLanguageChange } from "../../ui/i18n/runtime.ts";
import { spokenChannelName } from "./channels.ts";
import { DEFAULT_AI_CONFIG, DEFAULT_WEBDAV_CONFIG } from "./defaults.ts";
import { isAiConfigReady } from "./model-config.ts";
import { normalizeAiConfig } from "./normalize.ts";

export const AI_CONFIG_STORAGE_KEY = "lumavane:ai_config_store";
export type ConfigTab = "account" | "channels" | "preferences" | "localStorage";

/**
 * The persisted part of the state; partialize picks these two fields, and dialog state stays in
 * memory.
 */
interface Kept {
  config: AiConfig;
  webdav: WebdavConfig;
}

export interface AiConfigState extends Kept {
  isConfigOpen: boolean;
  configTab: ConfigTab;
  /** The dialog was opened by a request that goes on once the settings are saved. */
  shouldPromptContinue: boolean;
  updateConfig<K extends keyof AiConfig>(key: K, value: AiConfig[K]): void;
  updateWebdavConfig<K extends keyof WebdavConfig>(key: K, value: WebdavConfig[K]): void;
  isAiConfigReady(config: AiConfig, ref: ModelRef, capability: CredentialCapability): boolean;
  openConfigDialog(promptContinue?: boolean, tab?: ConfigTab): void;
  setConfigDialogOpen(open: boolean): void;
  clearPromptContinue(): void;
}

/** Holds the one AI configuration. Written at once with every change, so that closing the window loses nothing. */
export const useAiConfigStore = create<AiConfigState>()(
  persist(
    (set) => ({
      config: DEFAULT_AI_CONFIG,
      webdav: DEFAULT_WEBDAV_CONFIG,
      isConfigOpen: false,
      configTab: "channels",
      shouldPromptContinue: false,
      // Copies the configuration but leaves the other fields' references alone, so a subscriber
      // can compare config.channels by identity to learn whether the channels changed.
      updateConfig: (key, value) => set(({ config }) => ({ config: { ...config, [key]: value } })),
      updateWebdavConfig: (key, value) => set(({ webdav }) => ({ webdav: { ...webdav, [key]: value } })),
      isAiConfigReady,
      openConfigDialog: (promptContinue = false, tab = "channels") =>
        set({ isConfigOpen: true, shouldPromptContinue: promptContinue, configTab: tab }),
      // Closing leaves shouldPromptContinue as it was; clearPromptContinue resets it.
      setConfigDialogOpen: (open) => set({ isConfigOpen: open }),
      clearPromptContinue: () => set({ shouldPromptContinue: false }),
    }),
    {
      name: AI_CONFIG_STORAGE_KEY,
      storage: guardedLocalStorage<Kept>(),
      partialize: ({ config, webdav }) => ({ config, webdav }),
      merge: (stored, current) => {
        // With nothing usable in storage the current state stays as it is.
        if (!isFields(stored)) return current;
        // Stored WebDAV fields are laid over the defaults: a stored entry with only a url still
        // gets the directory "lumavane".
        const webdav = isFields(stored.webdav) ? stored.webdav : {};
        return {
          ...current,
          config: normalizeAiConfig(stored.config),
          webdav: { ...DEFAULT_WEBDAV_CONFIG, ...webdav },
        };
      },
    },
  ),
);

onLanguageChange(() => {
  const { config, updateConfig } = useAiConfigStore.getState();
  const channels = config.channels.map((channel) => ({ ...channel, name: spokenChannelName(channel.name) }));
  // Updates only when a name really differs, which spares a write to storage and a new channels
  // array for subscribers.
  if (channels.some(({ name }, index) => name !== config.channels[index]?.name)) updateConfig("channels", channels);
});

/** The configuration for what the user does here and now, never that of a task rebuilt from its record. */
export function useLocalAiConfig(): AiConfig {
  const config = useAiConfigStore((state) => state.config);
  // Memoized so that components get the same object until the configuration changes; a fresh one
  // on each render would set off every effect that depends on it.
  return useMemo(() => ({ ...config, channelMode: "local" }), [config]);
}
