/*
 * Writes all settings to a JSON file and replaces them by those of such a file. An import reads
 * and checks the file, asks about keys that would be lost, writes a backup, replaces both stores,
 * waits until that is kept and then removes the backup. An error after the backup is written
 * restores it at once; if the page ends before that, the backup remains for
 * recoverInterruptedImport. The applying flag of the source store keeps imports and recoveries
 * from overlapping, and a remaining backup blocks further imports.
 */
import {
  AI_CONFIG_STORAGE_KEY,
  type AiConfigState,
  useAiConfigStore,
} from "../../generation/config/ai-config-store.ts";
import { DEFAULT_WEBDAV_CONFIG } from "../../generation/config/defaults.ts";
import { normalizeAiConfig } from "../../generation/config/normalize.ts";
import { NO_AI_SOURCES, parseAiSourcePreferences } from "../../generation/sources/ai-source-preferences.ts";
import {
  AI_IMPORT_BACKUP_KEY,
  AI_SOURCE_PREFERENCES_KEY,
  useAiSourceStore,
  waitForAiSourceWrites,
} from "../../generation/sources/ai-source-store.ts";
import { isFields } from "../../lib/fields.ts";
import { randomId } from "../../lib/ids.ts";
import { pageStore } from "../../lib/storage/page-database.ts";
import { settings } from "../../lib/storage/settings.ts";
import type { WebdavConfig } from "../../types/ai-config.ts";
import { confirm } from "../../ui/controls/confirm.tsx";
import { currentLanguage, translate } from "../../ui/i18n/runtime.ts";
import { saveFile } from "../../ui/shared/save-file.ts";

const APP = "lumavane";
const FILE_NAME = "lumavane-config.json";
/**
 * Holds the source preferences as well as the backup, under different keys. The values are
 * unknown, so whatever is read from it must be checked.
 */
const stored = pageStore<unknown>("ai_preferences");

/**
 * One message serves for every refusal, also for a busy store or a remaining backup; the cause
 * keeps the underlying error where there is one.
 */
const invalidFile = (cause?: unknown) => new Error(translate("config.invalidFile"), { cause });

/** What an import replaces; kept until it is complete, so that one cut short can be taken back. */
interface ImportBackupRecord {
  version: 1;
  id: string;
  /** The stored text and value themselves, null where nothing was stored. */
  configRaw: string | null;
  sourceRaw: unknown;
  /**
   * The settings as the running store had them. They go back into the store, while configRaw goes
   * back into the storage.
   */
  config: unknown;
  webdav: unknown;
}

/**
 * Waits for the sources to be read and for pending writes before it takes the state, and refuses
 * while an import runs or the sources are in error. The file includes the API keys and the WebDAV
 * password, which is what lets lostKeys find them again at an import.
 */
export async function exportSettingsFile(): Promise<void> {
  await useAiSourceStore.getState().hydrate();
  await waitForAiSourceWrites();
  const { applying, error, preferences } = useAiSourceStore.getState();
  if (applying || error) throw invalidFile();
  const { config, webdav } = useAiConfigStore.getState();
  const content = {
    app: APP,
    version: 2,
    exportedAt: new Date().toISOString(),
    config,
    webdav,
    aiSourcePreferences: parseAiSourcePreferences(preferences),
  };
  const text = JSON.stringify(content, null, 2);
  saveFile(new Blob([text], { type: "application/json;charset=utf-8" }), FILE_NAME);
}

/**
 * A known field may be missing but must be text if it is there: a url alone is filled up with the
 * defaults, while a password of 1 is refused.
 */
function readWebdav(given: Record<string, unknown>): WebdavConfig {
  const sound = Object.keys(DEFAULT_WEBDAV_CONFIG).every(
    (key) => !Object.hasOwn(given, key) || typeof given[key] === "string",
  );
  if (!sound) throw invalidFile();
  return { ...DEFAULT_WEBDAV_CONFIG, ...given };
}

function readPreferences(given: unknown) {
  try {
    return parseAiSourcePreferences(given);
  } catch (error) {
    throw invalidFile(error);
  }
}

async function readSettingsFile(file: Blob) {
  let content: unknown;
  try {
    content = JSON.parse(await file.text());
  } catch (error) {
    throw invalidFile(error);
  }
  // Content that isn't an object becomes an empty one, so all fields are undefined and the check
  // below refuses it.
  const { app, version, config, webdav, aiSourcePreferences } = isFields(content) ? content : {};
  const known = app === APP && (version === 1 || version === 2);
  if (!known || !isFields(config) || !isFields(webdav)) throw invalidFile();
  // Version 1 counts as having no source choices, even if the file holds some.
  return {
    preferences: version === 1 ? NO_AI_SOURCES : readPreferences(aiSourcePreferences),
    config: normalizeAiConfig(config),
    webdav: readWebdav(webdav),
  };
}

/**
 * Must finish before anything is replaced, since it reads the present state of both stores and of
 * the storage.
 */
async function writeBackup(): Promise<ImportBackupRecord> {
  const { config, webdav } = useAiConfigStore.getState();
  const record: ImportBackupRecord = {
    version: 1,
    id: randomId(),
    configRaw: settings.getItem(AI_CONFIG_STORAGE_KEY),
    sourceRaw: (await stored.get(AI_SOURCE_PREFERENCES_KEY)) ?? null,
    config,
    webdav,
  };
  await stored.set(AI_IMPORT_BACKUP_KEY, record);
  return record;
}

