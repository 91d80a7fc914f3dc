import { create } from "zustand";
import { persist } from "zustand/middleware";
import { guardedLocalStorage } from "../../lib/storage/guarded-storage.ts";

export type Theme = "dark" | "light";
interface ThemeState {
  theme: Theme;
  setTheme: (theme: Theme) => void;
}

/** The index page reads the same record before the first paint: see the script in its head. */
export const useThemeStore = create<ThemeState>()(
  persist((set) => ({ theme: "dark", setTheme: (theme) => set({ theme }) }), {
    name: "lumavane:theme_store",
    storage: guardedLocalStorage<{ theme: Theme }>(),
    partialize: ({ theme }) => ({ theme }),
    merge: (stored, initial) => ({
      ...initial,
      theme: (stored as { theme?: unknown } | undefined)?.theme === "light" ? "light" : "dark",
    }),
  }),
);
