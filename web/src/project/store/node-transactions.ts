import { messageOf } from "../../lib/message-of.ts";
import type { CanvasNode, Project } from "../../types/canvas.ts";
import { changeCanvas, findCanvas } from "./project-changes.ts";
import type { ProjectKeeper } from "./project-keeper.ts";
import { isoNow } from "./project-records.ts";
import { type MediaDisposition, type RepairCandidate, RepairEntry } from "./repair-journal.ts";
import { type StopContext, throwIfStopped } from "./run-context.ts";

export type TransactionResult = { applied: true } | { applied: false; reason: "unchanged" | "missing_target" };
/** Called as often as needed, so it only computes; the same list means that there is nothing to change. */
export type NodesUpdate = (nodes: CanvasNode[]) => CanvasNode[];
export interface TransactionOptions {
  context?: StopContext;
  /** Whether the place that the change is meant for still exists. */
  isTargetPresent?(nodes: CanvasNode[]): boolean;
  /** Called when the change has been put into the store. */
  onCommitted?(): void;
}

export class CanvasPersistenceTransactionError extends Error {
  override readonly name = "CanvasPersistenceTransactionError";
  readonly originalError: unknown;
  readonly rollbackError: unknown;
  readonly repairError?: unknown;
  /** Whether the media of the change have to be kept. */
  readonly preserveMedia: boolean;
  /** Tells later what becomes of the media, when the journal couldn't be written either. */
  readonly pendingMediaDisposition?: Promise<MediaDisposition>;

  constructor(
    originalError: unknown,
    rollbackError: unknown,
    rest: { repairError?: unknown; preserveMedia?: boolean; pendingMediaDisposition?: Promise<MediaDisposition> } = {},
  ) {
    const repair = rest.repairError === undefined ? "" : `; repair journal failed: ${messageOf(rest.repairError)}`;
    super(`${messageOf(originalError)}; durable rollback failed: ${messageOf(rollbackError)}${repair}`);
    this.originalError = originalError;
    this.rollbackError = rollbackError;
    this.repairError = rest.repairError;
    this.preserveMedia = rest.preserveMedia ?? true;
    this.pendingMediaDisposition = rest.pendingMediaDisposition;
  }
}

/** A canvas may have moved to another project since the change was begun. */
const locate = (projects: Project[], projectId: string, canvasId: string) =>
  findCanvas(
    projects.filter((project) => project.id === projectId),
    canvasId,
  ) ?? findCanvas(projects, canvasId);

/**
 * Changes the nodes of a canvas so that the change is kept before it is seen. When the store changes while the
 * change is written, it is computed again on the newer state and written again; it is never put on top of a
 * state that it wasn't written with.
 */
export function transactCanvasNodes(
  keeper: ProjectKeeper,
  target: { projectId: string; canvasId: string },
  update: NodesUpdate,
  options: TransactionOptions = {},
): Promise<TransactionResult> {
  const { context } = options;
  const apply = (projects: Project[]): Project[] | undefined => {
    const place = locate(projects, target.projectId, target.canvasId);
    if (!place) return undefined;
    return changeCanvas(projects, place.project.id, target.canvasId, isoNow(), (canvas) => {
      const nodes = update(canvas.nodes);
      return nodes === canvas.nodes ? canvas : { ...canvas, nodes };
    });
  };
  const committed = () => {
    try {
      options.onCommitted?.();
    } catch (error) {
      // The change is kept and seen; a listener's mistake must not make it look failed.
      console.error("[canvas-store]", error);
    }
  };

  const candidate = (): RepairCandidate => {
    const base = keeper.projects;
    const projects = apply(base);
    if (projects && projects !== base) return { base, projects, outcome: "retained" };
    const nodes = locate(base, target.projectId, target.canvasId)?.canvas.nodes;
    const isPresent = nodes !== undefined && (options.isTargetPresent?.(nodes) ?? true);
    return { base, projects: base, outcome: isPresent ? "retained" : "tombstone" };
  };
  const escalate = async (error: unknown, rollbackError: unknown): Promise<never> => {
    const entry = new RepairEntry(candidate, (projects) => {
      keeper.put(projects);
      committed();
    });
    let outcome: RepairCandidate["outcome"];
    try {
      outcome = await keeper.repair(entry);
    } catch (repairError) {
      const pendingMediaDisposition = entry.disposition;
      throw new CanvasPersistenceTransactionError(error, rollbackError, { repairError, pendingMediaDisposition });
    }
    throw new CanvasPersistenceTransactionError(error, rollbackError, { preserveMedia: outcome === "retained" });
  };
  const rollBack = (error: unknown) => keeper.rewrite().catch((failure: unknown) => escalate(error, failure));

  return keeper.inTurn(context, async () => {
    let isWritten = false;
    for (;;) {
      const base = keeper.projects;
      const next = apply(base);
      if (!next || next === base) {
        const problem = next ? "produced no change" : "target missing";
        if (isWritten) await rollBack(new Error(`Remote canvas task ${problem} during rebase`));
        return { applied: false, reason: next ? "unchanged" : "missing_target" };
      }
      try {
        throwIfStopped(context);
        await keeper.write(next);
        isWritten = true;
        throwIfStopped(context);
      } catch (error) {
        if (isWritten) await rollBack(error);
        throw error;
      }
      if (keeper.projects !== base) continue;
      keeper.put(next);
      committed();
      return { applied: true };
    }
  });
}
