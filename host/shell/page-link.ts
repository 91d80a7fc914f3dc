import { setTimeout as pause } from "node:timers/promises";
import type { WebSocket } from "ws";
import {
  ALL_SENT,
  type Announcement,
  ASK_FOR_ALL,
  type FromPage,
  isFileName,
  LOST,
  type ToPage,
} from "../../bridge/transport/messages.ts";
import { decode, encode, type Parcel } from "../../bridge/transport/wire.ts";
import type { DeliveringRegistry } from "./channel-registry.ts";
import { createEvent } from "./event.ts";
import type { Parcels } from "./parcels.ts";
import type { ShellPage, ShellPort } from "./types.ts";

interface Connection {
  socket: WebSocket;
  parcels: Parcels;
  /** Messages whose parcels are still coming in. */
  arriving: Set<Promise<void>>;
  /** Called when the page's answer to `ASK_FOR_ALL` is there. */
  onAllSent: (() => void)[];
}

/** However large it is, what a closing page has sent is there by then; or it never comes. */
const LONGEST_ARRIVAL = 10_000;

/** A push that the page may not have got yet. */
interface SentPush {
  /** Its place among all frames that this document was sent. */
  number: number;
  frame: Uint8Array;
}

/**
 * The host's end of one page's connection. A reload brings a new one; what waited on the old one ends. When a
 * connection breaks, the page comes back: its calls have failed, but no push is lost or comes twice.
 */
export function createPageLink(page: ShellPage, channels: DeliveringRegistry) {
  let current: Connection | null = null;
  let hidden = false;
  let lastPort = 0;
  let sent = 0;
  let pushes: SentPush[] = [];
  /** The connection has ended by itself. */
  let broken = false;
  const ports = new Map<number, { receive(message: unknown): void; close(): void }>();

  function send(connection: Connection | null, message: ToPage) {
    if (connection?.socket.readyState !== 1) return;
    // Only results: pushes keep their order, and parcels arrive when they can.
    const large: Parcel[] | undefined = message[0] === "result" ? [] : undefined;
    const frame = encode(message, large);
    if (large?.length) {
      const names = large.map(connection.parcels.leave);
      connection.socket.send(JSON.stringify({ call: Number(message[1]), names } satisfies Announcement));
    }
    sendFrame(connection, frame);
  }

  function sendFrame(connection: Connection | null, frame: Uint8Array) {
    if (connection?.socket.readyState !== 1) return;
    connection.socket.send(frame);
    sent += 1;
  }

  function push(frame: Uint8Array) {
    if (!current && !broken) return;
    pushes.push({ number: sent + 1, frame });
    sendFrame(current, frame);
  }

  /** A page that comes back names the last frame that it got; a new document names none. */
  function resume(received: string) {
    const missed = received ? pushes.filter(({ number }) => number > Number(received)) : [];
    sent = Number(received);
    pushes = [];
    for (const { frame } of missed) push(frame);
  }

  async function answer(connection: Connection, id: number, channel: string, args: unknown[]) {
    try {
      send(connection, ["result", id, await channels.call(page, channel, args)]);
    } catch (error) {
      send(connection, ["failure", id, error instanceof Error ? error.message : String(error)]);
    }
  }

  /** A call's promise settles when the page has its answer. */
  function receive(connection: Connection, message: FromPage): Promise<void> | undefined {
    const [kind, id] = message;
    if (kind === "call") return answer(connection, message[1], message[2], message[3]);
    if (kind === "send") channels.deliver(page, message[1], message[2]);
    else if (kind === "answer") ports.get(Number(id))?.receive(message[2]);
    else ports.get(Number(id))?.close();
  }

  function disconnect() {
    broken = false;
    current?.socket.terminate();
    current?.parcels.clear();
    current = null;
    for (const port of [...ports.values()]) port.close();
  }

  return {
    connect(socket: WebSocket, parcels: Parcels) {
      disconnect();
      const connection: Connection = { socket, parcels, arriving: new Set(), onAllSent: [] };
      current = connection;
      hidden = false;
      resume(socket.protocol);
      let announced: string[] = [];
      const take = async (frame: Buffer, names: string[]) => {
        const received = await Promise.all(names.map(parcels.receive));
        const files = names.filter(isFileName);
        try {
          const answered = receive(connection, decode(frame, received) as FromPage);
          // A file only comes while the call that brings it is carried out.
          if (files.length > 0) await answered;
        } finally {
          files.forEach(parcels.close);
        }
      };
      socket.on("message", (data: Buffer, isFrame) => {
        const text = isFrame ? "" : data.toString();
        if (text.startsWith("[")) announced = JSON.parse(text);
        else if (text === ALL_SENT) for (const tell of connection.onAllSent.splice(0)) tell();
        else if (text.startsWith(LOST)) parcels.lose(text.slice(LOST.length));
        else if (/^\d/.test(text)) pushes = pushes.filter(({ number }) => number > Number(text));
        else if (text) hidden = text === "hidden";
        else {
          const taken = take(data, announced.splice(0))
            .catch((error) => console.error("[shell] a message of the page was dropped:", error))
            .finally(() => connection.arriving.delete(taken));
          connection.arriving.add(taken);
        }
      });
      socket.on("close", () => {
        if (current !== connection) return;
        disconnect();
        broken = true;
      });
      socket.on("error", (error) => console.error("[shell] the page's connection failed:", error));
    },
    disconnect,
    /** Settles when everything is there that the page has sent until now: it may be about to go. */
    async received(): Promise<void> {
      const connection = current;
      if (connection?.socket.readyState !== 1) return;
      const allSent = new Promise<void>((resolve) => connection.onAllSent.push(resolve));
      connection.socket.send(ASK_FOR_ALL);
      const arrived = allSent.then(() => Promise.all(connection.arriving));
      await Promise.race([arrived, pause(LONGEST_ARRIVAL, null, { ref: false })]);
    },
    isHidden: () => hidden,
    push: (channel: string, args: unknown[]) => push(encode(["push", channel, args] satisfies ToPage)),
    request(channel: string, message: unknown): ShellPort {
      const id = ++lastPort;
      const messages = createEvent<[unknown]>();
      const closed = createEvent<[]>();
      const close = () => {
        if (ports.delete(id)) closed.emit();
      };
      ports.set(id, { receive: (answer) => void messages.emit(answer), close });
      if (current) send(current, ["request", id, channel, message]);
      else setImmediate(close);
      return {
        onMessage: (listener) => void messages.on(listener),
        onClose: (listener) => void closed.on(listener),
        close,
      };
    },
  };
}

export type PageLink = ReturnType<typeof createPageLink>;
