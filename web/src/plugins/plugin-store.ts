/*
 * Holds the installed plug-ins, sources included, and persists them under one key. Each action
 * puts a new array in place of the old one, so subscribers notice the change. Storage is read only
 * on rehydrate, whose result replaces the list in memory, so changes made before it would be lost
 * from that list.
 */
import { create } from "zustand";
import { persist } from "zustand/middleware";
import { guardedDatabaseStorage } from "../lib/storage/guarded-storage.ts";
import { appState } from "../lib/storage/page-database.ts";
import { copiedByHost } from "../project/store/host-copy.ts";

export interface InstalledPlugin {
  id: string;
  name: string;
  version: string;
  description?: string;
  /** Where the source came from. */
  url: string;
  source: string;
  enabled: boolean;
  /** From the official registry. */
  official?: boolean;
  /** Ships with the program. */
  local?: boolean;
  installedAt: string;
}

const KEY = "lumavane:plugin_store";

interface PluginState {
  /** The newest first. */
  plugins: InstalledPlugin[];
  upsert(plugin: Omit<InstalledPlugin, "installedAt"> & { installedAt?: string }): void;
  setEnabled(id: string, enabled: boolean): void;
  remove(id: string): void;
}

/**
 * Looks only at the fields that identify a plug-in and hold its code; the others are taken as
 * stored.
 */
const isInstalledPlugin = (value: unknown): value is InstalledPlugin => {
  const { id, url, source } = (value ?? {}) as Partial<InstalledPlugin>;
  return [id, url, source].every((field) => typeof field === "string" && field !== "");
};

export const usePluginStore = create<PluginState>()(
  persist(
    (set) => ({
      plugins: [],
      // A known id keeps its place but gets a whole new record: fields left out are gone, and
      // installedAt becomes now unless it is passed. An unknown id goes to the front.
      upsert: (given) =>
        set(({ plugins }) => {
          const plugin = { ...given, installedAt: given.installedAt ?? new Date().toISOString() };
          const isKnown = plugins.some(({ id }) => id === plugin.id);
          return {
            plugins: isKnown ? plugins.map((one) => (one.id === plugin.id ? plugin : one)) : [plugin, ...plugins],
          };
        }),
      setEnabled: (id, enabled) =>
        set(({ plugins }) => ({ plugins: plugins.map((one) => (one.id === id ? { ...one, enabled } : one)) })),
      remove: (id) => set(({ plugins }) => ({ plugins: plugins.filter((one) => one.id !== id) })),
    }),
    {
      name: KEY,
      storage: guardedDatabaseStorage<Pick<PluginState, "plugins">>(copiedByHost(appState, KEY, "plugins")),
      partialize: ({ plugins }) => ({ plugins }),
      // Nothing stored, or something that isn't a list, gives an empty list.
      merge: (stored, current) => {
        const { plugins } = (stored ?? {}) as Partial<PluginState>;
        return { ...current, plugins: Array.isArray(plugins) ? plugins.filter(isInstalledPlugin) : [] };
      },
      // Read by whoever starts the plug-ins, who must wait for it.
      skipHydration: true,
    },
  ),
);
