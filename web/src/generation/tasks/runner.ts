/*
 * Keeps a map of task runs and decides when one starts, is replaced or is stopped. On start, nodes
 * are first brought in line with the records, then the active tasks are resumed. Both kinds of
 * retry persist a patch that is guarded by the expected status, and wake the task only once that
 * patch was kept. The record is written before the node, so a node that can't be written doesn't
 * undo a retry. After disposal no new run is created.
 */
import { messageOf } from "../../lib/message-of.ts";
import { isTerminalRemoteStatus, type RemoteMediaTask } from "../../types/remote-task.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { RequestError } from "../shared/errors.ts";
import { commitTaskState, commitTaskStates, shownTask } from "./canvas-delivery.ts";
import { isRefetchable } from "./node-task.ts";
import { freshDeadline } from "./record.ts";
import { StrayStates, type Strays } from "./stray-states.ts";
import { submitTask } from "./submit-task.ts";
import { isActiveTask, type TaskDesk } from "./task-desk.ts";
import { TaskRun } from "./task-run.ts";

const REPAIR_RETRY_MS = 15_000;
/**
 * Both the record and the node must show one of these before a result is asked for again.
 */
const OPEN_TO_RETRY = ["failed", "timed_out", "submission_unknown"];
const unavailable = () => new RequestError(translate("canvas.remoteTask.retryUnavailable"));

/** Follows every active task until it ends, across restarts, lost networks and removed keys. */
export class RemoteMediaTaskRunner {
  readonly #desk: TaskDesk;
  /**
   * At most one run per id, which is what wake relies on to leave a busy run alone.
   */
  readonly #runs = new Map<string, TaskRun>();
  readonly #retrying = new Set<string>();
  readonly #strays = new StrayStates();
  #isDisposed = false;
  #isRepairDue = false;

  constructor(desk: TaskDesk) {
    this.#desk = desk;
  }

