import type { Project } from "../../types/canvas.ts";
import type { CopiedTexts } from "./host-copy.ts";
import { joinProjects } from "./join-projects.ts";
import { formatJournal, readStoredProjects } from "./read-stored.ts";
import { RepairEntry, writeRepairEntry } from "./repair-journal.ts";
import { type StopContext, throwIfStopped } from "./run-context.ts";
import { CANVAS_STORE_KEY, CANVAS_STORE_REPAIR_KEY } from "./storage-keys.ts";
import { WriteQueue } from "./write-queue.ts";

export type HydrationStatus = "pending" | "success" | "degraded" | "error";

/** The store whose projects are kept. */
export interface KeptStore {
  get(): Project[];
  set(projects: Project[]): void;
  setStatus(status: HydrationStatus): void;
  /** Told whether the latest changes could be written. */
  setSaveFailed(saveFailed: boolean): void;
}

/** Where they are kept. */
export interface ProjectDisk {
  texts: CopiedTexts;
  /** Writes the main text; by default it is put together here. */
  writeMain?(projects: Project[], revision: number): Promise<void>;
}

export const formatEnvelope = (projects: Project[], persistenceRevision: number): string =>
  JSON.stringify({ state: { projects }, version: 0, persistenceRevision });

const WRITE_DELAY_MS = 400;
const LONGEST_DELAY_MS = 2_000;
const LONGEST_RETRY_MS = 10_000;

/**
 * Keeps the projects of a store. All writes go through one queue, each holding a whole state. What the main text
 * holds is compared with the store by identity: a difference is what is still to be written.
 */
export class ProjectKeeper {
  readonly #store: KeptStore;
  readonly #disk: ProjectDisk;
  readonly #queue = new WriteQueue();
  /** The list that the main text holds. */
  #kept: Project[] | undefined;
  /** The list that the last reading put into the store. */
  #shown: Project[];
  #readable = false;
  #revision = 0;
  #repair: RepairEntry | undefined;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #isSaving = false;
  #failures = 0;
  /** When the first change was made that no write holds, not even one under way. */
  #unwrittenSince: number | undefined;
  #lastWrites = 0;

  constructor(store: KeptStore, disk: ProjectDisk) {
    this.#store = store;
    this.#disk = disk;
    this.#shown = store.get();
  }

  get projects(): Project[] {
    return this.#store.get();
  }

  /** Puts a list into the store that `write` has just written. */
  put(projects: Project[]): void {
    this.#store.set(projects);
  }

  /** Called for each new list of the store, and after each write. */
  changed(): void {
    if (this.#store.get() === this.#kept) this.#unwrittenSince = undefined;
    else this.#schedule();
  }

  hydrate(): Promise<void> {
    this.#store.setStatus("pending");
    return this.#queue.run(async () => {
      await this.#load();
      if (!this.#readable) this.#retry();
    });
  }

