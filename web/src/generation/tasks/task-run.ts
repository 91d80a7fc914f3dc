import { assertNever } from "../../lib/assert-never.ts";
import { messageOf } from "../../lib/message-of.ts";
import { raceAbort } from "../../lib/race-abort.ts";
import { collectMediaStorageKeys, readStorageReferences } from "../../project/media/storage-references.ts";
import type { RemoteMediaTask, RemoteTaskRunContext } from "../../types/remote-task.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import type { GenerationResult, RemoteQueryResult } from "../adapters/contract.ts";
import { atTime, pause } from "../shared/clock.ts";
import { RequestError } from "../shared/errors.ts";
import { MANAGED_CHANNEL } from "../sources/managed-catalog.ts";
import { commitTaskState, deliverResult } from "./canvas-delivery.ts";
import {
  formatGenerationError,
  isGoneThere,
  isNetworkFailure,
  isRetryableStatus,
  isSignedOut,
  isUnknownThere,
  TemporaryDeliveryError,
  wasHeldBack,
} from "./errors.ts";
import { isAskedAgain, isKeptThere } from "./node-task.ts";
import { freshDeadline, NODE_GONE, type TaskPatch } from "./record.ts";
import { RoomForResult } from "./room-for-result.ts";
import { backoff, REMOTE_TASK_BACKOFF_MS } from "./submission.ts";
import type { TaskDesk } from "./task-desk.ts";
import { prepareQuery, type TaskQuery } from "./task-query.ts";

export const POLL_INTERVAL_MS = 15_000;
/** A connection can die without a word, when the machine changes its network. */
const ANSWER_TIMEOUT_MS = 2 * 60_000;

/** How long to wait until the next look at the task; nothing when there is nothing left to do. */
type Next = number | undefined;

/**
 * Without a look for so long the machine has slept, or the program was closed. A task that is followed is looked at
 * every half a minute at least, though the timers of a hidden page come up to a minute late.
 */
const OVERSLEPT_MS = 2 * 60_000;
/** What is asked for after its time is asked for again while nobody answers: after that many looks nobody will. */
const LATE_LOOKS = 20;

/**
 * Follows one task until it ends. A run that was stopped changes nothing any more: whatever still comes back to it
 * is dropped.
 */
export class TaskRun {
  readonly #desk: TaskDesk;
  readonly #id: string;
  readonly #stop = new AbortController();
  readonly #room: RoomForResult;
  #failures = 0;
  #lateLooks = 0;
  /** When the task was last known to be in its time. */
  #followedAt = Number.NEGATIVE_INFINITY;
  #isWaiting = false;

  constructor(desk: TaskDesk, id: string) {
    this.#desk = desk;
    this.#id = id;
    this.#room = new RoomForResult(desk.services);
  }

  /** Between two looks at the task, when a new run may take over at once. */
  get isWaiting(): boolean {
    return this.#isWaiting;
  }

  stop(): void {
    this.#stop.abort(new DOMException("Remote media task stopped", "AbortError"));
  }

  async follow(): Promise<void> {
    await this.#follow();
    this.#desk.services.forgetNoRoom(this);
  }

  async #follow(): Promise<void> {
    const { signal } = this.#stop;
    // What was kept before this run may not be seen yet.
    await this.#tell({});
    while (!signal.aborted) {
      const delay = await this.#step().catch((error: unknown) => this.#survive(error));
      const task = this.#desk.findActive(this.#id);
      if (delay === undefined || !task || signal.aborted) return;
      if (this.#desk.now < task.deadlineAt) this.#followedAt = this.#desk.now;
      this.#isWaiting = true;
      await pause(this.#desk.services.clock, this.#untilNext(task, delay), signal);
      this.#isWaiting = false;
    }
  }

  #untilNext({ deadlineAt }: RemoteMediaTask, delay: number): number {
    const left = deadlineAt - this.#desk.now;
    return left > 0 ? Math.min(delay, left) : delay;
  }

  /** What can't be written now is found out again at the next look. */
  #survive(error: unknown): Next {
    if (this.#stop.signal.aborted) return undefined;
    console.error(`[remote-media-task] task ${this.#id} transition failed: ${messageOf(error)}`);
    return this.#failLater();
  }

  #failLater(): number {
    this.#failures += 1;
    return backoff(this.#failures - 1);
  }

