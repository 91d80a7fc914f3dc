import { create } from "zustand";
import { persist } from "zustand/middleware";
import { fieldsOf } from "../../lib/agent/plain.ts";
import type { Outcome } from "../../lib/desktop/agent.ts";
import type {
  SkillListItem,
  SkillSnapshot,
  SkillSourcePreferences,
  SkillSourceStatus,
} from "../../lib/desktop/skills.ts";
import { messageOf } from "../../lib/message-of.ts";
import { guardedLocalStorage } from "../../lib/storage/guarded-storage.ts";
import type { SkillSourceKey } from "../../ui/shared/skill-sources.ts";

// Every page with a composer loads this file at once: nothing of it may read YAML.

export interface SkillsState {
  skills: readonly SkillListItem[];
  sources: readonly SkillSourceStatus[];
  /** What the host found wrong, or why it couldn't be asked. */
  errors: readonly string[];
  loading: boolean;
  /** The host has been asked at least once. */
  loaded: boolean;
  /** The only part that is kept. */
  sourcePreferences: SkillSourcePreferences;
  /** Asks the host for all skills; with `force` it reads their folders anew. */
  scanSkills(force?: boolean): Promise<Outcome>;
  setSourceEnabled(key: SkillSourceKey, enabled: boolean): void;
}

const NO_SOURCES: SkillSourcePreferences = {
  piGlobal: false,
  agentsGlobal: false,
  piProject: false,
  agentsProject: false,
};

let newestScan = 0;

export const useSkillsStore = create<SkillsState>()(
  persist(
    (set, get) => ({
      skills: [],
      sources: [],
      errors: [],
      loading: false,
      loaded: false,
      sourcePreferences: NO_SOURCES,

      async scanSkills(force = false) {
        const bridge = window.lumavane?.skills;
        if (!bridge) {
          set({ loaded: true });
          return { ok: false, error: "desktop-only" };
        }
        newestScan += 1;
        const own = newestScan;
        /** What a later scan has overtaken is out of date. */
        const show = (found: Partial<SkillsState>) => {
          if (own === newestScan) set({ ...found, loading: false, loaded: true });
        };
        set({ loading: true });
        try {
          const configured = await bridge.configure(get().sourcePreferences);
          const result = force ? await bridge.scan(true) : configured;
          show(foundIn(result.snapshot));
          return result.fresh ? { ok: true } : { ok: false, error: result.error };
        } catch (failure) {
          const error = messageOf(failure);
          show({ errors: [error] });
          return { ok: false, error };
        }
      },

      setSourceEnabled(key, enabled) {
        if (key === "app") return;
        set(({ sourcePreferences }) => ({ sourcePreferences: { ...sourcePreferences, [key]: enabled } }));
        void get().scanSkills();
      },
    }),
    {
      name: "lumavane:skill_sources",
      version: 0,
      storage: guardedLocalStorage<Pick<SkillsState, "sourcePreferences">>(),
      partialize: ({ sourcePreferences }) => ({ sourcePreferences }),
      merge(stored, current) {
        const kept = fieldsOf(fieldsOf(stored)?.sourcePreferences) ?? {};
        const isOn = Object.keys(NO_SOURCES).map((key) => [key, kept[key] === true]);
        return { ...current, sourcePreferences: Object.fromEntries(isOn) as SkillSourcePreferences };
      },
    },
  ),
);

const foundIn = ({ skills, sources, diagnostics }: SkillSnapshot) => ({ skills, sources, errors: diagnostics });

/**
 * Lets the host know which sources the next prompt may take its skills from. When that fails, the host itself refuses a
 * prompt that calls a skill; any other needs none.
 */
export async function tellSkillSources(): Promise<void> {
  await window.lumavane?.skills?.configure(useSkillsStore.getState().sourcePreferences).catch(() => undefined);
}