  async #load(): Promise<void> {
    const found = await readStoredProjects(this.#disk.texts);
    this.#revision = Math.max(this.#revision, found.revision);
    this.#readable = found.status !== "error";
    if (found.projects) {
      const { projects } = found;
      const joined = joinProjects(projects, this.#store.get(), this.#shown);
      // Needed only for another reading; kept longer it would hold on to every old node.
      this.#shown = this.#readable ? [] : projects;
      if (this.#readable && !found.fromJournal) this.#kept = projects;
      this.#store.set(joined);
      if (found.fromJournal && this.#readable) await this.#finishRecovery(projects, found.revision);
    }
    this.#store.setStatus(found.status);
  }

  /** Makes what the journal held the main text; failing that, a later write does it. */
  async #finishRecovery(projects: Project[], revision: number): Promise<void> {
    try {
      await this.#writeMain(projects, revision);
      await this.#disk.texts.remove(CANVAS_STORE_REPAIR_KEY);
    } catch {
      const current = (): Project[] => this.#store.get();
      const resolve = () => ({ base: current(), projects: current(), outcome: "retained" as const });
      this.#repair = new RepairEntry(resolve, () => {}, true);
      this.#schedule();
    }
  }

  /** Runs a step when all writes before it are through and nothing is left to repair. */
  inTurn<T>(context: StopContext | undefined, step: () => Promise<T>): Promise<T> {
    return this.#queue.run(async () => {
      throwIfStopped(context);
      if (!this.#readable) await this.#load();
      if (!this.#readable) throw new Error("stored_projects_unavailable");
      await this.#drain();
      return step();
    });
  }

  async #drain(): Promise<void> {
    while (this.#repair) {
      const { candidate, revision } = await this.#writeJournal(this.#repair);
      await this.#writeMain(candidate.projects, revision);
      if (this.#store.get() !== candidate.projects) continue;
      await this.#disk.texts.remove(CANVAS_STORE_REPAIR_KEY);
      this.#repair = undefined;
    }
  }

  #writeJournal(entry: RepairEntry) {
    return writeRepairEntry(
      entry,
      () => this.#store.get(),
      async (projects) => {
        const revision = ++this.#revision;
        await this.#disk.texts.set(CANVAS_STORE_REPAIR_KEY, formatJournal(revision, projects));
        return revision;
      },
    );
  }

  /** Leaves a change to the journal; it stays to be done when that fails too. Only inside `inTurn`. */
  async repair(entry: RepairEntry): Promise<"retained" | "tombstone"> {
    this.#repair = entry;
    this.#schedule();
    return (await this.#writeJournal(entry)).candidate.outcome;
  }

  /** Writes the main text. Only inside `inTurn`. */
  write(projects: Project[]): Promise<void> {
    return this.#writeMain(projects, ++this.#revision);
  }

  async #writeMain(projects: Project[], revision: number): Promise<void> {
    const write =
      this.#disk.writeMain ?? ((list, next) => this.#disk.texts.set(CANVAS_STORE_KEY, formatEnvelope(list, next)));
    let lastWrites: number;
    let next = revision;
    this.#unwrittenSince = undefined;
    do {
      // A last write that didn't end the page may have landed on either side of this one.
      lastWrites = this.#lastWrites;
      await write(projects, next);
      next = lastWrites === this.#lastWrites ? next : ++this.#revision;
    } while (lastWrites !== this.#lastWrites);
    this.#kept = projects;
    this.#failures = 0;
    this.changed();
  }

  /** Makes the main text equal to the store again. Only inside `inTurn`. */
  async rewrite(): Promise<void> {
    do await this.write(this.#store.get());
    while (this.#kept !== this.#store.get());
  }

  /** Settled when the store's state is kept. */
  flush(context?: StopContext): Promise<void> {
    return this.inTurn(context, async () => {
      const projects = this.#store.get();
      if (projects === this.#kept) return;
      await this.write(projects);
      throwIfStopped(context);
    });
  }

  /** Whether changes would be lost if the page ended now, because they can't be written. */
  holdsUnwritable(): boolean {
    return this.#failures > 0 && this.#store.get() !== (this.#kept ?? this.#shown);
  }

  /** What would be written now. */
  mainText(): string {
    return formatEnvelope(this.#store.get(), this.#revision);
  }

  /** Begins to write at once, past the queue: the page is about to go. */
  beginLastWrite(): Promise<void> | undefined {
    const projects = this.#store.get();
    if (!this.#readable || projects === this.#kept) return undefined;
    this.#lastWrites += 1;
    return this.#disk.texts.set(CANVAS_STORE_KEY, formatEnvelope(projects, ++this.#revision)).then(
      () => undefined,
      (error: unknown) => console.error("[canvas-store]", error),
    );
  }

  /** Writes soon after the last change. Typing and texts that stream leave no quiet moment: they don't wait for one. */
  #schedule(): void {
    const now = performance.now();
    this.#unwrittenSince ??= now;
    // A write under way looks again when it ends, and after a failed one its pause counts.
    if (this.#isSaving || this.#failures > 0) return;
    this.#saveIn(Math.min(WRITE_DELAY_MS, this.#unwrittenSince + LONGEST_DELAY_MS - now));
  }

  #saveIn(delay: number): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.#save(), delay);
  }

  #save(): void {
    this.#isSaving = true;
    this.flush()
      .finally(() => {
        this.#isSaving = false;
      })
      .then(
        () => {
          this.#failures = 0;
          this.changed();
          this.#store.setSaveFailed(false);
        },
        (error: unknown) => {
          if (this.#failures === 0) console.error("[canvas-store]", error);
          this.#retry();
          this.#store.setSaveFailed(true);
        },
      );
  }

  /** Waits longer after each failure: putting everything together again and again would hold up the page. */
  #retry(): void {
    this.#saveIn(Math.min(WRITE_DELAY_MS * 2 ** this.#failures, LONGEST_RETRY_MS));
    this.#failures += 1;
  }
}