  /** A film that has found no room isn't held for hours: it is fetched again, in a time of its own. */
  async #goOnWithRoom(): Promise<void> {
    await this.#room.more(this.#stop.signal);
    const task = this.#desk.findActive(this.#id);
    if (!task) return;
    this.#desk.services.records.getState().noteTask(this.#id, { deadlineAt: freshDeadline(this.#desk.now, task) });
  }

  async #step(): Promise<Next> {
    if (this.#room.isMissing) await this.#goOnWithRoom();
    if (this.#stop.signal.aborted) return undefined;
    const { submitting, services, now } = this.#desk;
    const task = this.#desk.findActive(this.#id);
    if (!task || this.#desk.isEnding(task.id)) return undefined;
    if (!task.remoteTaskId) {
      if (submitting.has(task.id)) return undefined;
      return this.#end(this.#desk.unknownSubmission(task.id));
    }
    if (now >= task.deadlineAt) {
      if (this.#isOver(task)) return this.#end({ status: "timed_out" });
      // A machine that has just woken up has no network yet.
      if (!services.isOffline()) this.#lateLooks += 1;
    }
    const query = prepareQuery(services, task, task.remoteTaskId);
    if (typeof query === "function") return this.#ask(task, query);
    await this.#show({ status: "waiting_configuration", error: query.error });
    return POLL_INTERVAL_MS;
  }

  /**
   * Whether a task whose time is over ends without another look. One that nobody has followed up to there may be
   * ready, and a result that its service doesn't keep is gone soon.
   */
  #isOver(task: RemoteMediaTask): boolean {
    const wasFollowed = this.#desk.now - this.#followedAt < OVERSLEPT_MS;
    return (isKeptThere(task) && wasFollowed) || this.#lateLooks === LATE_LOOKS;
  }

  async #end(end: Parameters<TaskDesk["end"]>[1]): Promise<undefined> {
    await this.#desk.end(this.#id, end);
  }

  /** First kept, then seen. A node that is away for now may come back, with an undo or a move. */
  async #show(patch: TaskPatch): Promise<void> {
    const before = this.#desk.findActive(this.#id);
    const fields = Object.keys(patch) as (keyof TaskPatch)[];
    const isNew = fields.some((field) => before?.[field] !== patch[field]);
    const task = isNew ? await this.#desk.update(this.#id, patch) : before;
    if (task && !this.#stop.signal.aborted) await commitTaskState(this.#desk.services, task);
  }

  /** Works until the deadline, or until the run is stopped; then the signal is aborted. */
  async #within<T>(deadlineAt: number, work: (signal: AbortSignal) => Promise<T>): Promise<T> {
    const over = new AbortController();
    const cancel = atTime(this.#desk.services.clock, deadlineAt, () =>
      over.abort(new DOMException("Remote media task timed out", "TimeoutError")),
    );
    try {
      return await work(AbortSignal.any([this.#stop.signal, over.signal]));
    } finally {
      cancel();
    }
  }

  /** A service's answer is waited for until it begins to send the result; the user's own script takes its time. */
  async #answer({ adapterId }: RemoteMediaTask, query: TaskQuery, signal: AbortSignal): Promise<RemoteQueryResult> {
    const silence = new AbortController();
    const lost = () => silence.abort(new RequestError(translate("apiErrors.requestFailed"), { code: "ETIMEDOUT" }));
    const hear = adapterId ? this.#desk.services.clock.after(ANSWER_TIMEOUT_MS, lost) : () => {};
    const either = AbortSignal.any([signal, silence.signal]);
    const onPhase = (phase: TaskPatch["phase"]) => {
      hear();
      return this.#tell({ phase, recoveryPhase: undefined });
    };
    try {
      return await raceAbort(query(either, onPhase), either);
    } finally {
      hear();
    }
  }

  #ask(task: RemoteMediaTask, query: TaskQuery): Promise<Next> {
    this.#desk.services.records.getState().noteTask(task.id, { lastPolledAt: this.#desk.now });
    const isLate = this.#desk.now >= task.deadlineAt;
    const until = isLate ? freshDeadline(this.#desk.now, task) : task.deadlineAt;
    return this.#within(until, async (signal) => {
      let answer: RemoteQueryResult;
      try {
        answer = await this.#answer(task, query, signal);
      } catch (error) {
        return signal.aborted ? this.#cutOff(until) : this.#fail(task, error);
      }
      return this.#take(task, answer, isLate);
    });
  }

  /** Its time was over in the middle of something. Whoever has slept over that looks again. */
  #cutOff(until: number): Next | Promise<Next> {
    if (this.#stop.signal.aborted) return undefined;
    if (this.#room.isMissing) return 0;
    if (this.#desk.now - until >= OVERSLEPT_MS) return this.#failLater();
    return this.#end({ status: "timed_out" });
  }

  async #fail(task: RemoteMediaTask, error: unknown): Promise<Next> {
    const text = formatGenerationError(error);
    if (isSignedOut(error)) {
      await this.#show({ status: "waiting_configuration", error: undefined });
      return POLL_INTERVAL_MS;
    }
    if (!isNetworkFailure(error) && !isRetryableStatus(error) && !wasHeldBack(error)) {
      // Once may be a mistake. Whoever has asked again in vain may have another one made.
      const hasNoResult = isAskedAgain(task) && isUnknownThere(error);
      return this.#end({ status: "failed", error: text, hasNoResult });
    }
    const delay = this.#failLater();
    await this.#show({ status: "waiting_network", error: text });
    return delay;
  }

  async #take(task: RemoteMediaTask, answer: RemoteQueryResult, isLate: boolean): Promise<Next> {
    switch (answer.status) {
      case "pending": {
        this.#failures = 0;
        if (isLate) return this.#end({ status: "timed_out" });
        const { phase, progress, recoveryPhase } = answer;
        const cleared = { error: undefined, recoveryRequested: undefined };
        await this.#show({ status: "pending", phase, progress, recoveryPhase, ...cleared });
        return POLL_INTERVAL_MS;
      }
      case "failed":
        return this.#end({
          status: "failed",
          error: formatGenerationError(answer.error),
          hasNoResult: answer.hasNoResult,
        });
      case "submission_unknown":
        return this.#end({ status: "submission_unknown", error: formatGenerationError(answer.error) });
      case "succeeded":
        return this.#deliver(task, answer.result);
      default:
        return assertNever(answer);
    }
  }

  #context(signal: AbortSignal): RemoteTaskRunContext {
    const { projects } = this.#desk.services;
    return {
      signal,
      isActive: () => !signal.aborted && this.#desk.findActive(this.#id) !== undefined,
      isStorageKeyReferenced(key) {
        const others = readStorageReferences();
        return !others || collectMediaStorageKeys([projects.getState().projects, others]).has(key);
      },
    };
  }

  /** A finished result gets its own time to arrive, however late it was finished. */
  #deliver(task: RemoteMediaTask, result: GenerationResult): Promise<Next> {
    const deadlineAt = Math.max(task.deadlineAt, freshDeadline(this.#desk.now, task));
    // The plan's results come with the answer itself.
    const phase = task.channelId === MANAGED_CHANNEL ? "saving" : "downloading";
    return this.#within(deadlineAt, async (signal) => {
      for (let attempt = 0; ; attempt += 1) {
        await this.#tell({ status: "pending", phase, error: undefined, deadlineAt });
        try {
          const answer = await deliverResult(this.#desk.services, task, result, this.#context(signal));
          const isGone = answer === "missing_target";
          return await this.#end(isGone ? { status: "interrupted", error: NODE_GONE } : { status: "succeeded" });
        } catch (error) {
          if (signal.aborted) return this.#cutOff(deadlineAt);
          if (await this.#room.wasTooLittle(error)) {
            this.#desk.services.tellOfNoRoom(this);
            await this.#tell({ status: "pending", phase: "saving", error: undefined });
            if (!isKeptThere(task)) {
              // Nobody may have it any more when it is asked for again.
              await this.#room.more(this.#stop.signal);
              return this.#stop.signal.aborted ? undefined : this.#deliver(task, result);
            }
            await this.#room.more(signal);
            if (signal.aborted) return this.#cutOff(deadlineAt);
            continue;
          }
          const text = formatGenerationError(error);
          const isPassing =
            error instanceof TemporaryDeliveryError && (error.isOutside || attempt < REMOTE_TASK_BACKOFF_MS.length);
          const hasNoResult = isAskedAgain(task) && isGoneThere(error);
          if (!isPassing) return this.#end({ status: "failed", error: text, hasNoResult });
          await this.#tell({ status: "waiting_network", error: text });
        }
        await pause(this.#desk.services.clock, backoff(attempt), signal);
        if (signal.aborted) return this.#cutOff(deadlineAt);
      }
    });
  }

  /** The result matters more than what is told of its way. */
  async #tell(patch: TaskPatch): Promise<void> {
    try {
      await this.#show(patch);
    } catch (error) {
      console.error(`[remote-media-task] task ${this.#id} intermediate persistence failed: ${messageOf(error)}`);
    }
  }
}
