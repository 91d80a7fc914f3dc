/*
 * Simulates the surroundings of a page so that a whole day of generations runs in moments and can
 * be repeated from a seed. PlayedWorld holds what outlives a page: the clock, the disk, the stored
 * media and the jobs of the services. openPage builds the real stores, desk and runner on top of
 * it and ties them to one AbortController. Orders go from generate through the adapter's submit to
 * a job, and the runner's queries and the store function bring its result back. Time moves only
 * when a test calls pass or sleep, so nothing with a timer goes on by itself.
 */
import type { KeyValueStore } from "../../lib/storage/database.ts";
import { createProjectStore } from "../../project/store/project-store.ts";
import { CANVAS_STORE_KEY } from "../../project/store/storage-keys.ts";
import type { CanvasNode, Project } from "../../types/canvas.ts";
import type { MediaAdapter, MediaModality, RemoteMediaAdapter } from "../adapters/contract.ts";
import { normalizeChannel } from "../config/channels.ts";
import { DEFAULT_AI_CONFIG } from "../config/defaults.ts";
import type { Clock } from "../shared/clock.ts";
import { TemporaryDeliveryError } from "./errors.ts";
import { RemoteMediaTaskRunner } from "./runner.ts";
import type { StoreTaskResult } from "./services.ts";
import { startGeneration } from "./start.ts";
import { TaskDesk } from "./task-desk.ts";
import { createTaskStore } from "./task-store.ts";

export const MINUTE = 60_000;

/** There only in Node, where a day is played. */
declare const setImmediate: (action: () => void) => void;

/** Time that passes as fast as the work is done. */
export class PlayedClock implements Clock {
  #time = Date.UTC(2030, 0, 1);
  #timers = new Set<{ time: number; action: () => void }>();

  now(): number {
    return this.#time;
  }

