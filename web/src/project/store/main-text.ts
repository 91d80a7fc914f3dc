import { nextTurn, SLICE_MS } from "../../lib/slices.ts";
import type { Canvas, Project } from "../../types/canvas.ts";

/** A part of the main text: itself, or the key of one that the worker has. */
export type TextPart = string | number;

/** First the texts that aren't there yet, then all parts in their order. */
export type WriteRequest =
  | { texts: [key: number, text: string][] }
  | { parts: TextPart[]; revision: number }
  /** Wants the bytes of what was written last, or nothing. */
  | { answer: MessagePort };
export interface WriteAnswer {
  revision: number;
  error?: string;
}

type Parts = Iterable<object | string>;

/** A record, of which some fields are large lists. */
function* recordParts(record: object, lists: Record<string, () => Parts>): Parts {
  let start = "{";
  for (const [name, value] of Object.entries(record)) {
    if (value === undefined) continue;
    yield `${start}${JSON.stringify(name)}:`;
    const list = Object.hasOwn(lists, name) && lists[name];
    if (list) yield* list();
    else yield JSON.stringify(value);
    start = ",";
  }
  yield "}";
}

function* listParts<T extends object>(list: readonly T[], partsOf: (one: T) => Parts = (one) => [one]): Parts {
  yield "[";
  for (const [index, one] of list.entries()) {
    if (index > 0) yield ",";
    yield* partsOf(one);
  }
  yield "]";
}

const canvasParts = (canvas: Canvas): Parts =>
  recordParts(canvas, { nodes: () => listParts(canvas.nodes), connections: () => listParts(canvas.connections) });
const projectParts = (project: Project): Parts =>
  recordParts(project, { canvases: () => listParts(project.canvases, canvasParts) });

/**
 * Writes the main text in a worker, so that storing a large one doesn't hold up the page. Only nodes and connections
 * that changed are turned into text here, a few at a time.
 */
export function workerWriter(startWorker: () => Worker) {
  let worker: Worker | undefined;
  let sent = new Map<object, number>();
  let lastKey = 0;
  /** Those who wait for an answer of the worker. */
  const asking = new Set<() => void>();

  /** What is left in a worker that failed can't be known. */
  const stop = () => {
    worker?.terminate();
    worker = undefined;
    sent = new Map();
    for (const giveUp of asking) giveUp();
  };

  async function send(target: Worker, projects: readonly Project[]): Promise<TextPart[]> {
    const keys = new Map<object, number>();
    const parts: TextPart[] = [];
    let texts: [number, string][] = [];
    let between = "";
    let sliceEnd = performance.now() + SLICE_MS;
    for (const part of listParts(projects, projectParts)) {
      if (typeof part === "string") between += part;
      else {
        let key = sent.get(part);
        if (key === undefined) {
          key = ++lastKey;
          texts.push([key, JSON.stringify(part)]);
        }
        keys.set(part, key);
        parts.push(between, key);
        between = "";
      }
      if (performance.now() < sliceEnd) continue;
      target.postMessage({ texts } satisfies WriteRequest);
      texts = [];
      await nextTurn();
      sliceEnd = performance.now() + SLICE_MS;
    }
    target.postMessage({ texts } satisfies WriteRequest);
    sent = keys;
    parts.push(between);
    return parts;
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
      const parts = await send(target, projects);
      target.postMessage({ parts, revision } satisfies WriteRequest);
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
        const end = (bytes?: Uint8Array) => {
          asking.delete(end);
          port1.close();
          resolve(bytes);
        };
        asking.add(end);
        port1.onmessage = ({ data }: MessageEvent<Uint8Array | undefined>) => end(data);
        worker?.postMessage({ answer: port2 } satisfies WriteRequest, [port2]);
      }),
  };
}