  /** Takes up what an earlier page, or an earlier runner, has left. */
  async start(): Promise<void> {
    // Awaited first, so the list read below already has the statuses that the repair changed.
    await this.repair();
    for (const task of this.#desk.services.records.getState().tasks) {
      this.#resume(task).catch((error: unknown) =>
        console.error(`[remote-media-task] task ${task.id} could not be resumed: ${messageOf(error)}`),
      );
    }
  }

  /**
   * If the node already shows an end, the record takes over that end and nothing is queried: a
   * pending record under a succeeded node ends as succeeded. A failed or timed_out node doesn't
   * count once a retry was started, since the record is then the newer of the two.
   */
  async #resume(task: RemoteMediaTask): Promise<void> {
    if (!isActiveTask(task)) return;
    const { status: shown, errorDetails } = shownTask(this.#desk.services, task) ?? {};
    // The node was written, and the page was gone before the record was.
    const isAskedAgain = task.queryRetryStartedAt !== undefined && (shown === "failed" || shown === "timed_out");
    if (shown && isTerminalRemoteStatus(shown) && !isAskedAgain) {
      await this.#desk.end(task.id, { status: shown, error: errorDetails });
    } else this.wake(task.id);
  }

  /** Looks at the task now. */
  wake(id: string): void {
    const running = this.#runs.get(id);
    // A waiting run is replaced so that the look happens now. A run in the middle of its work
    // stays, or two would follow one task.
    if (this.#isDisposed || (running && !running.isWaiting)) return;
    running?.stop();
    const run = new TaskRun(this.#desk, id);
    this.#runs.set(id, run);
    void run.follow().finally(() => {
      // A stopped run may end after wake has put a newer one under the same id; without the
      // comparison it would remove that one.
      if (this.#runs.get(id) === run) this.#runs.delete(id);
    });
  }

  /** Stops following the task; its record stays as it is. */
  abort(id: string): void {
    this.#runs.get(id)?.stop();
    this.#runs.delete(id);
  }

  dispose(): void {
    this.#isDisposed = true;
    for (const id of [...this.#runs.keys()]) this.abort(id);
  }

  /** Asks the service once more for a result that exists already. Nothing is generated. */
  async retryResult(id: string): Promise<void> {
    const task = this.#desk.find(id);
    // Comes before the checks below: during the first call the status may already be pending, and
    // a second call would then fail instead of being ignored.
    if (this.#retrying.has(id)) return;
    const isAllowed =
      !this.#isDisposed &&
      task &&
      isRefetchable(task) &&
      OPEN_TO_RETRY.includes(task.status) &&
      !this.#desk.isEnding(id) &&
      OPEN_TO_RETRY.includes(shownTask(this.#desk.services, task)?.status ?? "");
    if (!isAllowed) throw unavailable();
    this.#retrying.add(id);
    try {
      await this.#reopen(task);
    } finally {
      this.#retrying.delete(id);
    }
    this.wake(id);
  }

  /**
   * Makes an ended record pending again, with a fresh deadline. It throws when the record can't be
   * kept, and leaves waking the task to the caller.
   */
  async #reopen(task: RemoteMediaTask): Promise<void> {
    const { records, getAdapter } = this.#desk.services;
    const { id, adapterId, status } = task;
    const adapter = getAdapter(adapterId);
    const { now } = this.#desk;
    // The old run must not go on working while its record is being reopened.
    this.abort(id);
    // With submittedAt at 5000 and a clock that now says 4000, queryRetryStartedAt becomes 5000.
    const patch = {
      status: "pending" as const,
      error: undefined,
      phase: undefined,
      progress: undefined,
      deadlineAt: freshDeadline(now, task),
      // A clock that was set back since doesn't make the record look wrong.
      queryRetryStartedAt: Math.max(now, task.submittedAt),
      recoveryRequested: adapter?.execution === "remote_task" && adapter.recover !== undefined,
      recoveryPhase: "fetching" as const,
    };
    const when = (current: RemoteMediaTask) => current.status === status;
    // A failed write and a status that has changed meanwhile look the same here: nothing is kept,
    // and the retry is refused.
    const [kept] = await records
      .getState()
      .persistTaskPatches([{ id, patch, when }])
      .catch(() => []);
    if (!kept) throw unavailable();
    await commitTaskState(this.#desk.services, kept).catch(() => undefined);
  }

  /** Sends a request whose outcome is unknown once more, with its key and body: the service knows it if it has it. */
  async retrySubmission(id: string): Promise<void> {
    const task = this.#desk.find(id);
    const send = this.#desk.sendAgain.get(id);
    if (this.#isDisposed) throw unavailable();
    if (this.#desk.submitting.has(id)) return;
    if (!send || !task?.idempotencyKey || task.status !== "submission_unknown" || this.#desk.isEnding(id)) {
      throw new RequestError(translate("canvas.remoteTask.submissionUnknown"));
    }
    const patch = { status: "submitting", error: undefined, deadlineAt: freshDeadline(this.#desk.now, task) } as const;
    const when = ({ status }: RemoteMediaTask) => status === "submission_unknown";
    // No await lies between the checks above and this line, so a second call can't pass them in
    // between.
    const stop = this.#desk.openSubmission(id);
    let kept: RemoteMediaTask | undefined;
    try {
      [kept] = await this.#desk.services.records.getState().persistTaskPatches([{ id, patch, when }]);
    } finally {
      // Also runs when persisting throws. Once the record is kept, the submission stays open and
      // its stop goes on to submitTask.
      if (!kept) this.#desk.closeSubmission(id, stop);
    }
    if (!kept) return;
    await commitTaskState(this.#desk.services, kept).catch(() => undefined);
    void submitTask(this.#desk, kept, send, stop).then(() => this.wake(id));
  }

  /** Brings nodes in line with the records. What can't be written now is tried again, and keeps nothing else waiting. */
  async repair(): Promise<void> {
    const { projects, records } = this.#desk.services;
    const { tasks } = records.getState();
    for (const canvas of projects.getState().projects.flatMap((project) => project.canvases)) {
      const strays = this.#strays.find(canvas, tasks);
      // Caught for each canvas, so one that can't be written doesn't keep the loop from the next.
      await this.#settle(strays).catch((error: unknown) => {
        console.error(`[remote-media-task] durable runner transition failed: ${messageOf(error)}`);
        this.#strays.forget(canvas, strays);
        this.#repairLater();
      });
    }
  }

  #repairLater(): void {
    // Three canvases failing in one pass still lead to a single repair, 15 seconds later.
    if (this.#isRepairDue) return;
    this.#isRepairDue = true;
    this.#desk.services.clock.after(REPAIR_RETRY_MS, () => {
      // Cleared before the repair runs, so that a repair which fails again can schedule the next.
      this.#isRepairDue = false;
      if (!this.#isDisposed) void this.repair();
    });
  }

  async #settle({ ended, undelivered }: Strays): Promise<void> {
    const states = ended.filter(({ id }) => !this.#desk.isEnding(id));
    if (states.length > 0) await commitTaskStates(this.#desk.services, states);
    // A reopen that throws leaves the rest of this canvas to the next repair.
    for (const task of undelivered) {
      await this.#reopen(task);
      this.wake(task.id);
    }
  }
}
