import { assertNever } from "#lib/assert-never.ts";
import type { FrameFromPage, Told } from "./frames.ts";
import { type FromPage, HANDSHAKE, type ToPage } from "./messages.ts";
import type { BridgeEnvironment, BridgePort, BridgeTransport } from "./types.ts";
import { decode, encode, type Parcel } from "./wire.ts";

/** The shell puts this value around the script, so that it is known before any code of the page runs. */
declare const BRIDGE_ENVIRONMENT: BridgeEnvironment;

type Listener = (...args: never[]) => void;

/** The page's end of the connection. Calls made before it stands wait for it. */
export function connectToHost(): BridgeTransport {
  const calls = new Map<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }>();
  const pushes = createListeners<(...args: unknown[]) => void>();
  const requests = createListeners<(message: unknown, port: BridgePort) => void>();
  const early: FrameFromPage[] = [];
  let relay: MessagePort | null = null;
  let lastCall = 0;

  const post = (message: FromPage) => {
    // Only calls: all other messages keep their order, and parcels arrive when they can.
    const large: Parcel[] | undefined = message[0] === "call" ? [] : undefined;
    const { buffer } = encode(message, large);
    const frame = { frame: buffer, parcels: large?.map(lend) ?? [] };
    if (relay) handOver(relay, frame);
    else early.push(frame);
  };

  function receive(message: ToPage) {
    switch (message[0]) {
      case "result":
        calls.get(message[1])?.resolve(message[2]);
        calls.delete(message[1]);
        return;
      case "failure":
        calls.get(message[1])?.reject(new Error(message[2]));
        calls.delete(message[1]);
        return;
      case "push":
        pushes.call(message[1], ...message[2]);
        return;
      case "request": {
        const [, id, channel, value] = message;
        requests.call(channel, value, {
          postMessage: (answer) => post(["answer", id, answer]),
          close: () => post(["close", id]),
        });
        return;
      }
      default:
        assertNever(message);
    }
  }

  function failCall(id: number) {
    calls.get(id)?.reject(connectionLost());
    calls.delete(id);
  }

  /** The courier connects again by itself. What was under way may have been done or not: only the caller can tell. */
  function failCalls() {
    for (const id of [...calls.keys()]) failCall(id);
  }

  onRelay((port) => {
    relay = port;
    port.onmessage = function hear({ data, ports: [other] }: MessageEvent<Told>) {
      if (other) other.onmessage = hear;
      else if (typeof data === "number") failCall(data);
      else if (data) receive(decode(new Uint8Array(data.frame), data.parcels) as ToPage);
      else {
        failCalls();
        // Up to here the courier drops what the page sent: it has failed, and must not be done later.
        port.postMessage(null);
      }
    };
    for (const frame of early.splice(0)) handOver(port, frame);
  });

  return {
    environment: BRIDGE_ENVIRONMENT,
    invoke: (channel, ...args) =>
      new Promise((resolve, reject) => {
        const id = ++lastCall;
        post(["call", id, channel, args]);
        calls.set(id, { resolve, reject });
      }),
    send: (channel, ...args) => post(["send", channel, args]),
    on: pushes.add,
    onPortRequest: requests.add,
  };
}

const handOver = (port: MessagePort, message: FrameFromPage) =>
  port.postMessage(message, [message.frame, ...message.parcels]);

/**
 * Of bytes a copy: the page goes on with its own. A blob takes a way of its own to the thread that sends it, since the
 * browser keeps it for every thread on its way until that collects its memory, and the courier hardly ever does.
 */
function lend(parcel: Parcel): ArrayBuffer | MessagePort {
  if (!(parcel instanceof Blob)) return new Uint8Array(parcel).buffer;
  const { port1, port2 } = new MessageChannel();
  port1.postMessage(parcel);
  return port2;
}

/** Gives the page one object that it can neither change nor replace. */
export function exposeToPage(name: string, value: object): void {
  for (const part of Object.values(value)) if (typeof part === "object" && part !== null) Object.freeze(part);
  Object.defineProperty(window, name, { value: Object.freeze(value), enumerable: true });
}

const connectionLost = () =>
  Object.assign(new Error("The connection to the host was lost"), { code: "host_connection_lost" });

/** The first listener of all, so no code of the page sees the port go by. */
function onRelay(connect: (port: MessagePort) => void): void {
  const listen = (event: MessageEvent) => {
    const [port] = event.ports;
    if (event.source !== window || event.data !== HANDSHAKE || !port) return;
    event.stopImmediatePropagation();
    window.removeEventListener("message", listen, true);
    connect(port);
  };
  window.addEventListener("message", listen, true);
}

function createListeners<L extends Listener>() {
  const listeners = new Map<string, Set<{ listener: L }>>();
  return {
    add(channel: string, listener: L): () => void {
      const entry = { listener };
      const set = listeners.get(channel) ?? new Set();
      listeners.set(channel, set.add(entry));
      return () => void set.delete(entry);
    },
    /** One listener that fails doesn't keep the message from the others. */
    call(channel: string, ...args: Parameters<L>) {
      for (const { listener } of [...(listeners.get(channel) ?? [])]) {
        try {
          listener(...args);
        } catch (error) {
          reportError(error);
        }
      }
    },
  };
}
