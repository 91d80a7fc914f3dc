import type { Project } from "../../types/canvas.ts";

/** First the text of each project that isn't there yet, then the order in which they make up the main text. */
export type WriteRequest =
  | { key: number; text: string }
  | { order: number[]; revision: number }
  /** Wants the bytes of what was written last, or nothing. */
  | { answer: MessagePort };
export interface WriteAnswer {
  revision: number;
  error?: string;
}

/** How long the page may be held before other work gets its turn. */
const SLICE_MS = 8;
const nextTurn = () => new Promise<void>((resolve) => setTimeout(resolve));

/**
 * Writes the main text in a worker, so that storing a large one doesn't hold up the page. Only projects that
 * changed are turned into text here, a few at a time.
 */
export function workerWriter(startWorker: () => Worker) {
  let worker: Worker | undefined;
  let sent = new Map<Project, number>();
  let lastKey = 0;

  /** What is left in a worker that failed can't be known. */
  const stop = () => {
    worker?.terminate();
    worker = undefined;
    sent = new Map();
  };

  async function send(target: Worker, projects: readonly Project[]): Promise<number[]> {
    const keys = new Map<Project, number>();
    let sliceEnd = performance.now() + SLICE_MS;
    for (const project of projects) {
      let key = sent.get(project);
      if (key === undefined) {
        key = ++lastKey;
        target.postMessage({ key, text: JSON.stringify(project) } satisfies WriteRequest);
      }
      keys.set(project, key);
      if (performance.now() < sliceEnd) continue;
      await nextTurn();
      sliceEnd = performance.now() + SLICE_MS;
    }
    sent = keys;
    return projects.map((project) => keys.get(project) ?? 0);
  }

  async function write(projects: Project[], revision: number): Promise<void> {
    worker ??= startWorker();
    const target = worker;
    const answered = new Promise<void>((resolve, reject) => {
      target.onmessage = ({ data }: MessageEvent<WriteAnswer>) => {
        if (data.error === undefined) resolve();
        else reject(new Error(data.error));
      };
      target.onerror = (event) => reject(new Error(event.message || "The writing worker failed"));
    });
    try {
      // A failure while the texts are still being sent is met below.
      answered.catch(() => undefined);
      const order = await send(target, projects);
      target.postMessage({ order, revision } satisfies WriteRequest);
      await answered;
    } catch (error) {
      stop();
      throw error;
    }
  }

  return {
    write,
    lastWritten: async () =>
      worker &&
      new Promise<Uint8Array | undefined>((resolve) => {
        const { port1, port2 } = new MessageChannel();
        port1.onmessage = ({ data }: MessageEvent<Uint8Array | undefined>) => {
          port1.close();
          resolve(data);
        };
        worker?.postMessage({ answer: port2 } satisfies WriteRequest, [port2]);
      }),
  };
}
