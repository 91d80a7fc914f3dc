import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { fieldsOf, isOptional, isText } from "#lib/agent/plain.ts";
import { isMissingError, publish, removeLeftovers, stageContent } from "../../assets/files.ts";
import type { StoredSession } from "./session-files.ts";

/** What was read of a conversation when its file had that size and time. */
export interface Summary extends Pick<StoredSession, "sessionId" | "title" | "scope" | "createdAt" | "updatedAt"> {
  size: number;
  changed: number;
  workspacePath?: string;
}

const VERSION = 1;
/** Whoever lists conversations passes it over by its name. */
const NAME = "summaries.json";

function readSummary(value: unknown): Summary | undefined {
  const { size, changed, sessionId, title, scope, createdAt, updatedAt, workspacePath } = fieldsOf(value) ?? {};
  const { projectId, canvasId } = fieldsOf(scope) ?? {};
  const isRight =
    [size, changed, createdAt, updatedAt].every(Number.isFinite) &&
    [sessionId, title, projectId, canvasId].every(isText) &&
    isOptional(workspacePath, isText);
  return isRight ? (value as Summary) : undefined;
}

/**
 * The summaries of a folder's conversations, by the names of their files: to read all of those takes seconds after a
 * year. Nothing depends on it: without it they are read again.
 */
export class SummaryFile {
  #folder: string;
  #restMs: number;
  #timer: NodeJS.Timeout | undefined;

  constructor(folder: string, restMs = 1000) {
    this.#folder = folder;
    this.#restMs = restMs;
  }

  /** Nothing when it isn't to be written: it belongs to a newer version of the program, or can't be looked at now. */
  async read(): Promise<ReadonlyMap<string, Summary> | undefined> {
    const text = await readFile(join(this.#folder, NAME), "utf8").catch((failure) =>
      isMissingError(failure) ? "" : undefined,
    );
    if (text === undefined) return undefined;
    let stored: Record<string, unknown> | undefined;
    try {
      stored = fieldsOf(JSON.parse(text));
    } catch {
      // Missing or damaged.
    }
    const { version, summaries } = stored ?? {};
    if (Number(version) > VERSION) return undefined;
    const entries = version === VERSION ? Object.entries(fieldsOf(summaries) ?? {}) : [];
    return new Map(
      entries.flatMap(([name, value]) => {
        const summary = readSummary(value);
        return summary ? [[name, summary]] : [];
      }),
    );
  }

  /** Writes them once the conversations have rested for a moment: the user waits for the list, not for this. */
  keep(summaries: () => Promise<Record<string, Summary>>): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(async () => {
      try {
        if (!(await this.read())) return;
        await removeLeftovers(this.#folder);
        const text = JSON.stringify({ version: VERSION, summaries: await summaries() });
        await publish(await stageContent(join(this.#folder, NAME), text, 0o600));
      } catch {
        // For want of room, say. The next start takes longer.
      }
    }, this.#restMs).unref();
  }
}
