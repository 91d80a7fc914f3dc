import type { KeyValueStore } from "../../lib/storage/database.ts";
import { unreadableKey } from "../../lib/storage/guarded-storage.ts";
import type { Project } from "../../types/canvas.ts";
import type { CopiedTexts } from "./host-copy.ts";
import { CANVAS_STORE_KEY, CANVAS_STORE_REPAIR_KEY } from "./storage-keys.ts";
import { isStoredProject, normalizeLegacyProjects, readForeignProject } from "./stored-projects.ts";

const isRevision = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 0;

interface StoredRecord {
  revision: number;
  entries: unknown[];
}

function parseEnvelope(text: string): StoredRecord {
  const { version, state, persistenceRevision = 0 } = JSON.parse(text);
  if (version !== 0 || !isRevision(persistenceRevision)) throw new Error("invalid_stored_projects");
  return { revision: persistenceRevision, entries: checkEntries(state?.projects) };
}

/** What is whole in a damaged main text: one bad record costs only itself. */
function salvageEnvelope(text: string): StoredRecord | undefined {
  try {
    const { version, state, persistenceRevision } = JSON.parse(text);
    if (version !== 0 || !Array.isArray(state?.projects)) return undefined;
    const entries = state.projects.map(readForeignProject).filter((project: unknown) => project !== undefined);
    return { revision: isRevision(persistenceRevision) ? persistenceRevision : 0, entries };
  } catch {
    return undefined;
  }
}

function parseJournal(text: string): StoredRecord {
  const { version, revision, projects } = JSON.parse(text);
  if (version !== 1 || !isRevision(revision)) throw new Error("invalid_repair_journal");
  return { revision, entries: checkEntries(projects) };
}

function checkEntries(projects: unknown): unknown[] {
  if (!Array.isArray(projects) || !projects.every(isStoredProject)) throw new Error("invalid_stored_projects");
  return projects;
}

export interface JournalText {
  version: 1;
  revision: number;
  projects: Project[];
}
export const formatJournal = (revision: number, projects: Project[]): string =>
  JSON.stringify({ version: 1, revision, projects } satisfies JournalText);

/** Puts a text that can't be read aside. Earlier ones stay: each may be the only copy of somebody's work. */
async function setAside(texts: KeyValueStore<string>, key: string, text: string): Promise<void> {
  const first = unreadableKey(key);
  for (let place = first, count = 2; ; place = `${first}:${count++}`) {
    const taken = await texts.get(place);
    if (taken === text) return;
    if (taken === undefined) return texts.set(place, text);
  }
}

type Read =
  | { state: "failed" | "missing"; record?: undefined }
  | { state: "unreadable"; record?: StoredRecord }
  | { state: "valid"; record: StoredRecord };

async function readRecord(
  texts: KeyValueStore<string>,
  key: string,
  parse: (text: string) => StoredRecord,
  salvage?: (text: string) => StoredRecord | undefined,
): Promise<Read> {
  let text: string | undefined;
  try {
    text = await texts.get(key);
  } catch {
    return { state: "failed" };
  }
  if (text === undefined) return { state: "missing" };
  try {
    return { state: "valid", record: parse(text) };
  } catch {
    try {
      await setAside(texts, key, text);
      return { state: "unreadable", record: salvage?.(text) };
    } catch {
      return { state: "failed" };
    }
  }
}

export interface StoredProjects {
  status: "success" | "degraded" | "error";
  /** Absent when the main text could not be read at all: it may hold anything. */
  projects?: Project[];
  /** The highest revision that was read. */
  revision: number;
  /** The projects come from the repair journal and still have to become the main text. */
  fromJournal: boolean;
}

/** Of a main text that is damaged as a whole nothing is left but its copy. */
async function readMain(texts: CopiedTexts): Promise<Read> {
  const found = await readRecord(texts, CANVAS_STORE_KEY, parseEnvelope, salvageEnvelope);
  if (found.state !== "unreadable" || found.record) return found;
  try {
    const kept = await texts.restore?.();
    return kept === undefined ? found : { state: "valid", record: parseEnvelope(kept) };
  } catch {
    return found;
  }
}

/** Reads both texts. Of two records of the same age the journal is the better one. */
export async function readStoredProjects(texts: CopiedTexts): Promise<StoredProjects> {
  const [main, journal] = await Promise.all([
    readMain(texts),
    readRecord(texts, CANVAS_STORE_REPAIR_KEY, parseJournal),
  ]);
  const [envelope, repair] = [main.record, journal.record];
  const revision = Math.max(envelope?.revision ?? 0, repair?.revision ?? 0);
  if (main.state === "failed") return { status: "error", revision, fromJournal: false };
  const stored = { projects: normalizeLegacyProjects(envelope?.entries ?? []), revision, fromJournal: false };
  if (journal.state === "failed") return { ...stored, status: "error" };
  const status = main.state === "unreadable" || journal.state === "unreadable" ? "degraded" : "success";
  if (repair && repair.revision >= (envelope?.revision ?? 0)) {
    return { status, projects: normalizeLegacyProjects(repair.entries), revision, fromJournal: true };
  }
  // Moved, not only copied: otherwise every later start would be degraded too.
  if (journal.state === "unreadable") await texts.remove(CANVAS_STORE_REPAIR_KEY).catch(() => undefined);
  return { ...stored, status };
}
