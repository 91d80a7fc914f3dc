import { create } from "zustand";
import { type PersistStorage, persist, type StorageValue } from "zustand/middleware";
import { randomId } from "../../lib/ids.ts";
import { guardedDatabaseStorage } from "../../lib/storage/guarded-storage.ts";
import { appState } from "../../lib/storage/page-database.ts";
import { cleanupUnusedStorage, markPlaced } from "../../project/media/cleanup.ts";
import {
  collectMediaStorageKeys,
  LIBRARY_STORE_KEY,
  registerStorageReferences,
} from "../../project/media/storage-references.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import type { AssetLibraryEntry, NewAssetLibraryEntry } from "./asset-entry.ts";
import { rehydrateAssetEntry } from "./rehydrate-entry.ts";

export interface AssetLibraryState {
  /** True once the stored list was read, well or not. */
  hydrated: boolean;
  /** Newest first. */
  assets: AssetLibraryEntry[];
  /** Answers the entry's id: its own when it mirrors a file of the library, else a new one. */
  addAsset(entry: NewAssetLibraryEntry): string;
  updateAsset(id: string, patch: Partial<AssetLibraryEntry>): void;
  removeAsset(id: string): void;
  replaceAssets(assets: AssetLibraryEntry[]): void;
  /** Soon deletes the stored media that nothing holds any more; what `extra` refers to stays. */
  cleanupImages(extra?: unknown): void;
}
type Kept = Pick<AssetLibraryState, "assets">;

const hostLibrary = () => globalThis.window?.lumavane?.libraryAssets;

function parseList(text: string): StorageValue<Kept> {
  const value = JSON.parse(text) as StorageValue<Kept> | null;
  if (!Array.isArray(value?.state?.assets)) throw new Error("invalid_asset_list");
  const assets = value.state.assets.filter((entry) => typeof entry?.id === "string" && typeof entry.data === "object");
  return { ...value, state: { assets } };
}

/** After a failed read the list looks empty, and all its media unused. */
let isListKnown = true;

function databaseList(): PersistStorage<Kept> {
  let failures = 0;
  const list = guardedDatabaseStorage<Kept>(appState, {
    parse: parseList,
    onError(key, error) {
      failures += 1;
      console.error("[library-assets]", key, error);
    },
  });
  return {
    ...list,
    async getItem(name) {
      const before = failures;
      const value = await list.getItem(name);
      isListKnown = failures === before;
      if (!value) return null;
      return { ...value, state: { assets: await Promise.all(value.state.assets.map(rehydrateAssetEntry)) } };
    },
  };
}

/** On the desktop the library's files are the truth, and this list only shows them. */
const nothingKept: PersistStorage<Kept> = { getItem: () => null, setItem: () => {}, removeItem: () => {} };

const isSettled = async (): Promise<boolean> => {
  const library = hostLibrary();
  if (!library || !(await appState.get(LIBRARY_STORE_KEY))) return true;
  // A list from before the library was kept on disk may still be waiting for its move.
  const reply = await library.list();
  return reply.ok && reply.value.legacyMigratedAt !== undefined;
};

async function cleanUp(extra: unknown): Promise<void> {
  if (await isSettled()) await cleanupUnusedStorage(extra);
}

export const useAssetLibraryStore = create<AssetLibraryState>()(
  persist(
    (set, get) => ({
      hydrated: false,
      assets: [],
      addAsset(entry) {
        const id = (entry.metadata?.storageRef && entry.id) || randomId();
        const now = new Date().toISOString();
        set((state) => {
          if (state.assets.some((known) => known.id === id)) return state;
          const added = { ...entry, id, createdAt: now, updatedAt: now } as AssetLibraryEntry;
          return { assets: [added, ...state.assets] };
        });
        return id;
      },
      updateAsset(id, patch) {
        const updatedAt = new Date().toISOString();
        set((state) => {
          if (!state.assets.some((entry) => entry.id === id)) return state;
          const update = (entry: AssetLibraryEntry) => ({ ...entry, ...patch, updatedAt }) as AssetLibraryEntry;
          return { assets: state.assets.map((entry) => (entry.id === id ? update(entry) : entry)) };
        });
      },
      removeAsset(id) {
        const { assets, cleanupImages } = get();
        const left = assets.filter((entry) => entry.id !== id);
        markPlaced(assets.filter((entry) => entry.id === id));
        set({ assets: left });
        cleanupImages({ assets: left });
      },
      replaceAssets: (assets) => set({ assets }),
      cleanupImages(extra) {
        setTimeout(() => {
          cleanUp(extra).catch((error) => console.error("[stored-media] cleanup failed:", error));
        });
      },
    }),
    {
      name: LIBRARY_STORE_KEY,
      storage: hostLibrary() || !globalThis.indexedDB ? nothingKept : databaseList(),
      partialize: ({ assets }) => ({ assets }),
      merge(stored, current) {
        const { assets } = (stored as Kept | undefined) ?? { assets: [] };
        // What was added while the list was being read is newer.
        const added = current.assets.filter(({ id }) => !assets.some((entry) => entry.id === id));
        return { ...current, assets: [...added, ...assets] };
      },
      onRehydrateStorage: () => () => {
        // The store isn't assigned yet when its storage answers at once.
        queueMicrotask(() => useAssetLibraryStore.setState({ hydrated: true }));
      },
    },
  ),
);

registerStorageReferences("library", () => {
  const { hydrated, assets } = useAssetLibraryStore.getState();
  return hydrated && isListKnown ? assets : undefined;
});

/** Whether a project or a saved asset still holds a stored medium. */
export const isStorageKeyReferenced = (key: string): boolean =>
  collectMediaStorageKeys([useProjectStore.getState().projects, useAssetLibraryStore.getState().assets]).has(key);