  /**
   * A negative delay counts as zero. The returned function cancels the timer and does nothing once
   * it has fired.
   */
  after(ms: number, action: () => void): () => void {
    const timer = { time: this.#time + Math.max(0, ms), action };
    this.#timers.add(timer);
    return () => this.#timers.delete(timer);
  }

  /** The machine sleeps: its timers stand still meanwhile. */
  sleep(ms: number): void {
    this.#time += ms;
    // Moving the timers along keeps their remaining time: one due in 5 minutes is still due in 5
    // after an hour's sleep, though now() is an hour later.
    for (const timer of this.#timers) timer.time += ms;
  }

  /**
   * Fires the timers due within the span in order of time, including those set along the way, and
   * then stands at its end even if none was due.
   */
  async pass(ms: number): Promise<void> {
    const end = this.#time + ms;
    for (;;) {
      // All promises that wait for no timer are through when this one is.
      await new Promise((resolve) => setImmediate(() => resolve(undefined)));
      let next: { time: number; action: () => void } | undefined;
      // Among timers of the same time the one added first wins, since a Set keeps its order and
      // the comparison is strict.
      for (const timer of this.#timers) if (timer.time <= end && timer.time < (next?.time ?? Infinity)) next = timer;
      if (!next) break;
      this.#timers.delete(next);
      // The clock is set before the action runs, so the action sees its own due time and counts
      // new delays from there.
      this.#time = next.time;
      next.action();
    }
    this.#time = end;
  }
}

/** Numbers that look random and come again with their seed. */
export function randomFrom(seed: number): () => number {
  let state = seed >>> 0;
  return () => {
    state = (state + 0x6d2b79f5) >>> 0;
    // Math.imul keeps the low 32 bits of a product, which plain multiplication would lose to
    // rounding.
    let mixed = Math.imul(state ^ (state >>> 15), state | 1);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);
    // The shift by zero makes the number unsigned, so the result lies from 0 up to but not
    // including 1.
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

/**
 * Adapter id, modality, provider and model name. The id also serves as the channel's id, so
 * generate can address a model as id::name.
 */
const REMOTE = [
  ["fal.image", "image", "fal", "fal-ai/flux-2-pro"],
  ["fal.video", "video", "fal", "fal-ai/veo3.1"],
  ["autodl.video", "video", "autodl", "minimax_h3_b99_001"],
  ["minimax.video", "video", "minimax-cn", "hailuo-02"],
  ["zhipu.image", "image", "zhipu", "own-picture"],
  ["zhipu.video", "video", "zhipu", "own-film"],
  ["openai.video", "video", "custom", "sora-2"],
  ["hiapi.image", "image", "hiapi", "own-picture"],
  ["hiapi.video", "video", "hiapi", "own-film"],
  ["hiapi.speech", "speech", "hiapi", "own-voice"],
] as const satisfies [string, MediaModality, string, string][];

/**
 * Rows repeat after ten: index 13 takes row 3, a video, and index 9 is speech, which is called
 * audio as a capability.
 */
export const capabilityAt = (index: number) => {
  const [, modality] = REMOTE[index % REMOTE.length] ?? REMOTE[0];
  return modality === "speech" ? "audio" : modality;
};

const CONFIG = {
  ...DEFAULT_AI_CONFIG,
  channels: REMOTE.map(([id, modality, provider, name]) =>
    normalizeChannel({
      id,
      provider,
      baseUrl: "https://service.test",
      apiKey: "key",
      models: [{ name, capability: modality === "speech" ? "audio" : modality }],
    }),
  ),
};

export interface Job {
  id: string;
  nodeId: string;
  key: string | undefined;
  readyAt: number;
  /**
   * A stalled job answers as pending for ever, so the page has to give it up by itself.
   */
  outcome: "done" | "failed" | "stalled";
}

interface Blob {
  jobId: string;
  isKept: boolean;
}

const networkError = () => Object.assign(new Error("Network Error"), { code: "ERR_NETWORK" });
const httpError = (status: number) => Object.assign(new Error(`HTTP ${status}`), { status });

/** The world around the page: services, a disk and a place for media, which fail as often as they are told to. */
export class PlayedWorld {
  readonly clock = new PlayedClock();
  readonly disk = new Map<string, string>();
  readonly blobs = new Map<string, Blob>();
  readonly jobs = new Map<string, Job>();
  /**
   * Holds every attempt, also those that failed, so a test can see what was sent twice.
   */
  readonly submissions: { nodeId: string; key: string | undefined }[] = [];
  /**
   * Multiplies the probabilities given to fails: 1 leaves them as they are, 0 turns those faults
   * off.
   */
  faults = 1;
  diskIsFull = false;
  isOffline = false;
  /** In bytes; nothing as long as nobody tells. Results need a hundred megabytes. */
  room: number | undefined;
  /**
   * All draws share this one sequence, so an added or moved draw changes everything that follows
   * for a given seed.
   */
  readonly #random: () => number;

  constructor(seed: number, projects: Project[]) {
    this.#random = randomFrom(seed);
    this.disk.set(CANVAS_STORE_KEY, JSON.stringify({ state: { projects }, version: 0, persistenceRevision: 1 }));
  }

  chance(probability: number): boolean {
    return this.#random() < probability;
  }

  between(low: number, high: number): number {
    return low + this.#random() * (high - low);
  }

  fails(probability: number): boolean {
    return this.chance(probability * this.faults);
  }

  #accept(nodeId: string, key: string | undefined): Job {
    // A repeated key gets the job it made before, whereas a submission without a key makes a new
    // one each time.
    const known = key && [...this.jobs.values()].find((job) => job.key === key);
    if (known) return known;
    // 85 in 100 jobs succeed; the rest is split evenly, 7.5 failed and 7.5 stalled.
    const outcome = this.chance(0.85) ? "done" : this.chance(0.5) ? "failed" : "stalled";
    const readyAt = this.clock.now() + this.between(0, 4 * MINUTE);
    const job: Job = { id: `job-${this.jobs.size}`, nodeId, key, readyAt, outcome };
    this.jobs.set(job.id, job);
    return job;
  }

  adapter(id: string, modality: MediaModality): RemoteMediaAdapter {
    const isIdempotent = id.startsWith("hiapi.");
    return {
      id,
      version: 1,
      modality,
      execution: "remote_task",
      idempotentSubmit: isIdempotent,
      submit: async ({ prompt, idempotencyKey }) => {
        this.submissions.push({ nodeId: prompt, key: idempotencyKey });
        // These three faults come before the job is accepted, so nothing was made and nothing has
        // to be paid.
        if (this.fails(0.05)) throw networkError();
        if (this.fails(0.03)) throw httpError(400);
        if (this.fails(0.03)) throw httpError(503);
        const job = this.#accept(prompt, idempotencyKey);
        // The job exists already, and a repeat with the same key will be given its id.
        if (isIdempotent && this.fails(0.05)) {
          throw Object.assign(new Error("busy"), { idempotencyPending: true, retryAfterMs: 2_000 });
        }
        // The job was accepted but its id is lost on the way. Without a key, submitting again
        // would make a second job.
        if (this.fails(0.05)) throw new Error("The request failed", { cause: networkError() });
        return { taskId: job.id };
      },
      query: async ({ taskId }) => {
        if (this.fails(0.1)) throw networkError();
        if (this.fails(0.05)) throw new Error("Too busy", { cause: httpError(this.chance(0.5) ? 429 : 502) });
        const job = this.jobs.get(taskId);
        if (!job) return { status: "failed", error: "unknown task" };
        if (job.outcome === "stalled" || this.clock.now() < job.readyAt) return { status: "pending", phase: "running" };
        if (job.outcome === "failed") return { status: "failed", error: "refused" };
        // The job's id stands in for the media source, and store reads it back to link the stored
        // file with its job.
        if (modality === "image") return { status: "succeeded", result: { kind: "image", sources: [job.id] } };
        const kind = modality === "video" ? "video" : "audio";
        return { status: "succeeded", result: { kind, source: job.id, mimeType: `${kind}/x` } };
      },
    };
  }

  texts(): KeyValueStore<string> {
    const act = async <T>(action: () => T): Promise<T> => {
      // A full disk fails reads and removals as well as writes, and the action isn't run at all.
      if (this.diskIsFull || this.fails(0.03)) throw new Error("disk");
      return action();
    };
    return {
      get: (key) => act(() => this.disk.get(key)),
      set: (key, text) => act(() => void this.disk.set(key, text)),
      remove: (key) => act(() => void this.disk.delete(key)),
      keys: () => act(() => [...this.disk.keys()]),
    };
  }

  store: StoreTaskResult = async (task, result, findPlace, context) => {
    if (this.fails(0.1)) throw new TemporaryDeliveryError(networkError());
    // An unknown room counts as endless.
    if (this.fails(0.1) || (this.room ?? Infinity) < 100_000_000) {
      throw new TemporaryDeliveryError(new DOMException("no room", "QuotaExceededError"));
    }
    // Nothing is stored when the place is gone or the task is no longer active.
    if (!findPlace() || !context.isActive()) return undefined;
    const jobId = String(result.kind === "image" ? result.sources[0] : result.source);
    const storageKey = `${task.capability}:${this.blobs.size}-${jobId}`;
    // Until keep is called the file counts as belonging to nobody, and a clean-up may remove it if
    // no project mentions it.
    const blob: Blob = { jobId, isKept: false };
    this.blobs.set(storageKey, blob);
    const media = { url: `blob:${storageKey}`, storageKey, bytes: 1, mimeType: "x/y", width: 1, height: 1 };
    return {
      media,
      keep: () => {
        blob.isKept = true;
      },
      discard: async () => void this.blobs.delete(storageKey),
    };
  };
}

/** What belongs to a page that was closed, or killed, never goes on. */
function tiedTo<T extends object>(life: AbortSignal, given: T): T {
  return new Proxy(given, {
    get(target, name, receiver) {
      const value: unknown = Reflect.get(target, name, receiver);
      if (typeof value !== "function") return value;
      return (...input: unknown[]) => {
        if (life.aborted) return new Promise(() => {});
        // Called on the target and not on the proxy, so a method reaches its own object directly.
        const answer: unknown = value.apply(target, input);
        if (!(answer instanceof Promise)) return answer;
        return new Promise((resolve, reject) => {
          answer.then(
            (result) => life.aborted || resolve(result),
            (error) => life.aborted || reject(error),
          );
        });
      };
    },
  });
}

/** The page with its stores and its runner, from its start to its end. */
export async function openPage(world: PlayedWorld) {
  const life = new AbortController();
  const { signal } = life;
  const texts = tiedTo(signal, world.texts());
  const { useStore: projects, keeper } = createProjectStore({ texts });
  // Reading may hit a disk fault, so it is repeated until it succeeds.
  while (projects.getState().hydrationStatus !== "success") await keeper.hydrate();
  const records = createTaskStore(texts, () => world.clock.now());
  while (!records.getState().hydrated)
    await records
      .getState()
      .flush()
      .catch(() => undefined);
  const adapters = new Map<string, MediaAdapter>(
    REMOTE.map(([id, modality]) => [id, tiedTo(signal, world.adapter(id, modality))]),
  );
  const clock: Clock = {
    now: () => world.clock.now(),
    // Timers of a closed page stay in the world's clock, but their action no longer runs.
    after: (ms, action) => world.clock.after(ms, () => signal.aborted || action()),
  };
  const desk = new TaskDesk(
    {
      clock,
      isOffline: () => world.isOffline,
      freeSpace: async () => world.room,
      tellOfNoRoom: () => {},
      forgetNoRoom: () => {},
      records,
      projects,
      config: () => CONFIG,
      getAdapter: (id) => adapters.get(id ?? ""),
      // The store is looked up at each call, so a test may replace world.store while the page is
      // open.
      storeResult: (...input) => tiedTo(signal, { store: world.store }).store(...input),
    },
    signal,
  );
  const runner = new RemoteMediaTaskRunner(desk);
  // Not awaited, because the runner may wait for timers that fire only when the test lets time
  // pass.
  void runner.start();
  return {
    desk,
    runner,
    projects,
    records,
    async generate(index: number, canvasId: string, node: CanvasNode) {
      const [id, , , model] = REMOTE[index % REMOTE.length] ?? REMOTE[0];
      const target = { projectId: "first", canvasId, nodeId: node.id, itemId: node.metadata.images?.[0]?.id };
      const config = { ...CONFIG, model: `${id}::${model}` };
      // The node's id is sent as the prompt, which is how the world knows whose job it is.
      const task = await startGeneration(desk, { config, capability: capabilityAt(index), target, prompt: node.id });
      runner.wake(task.id);
    },
    close() {
      runner.dispose();
      life.abort();
    },
  };
}
export type PlayedPage = Awaited<ReturnType<typeof openPage>>;
