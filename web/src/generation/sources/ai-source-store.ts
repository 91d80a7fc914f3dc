/*
 * Keeps the AI source that the user chose for each capability and refuses own-key generation for a
 * capability that has one. `hydrate` fills the state from the browser database, or from the copy
 * in the settings when the database has no value. `select` and `replace` pass through one queue,
 * so each change starts from what the one before it left. `assertAiSourceAvailable` loads first,
 * then judges the state as it stands.
 */
import { create } from "zustand";
import { pageStore } from "../../lib/storage/page-database.ts";
import { settings } from "../../lib/storage/settings.ts";
import type { CredentialCapability } from "../../types/ai-config.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { RequestError } from "../shared/errors.ts";
import {
  type AiSourcePreferences,
  type AiSourceSelection,
  NO_AI_SOURCES,
  parseAiSourcePreferences,
} from "./ai-source-preferences.ts";

export const AI_SOURCE_PREFERENCES_KEY = "lumavane:ai-source-preferences";
/** While it holds anything, an import of settings was cut short and waits to be taken back. */
export const AI_IMPORT_BACKUP_KEY = "lumavane:ai-import-backup";

const UNAVAILABLE = "ai_source_preferences_unavailable";
const WRITE_FAILED = "ai_source_write_failed";

export interface AiSourceState {
  status: "loading" | "ready" | "error";
  preferences: AiSourcePreferences;
  error: string | null;
  applying: boolean;
  hydrate(): Promise<void>;
  retry(): Promise<void>;
  setApplying(applying: boolean): void;
  select(capability: CredentialCapability, selection: AiSourceSelection | null): Promise<void>;
  replace(preferences: AiSourcePreferences): Promise<void>;
}

const stored = pageStore<unknown>("ai_preferences");
let loading: Promise<void> | undefined;
let writes: Promise<void> = Promise.resolve();

async function read(): Promise<AiSourcePreferences> {
  // The backup is looked for before the preferences, so loading doesn't hand on what an unfinished
  // import has written.
  if ((await stored.get(AI_IMPORT_BACKUP_KEY)) !== undefined) throw new Error("ai_source_import_recovery_required");
  const value = await stored.get(AI_SOURCE_PREFERENCES_KEY);
  if (value !== undefined) return parseAiSourcePreferences(value);
  const kept = settings.getItem(AI_SOURCE_PREFERENCES_KEY);
  return kept === null ? NO_AI_SOURCES : parseAiSourcePreferences(JSON.parse(kept));
}

/** Writes follow one another; a failed one doesn't hold up the next. */
function queueWrite(write: () => Promise<void>): Promise<void> {
  // The catch stands before `then`, so `write` runs even after a failure, while `done` still
  // rejects for its own caller.
  const done = writes.catch(() => {}).then(write);
  writes = done;
  return done;
}

export const useAiSourceStore = create<AiSourceState>()((set, get) => {
  const load = async () => {
    try {
      set({ preferences: await read(), status: "ready", error: null });
    } catch (cause) {
      set({ status: "error", error: UNAVAILABLE });
      throw new Error(UNAVAILABLE, { cause });
    } finally {
      loading = undefined;
    }
  };

  const write = async (preferences: AiSourcePreferences) => {
    // Checked outside the `try`: an error of the parser reaches the caller as it is, with `error`
    // and both copies left alone.
    const checked = parseAiSourcePreferences(preferences);
    try {
      await stored.set(AI_SOURCE_PREFERENCES_KEY, checked);
      // For when the browser has deleted its database.
      settings.setItem(AI_SOURCE_PREFERENCES_KEY, JSON.stringify(checked));
    } catch (cause) {
      set({ error: WRITE_FAILED });
      throw new Error(WRITE_FAILED, { cause });
    }
    return checked;
  };

  return {
    status: "loading",
    preferences: NO_AI_SOURCES,
    error: null,
    applying: false,
    async hydrate() {
      const { status, error } = get();
      if (status === "ready") return;
      // A failed load isn't repeated here; calls fail at once until `retry` or a successful
      // `replace` changes the status.
      if (status === "error") throw new Error(error ?? UNAVAILABLE);
      // Callers that arrive during a load share its promise, which `load` clears at the end so
      // that `retry` can start another.
      loading ??= load();
      await loading;
    },
    retry() {
      set({ status: "loading", error: null });
      return get().hydrate();
    },
    setApplying: (applying) => set({ applying }),
    select: (capability, selection) =>
      queueWrite(async () => {
        await get().hydrate();
        if (get().applying) throw new Error("ai_source_import_in_progress");
        // Taking the old entry out first makes null mean removal: with choices for two
        // capabilities, null for one leaves just the other.
        const { [capability]: _, ...others } = get().preferences.selections;
        const selections = selection ? { ...others, [capability]: selection } : others;
        set({ preferences: await write({ version: 1, selections }), error: null });
      }),
    replace: (preferences) =>
      queueWrite(async () => set({ preferences: await write(preferences), status: "ready", error: null })),
  };
});

export const waitForAiSourceWrites = (): Promise<void> => writes.catch(() => {});

/** Every generation with the user's own key passes here first. */
export async function assertAiSourceAvailable(capability: Exclude<CredentialCapability, "agent">): Promise<void> {
  await useAiSourceStore
    .getState()
    .hydrate()
    .catch(() => {});
  const { status, applying, error, preferences } = useAiSourceStore.getState();
  // A failed write leaves the status at `ready` but sets `error`, so generation stays refused
  // until a later write or `retry` succeeds.
  if (status !== "ready" || applying || error) throw new RequestError(translate("aiSources.preferencesFailed"));
  if (preferences.selections[capability]) throw new RequestError(translate("aiSources.generationUnavailable"));
}
