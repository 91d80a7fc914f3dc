import type { Project } from "../../types/canvas.ts";

export type MediaDisposition = "retain" | "discard";

export interface RepairCandidate {
  /** What the store held when the candidate was made. */
  base: Project[];
  /** What has to become the stored state; another list than `base` still has to be put into the store. */
  projects: Project[];
  /** Whether the place that the change was meant for still exists. */
  outcome: "retained" | "tombstone";
}

/** A change that couldn't be kept the ordinary way, until a drain has written it. */
export class RepairEntry {
  readonly disposition: Promise<MediaDisposition>;
  readonly resolve: () => RepairCandidate;
  /** Puts the candidate's projects into the store. */
  readonly commit: (projects: Project[]) => void;
  committed: boolean;
  #settle: (disposition: MediaDisposition) => void = () => {};

  constructor(resolve: () => RepairCandidate, commit: (projects: Project[]) => void, committed = false) {
    this.resolve = resolve;
    this.commit = commit;
    this.committed = committed;
    this.disposition = new Promise((settle) => {
      this.#settle = settle;
    });
  }

  settle(outcome: RepairCandidate["outcome"]): void {
    this.#settle(outcome === "retained" ? "retain" : "discard");
  }
}

/**
 * Writes the entry into the journal and, the first time, its change into the store. It writes again as long as
 * the store changes meanwhile, so that the journal never holds less than the store.
 */
export async function writeRepairEntry(
  entry: RepairEntry,
  current: () => Project[],
  write: (projects: Project[]) => Promise<number>,
): Promise<{ candidate: RepairCandidate; revision: number }> {
  for (;;) {
    const base = current();
    const candidate: RepairCandidate = entry.committed
      ? { base, projects: base, outcome: "retained" }
      : entry.resolve();
    const revision = await write(candidate.projects);
    if (current() !== candidate.base) continue;
    if (!entry.committed) {
      entry.committed = true;
      if (candidate.projects !== candidate.base) entry.commit(candidate.projects);
    }
    entry.settle(candidate.outcome);
    if (current() === candidate.projects) return { candidate, revision };
  }
}
