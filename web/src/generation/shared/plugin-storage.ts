import { pluginStore } from "../../lib/storage/page-database.ts";

export interface PluginStorage {
  /** Null when there is nothing. */
  get(key: string): Promise<unknown>;
  set(key: string, value: unknown): Promise<void>;
  remove(key: string): Promise<void>;
}

const storages = new Map<string, PluginStorage>();

/** The storage that all node types of one plug-in share. */
export function createPluginStorage(pluginId: string): PluginStorage {
  const known = storages.get(pluginId);
  if (known) return known;
  const { get, set, remove } = pluginStore<unknown>(pluginId);
  const storage: PluginStorage = { get: async (key) => (await get(key)) ?? null, set, remove };
  storages.set(pluginId, storage);
  return storage;
}
