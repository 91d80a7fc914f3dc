import type { Readable, Writable } from "node:stream";

type Params = Record<string, unknown>;

/** One conversation with the browser: with the browser as a whole, or with one of its pages. */
export interface DevtoolsSession {
  send<Result = unknown>(method: string, params?: Params): Promise<Result>;
  on<Event>(method: string, listener: (event: Event) => void): void;
}

export interface Devtools extends DevtoolsSession {
  session(id: string): DevtoolsSession;
  /** The session's page is gone: what waits for it fails. */
  drop(id: string): void;
  closed: Promise<void>;
}

interface Message {
  id?: number;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { message: string };
  sessionId?: string;
}

/** Speaks to the browser over its debugging pipe: JSON texts, each ended by a zero byte. */
export function connectDevtools(output: Writable, input: Readable): Devtools {
  const calls = new Map<number, { session: string; resolve(value: unknown): void; reject(error: Error): void }>();
  const listeners = new Map<string, ((event: never) => void)[]>();
  let last = 0;
  let over = false;

  function receive({ id, method, params, result, error, sessionId = "" }: Message) {
    const call = id === undefined ? undefined : calls.get(id);
    if (id !== undefined) calls.delete(id);
    if (error) call?.reject(new Error(error.message));
    else if (call) call.resolve(result);
    else for (const listener of listeners.get(`${sessionId} ${method}`) ?? []) listener(params as never);
  }

  function fail(isOver: (session: string) => boolean) {
    for (const [id, call] of calls) {
      if (!isOver(call.session)) continue;
      calls.delete(id);
      call.reject(new Error("The browser has closed"));
    }
  }

  const session = (id: string): DevtoolsSession => ({
    send: <Result>(method: string, params: Params = {}) =>
      new Promise<Result>((resolve, reject) => {
        if (over) throw new Error("The browser has closed");
        last += 1;
        calls.set(last, { session: id, resolve: resolve as (value: unknown) => void, reject });
        output.write(`${JSON.stringify({ id: last, method, params, sessionId: id || undefined })}\0`);
      }),
    on(method, listener) {
      const key = `${id} ${method}`;
      listeners.set(key, [...(listeners.get(key) ?? []), listener]);
    },
  });

  const closed = new Promise<void>((resolve) => {
    const end = () => {
      over = true;
      fail(() => true);
      resolve();
    };
    input.once("close", end).once("error", end);
    output.once("error", end);
  });
  readTexts(input, (text) => receive(JSON.parse(text)));

  return {
    ...session(""),
    session,
    drop(id) {
      fail((other) => other === id);
      for (const key of listeners.keys()) if (key.startsWith(`${id} `)) listeners.delete(key);
    },
    closed,
  };
}

const [QUOTE, BACKSLASH, U] = Buffer.from('"\\u');
const LONGEST_TEXT = 1_000_000;

/**
 * Leaves out the end of long texts inside the messages. With each request that it pauses the browser sends the whole
 * body, of a film too, which nobody here reads.
 */
function createShortener(): (data: Buffer) => Buffer {
  /** In characters, -1 between two texts. */
  let length = -1;
  /** How many more bytes may belong to an escaped character. */
  let escaped = 0;
  return (data) => {
    let end = 0;
    for (let at = 0; at < data.length; at += 1) {
      const byte = data[at] as number;
      if (escaped > 0) escaped = escaped === 5 && byte !== U ? 0 : escaped - 1;
      else {
        if (length >= 0) length += 1;
        if (byte === BACKSLASH) escaped = 5;
        else if (byte === QUOTE) length = length < 0 ? 0 : -1;
      }
      if (length > LONGEST_TEXT) continue;
      data[end] = byte;
      end += 1;
    }
    return data.subarray(0, end);
  };
}

function readTexts(input: Readable, receive: (text: string) => void): void {
  const shorten = createShortener();
  let parts: Buffer[] = [];
  input.on("data", (data: Buffer) => {
    let rest = shorten(data);
    for (let end = rest.indexOf(0); end >= 0; end = rest.indexOf(0)) {
      parts.push(rest.subarray(0, end));
      const text = Buffer.concat(parts).toString();
      parts = [];
      rest = rest.subarray(end + 1);
      receive(text);
    }
    // Even an empty part would keep all that was read with it.
    if (rest.length > 0) parts.push(rest);
  });
}