function readBackup(record: unknown) {
  const { version, id, configRaw, sourceRaw, config, webdav } = isFields(record) ? record : {};
  const rawKnown = configRaw === null || typeof configRaw === "string";
  if (version !== 1 || typeof id !== "string" || !rawKnown || !isFields(config) || !isFields(webdav)) {
    throw invalidFile();
  }
  // This text is put back unparsed, so its form is checked here: it must be JSON with an object
  // under state.
  if (configRaw !== null) {
    const envelope: unknown = JSON.parse(configRaw);
    if (!isFields(envelope) || !isFields(envelope.state)) throw invalidFile();
  }
  return { configRaw, sourceRaw: sourceRaw ?? null, config, webdav };
}

/**
 * The record and the source preferences are checked before the first write. The backup is removed
 * last, so a restore that is itself cut short can be run again.
 */
export async function restoreImportBackup(record: unknown): Promise<void> {
  const { configRaw, sourceRaw, config, webdav } = readBackup(record);
  const preferences = sourceRaw === null ? NO_AI_SOURCES : parseAiSourcePreferences(sourceRaw);
  await useAiSourceStore.getState().replace(preferences);
  // Nothing was stored before, so the entry is removed and not left as an empty choice.
  if (sourceRaw === null) await stored.remove(AI_SOURCE_PREFERENCES_KEY);
  useAiConfigStore.setState({ config: normalizeAiConfig(config), webdav: readWebdav(webdav) });
  // The store has just written its own text; what stood there before is put back letter by letter.
  if (configRaw === null) settings.removeItem(AI_CONFIG_STORAGE_KEY);
  else settings.setItem(AI_CONFIG_STORAGE_KEY, configRaw);
  // Where no copy can be written, the one before still holds what was put back.
  await settings.kept().catch(() => {});
  await stored.remove(AI_IMPORT_BACKUP_KEY);
}

/**
 * Sets the error that the settings show as a notice, and a status other than ready, which keeps
 * the model pickers disabled.
 */
const reportBroken = () => useAiSourceStore.setState({ status: "error", error: "ai_source_preferences_unavailable" });

/** Runs while no choice of sources can be made. */
async function whileApplying(action: () => Promise<void>): Promise<void> {
  // No await stands between this check and the setting of the flag, so two calls can't both get
  // past it.
  const { applying, setApplying } = useAiSourceStore.getState();
  if (applying) throw invalidFile();
  setApplying(true);
  try {
    // A choice still being written could otherwise land after the backup was read, or on top of
    // the imported one.
    await waitForAiSourceWrites();
    await action();
  } finally {
    setApplying(false);
  }
}

/** Whose keys are stored here, and would be gone with these settings. */
function lostKeys(next: Pick<AiConfigState, "config" | "webdav">): string[] {
  // Keys are compared by their trimmed text, not by channel: renaming or reordering loses nothing.
  // With keys a and b here and only a in the file, the channel holding b is named. A password
  // counts as lost when one is set and the file has another or none.
  const { config, webdav } = useAiConfigStore.getState();
  const kept = new Set(next.config.channels.map(({ apiKey }) => apiKey.trim()));
  const lost = config.channels.filter(({ apiKey }) => apiKey.trim() && !kept.has(apiKey.trim()));
  const losesPassword = webdav.password !== "" && webdav.password !== next.webdav.password;
  return [...lost.map(({ name }) => name), ...(losesPassword ? ["WebDAV"] : [])];
}

/** Many services show a key only once. */
async function mayReplaceKeys(next: Pick<AiConfigState, "config" | "webdav">): Promise<boolean> {
  const names = lostKeys(next);
  if (names.length === 0) return true;
  return confirm({
    title: translate("config.importQuestion"),
    description: translate("config.importLosesKeys", { names: new Intl.ListFormat(currentLanguage()).format(names) }),
    confirmText: translate("config.import"),
    danger: true,
  });
}

/** Replaces all settings by those of a file, or none of them; answers whether it did. */
export async function importSettingsFile(file: Blob): Promise<boolean> {
  // A bad file throws here, and a declined question returns false below; in both cases nothing has
  // been changed yet.
  const { preferences, config, webdav } = await readSettingsFile(file);
  if (!(await mayReplaceKeys({ config, webdav }))) return false;
  await useAiSourceStore.getState().hydrate();
  await whileApplying(async () => {
    // A backup that is still there holds the state before an unfinished import. Writing a new one
    // over it would lose that state for good.
    if ((await stored.get(AI_IMPORT_BACKUP_KEY)) !== undefined) throw invalidFile();
    const backup = await writeBackup();
    try {
      await useAiSourceStore.getState().replace(preferences);
      useAiConfigStore.setState({ config, webdav });
      // The browser writes its part up to a minute late: until the host has it, only the backup is whole.
      await settings.kept();
      // From here on the import counts as complete and can no longer be taken back.
      await stored.remove(AI_IMPORT_BACKUP_KEY);
    } catch (error) {
      // If the restore fails too, the source store is marked as broken and the backup may remain
      // for a later recovery. The caller gets the error of the import, not that of the restore.
      await restoreImportBackup(backup).catch(reportBroken);
      throw error;
    }
  });
  return true;
}

/** Takes back an import that was cut short, by a crash for example. */
export const recoverInterruptedImport = (): Promise<void> =>
  whileApplying(async () => {
    // Every failure in here marks the source store as broken, so the notice with its buttons stays
    // in view, and the error still reaches the caller.
    try {
      const record = await stored.get(AI_IMPORT_BACKUP_KEY);
      if (record === undefined) throw invalidFile();
      await restoreImportBackup(record);
    } catch (error) {
      reportBroken();
      throw error;
    }
  });
