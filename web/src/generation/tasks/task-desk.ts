import { messageOf } from "../../lib/message-of.ts";
import { isActiveRemoteStatus, type RemoteMediaTask, type RemoteMediaTaskStatus } from "../../types/remote-task.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { pause } from "../shared/clock.ts";
import { commitTaskState } from "./canvas-delivery.ts";
import { NODE_GONE, type TaskPatch } from "./record.ts";
import type { TaskServices } from "./services.ts";

const END_RETRY_MS = 3_000;

type EndStatus = Exclude<RemoteMediaTaskStatus, "submitting" | "pending" | "waiting_network" | "waiting_configuration">;
type End = Pick<TaskPatch, "error" | "remoteTaskId" | "hasNoResult" | "wasNeverTaken"> & { status: EndStatus };

/** Sends a request again exactly as it was sent first. */
export type SendAgain = (signal: AbortSignal) => Promise<{ taskId: string }>;

export const isActiveTask = ({ status }: Pick<RemoteMediaTask, "status">): boolean => isActiveRemoteStatus(status);

/** What is known of the tasks beyond their records. It is gone with the page. */
export class TaskDesk {
  readonly services: TaskServices;
  /** The submissions that are under way. */
  readonly submitting = new Map<string, AbortController>();
  /** Requests whose outcome is unknown and that may be sent again. */
  readonly sendAgain = new Map<string, SendAgain>();
  readonly #ending = new Set<string>();
  /** Aborted when the page is gone, which only tests outlive. */
  readonly life: AbortSignal;

  constructor(services: TaskServices, life: AbortSignal = new AbortController().signal) {
    this.services = services;
    this.life = life;
  }

  get now(): number {
    return this.services.clock.now();
  }

  find(id: string): RemoteMediaTask | undefined {
    return this.services.records.getState().tasks.find((task) => task.id === id);
  }

  findActive(id: string): RemoteMediaTask | undefined {
    const task = this.find(id);
    return task && isActiveTask(task) ? task : undefined;
  }

  /** Announces a submission before anything of it is done, so that a stop finds it from its first moment on. */
  openSubmission(id: string): AbortController {
    const stop = new AbortController();
    this.submitting.set(id, stop);
    return stop;
  }

  closeSubmission(id: string, stop: AbortController): void {
    if (this.submitting.get(id) === stop) this.submitting.delete(id);
  }

  /** Its end isn't kept yet: until then nothing else may happen to the task. */
  isEnding(id: string): boolean {
    return this.#ending.has(id);
  }

  /** How a submission ends of which nobody knows whether it arrived. By itself the status says that nothing can be done. */
  unknownSubmission(id: string): { status: "submission_unknown"; error: string | undefined } {
    const error = this.sendAgain.has(id) ? translate("canvas.remoteTask.submissionUnknownRetryable") : undefined;
    return { status: "submission_unknown", error };
  }

  /** Keeps a change of an active task; nothing when the task has ended meanwhile. */
  async update(id: string, patch: TaskPatch): Promise<RemoteMediaTask | undefined> {
    const changes = [{ id, patch, when: isActiveTask }];
    return (await this.services.records.getState().persistTaskPatches(changes))[0];
  }

  /**
   * Ends an active task: first its record, then its node. Both are tried until they are kept. A result whose node
   * is gone has nowhere to go: its task counts as interrupted, until the node comes back.
   */
  async end(id: string, end: End): Promise<void> {
    if (this.#ending.has(id)) return;
    this.#ending.add(id);
    try {
      let task = await this.#keepEnd(id, end, isActiveTask);
      if (task && (await this.#showEnd(task)) === "missing_target" && end.status !== "interrupted") {
        task = await this.#keepEnd(
          id,
          { status: "interrupted", error: NODE_GONE },
          ({ status }) => status === end.status,
        );
        if (task) await this.#showEnd(task);
      }
    } finally {
      this.#ending.delete(id);
    }
  }

  #keepEnd(id: string, end: End, when: (task: RemoteMediaTask) => boolean): Promise<RemoteMediaTask | undefined> {
    const patch: TaskPatch = {
      error: undefined,
      phase: undefined,
      recoveryRequested: undefined,
      recoveryPhase: undefined,
      ...(end.status === "succeeded" && { progress: 100 }),
      ...end,
      // An ended task is kept for a day from here.
      lastPolledAt: this.now,
    };
    return this.#insist(id, async () => {
      const { persistTaskPatches } = this.services.records.getState();
      return (await persistTaskPatches([{ id, patch, when }]))[0];
    });
  }

  #showEnd(task: RemoteMediaTask) {
    return this.#insist(task.id, () => commitTaskState(this.services, task));
  }

  async #insist<T>(id: string, action: () => Promise<T>): Promise<T | undefined> {
    while (!this.life.aborted) {
      try {
        return await action();
      } catch (error) {
        console.error(`[remote-media-task] task ${id} terminal persistence failed: ${messageOf(error)}`);
        if (this.findActive(id)) {
          this.services.records.getState().noteTask(id, { error: `任务终态保存失败：${messageOf(error)}` });
        }
        await pause(this.services.clock, END_RETRY_MS, this.life);
      }
    }
    return undefined;
  }
}
