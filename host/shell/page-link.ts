import type { WebSocket } from "ws";
import type { FromPage, ToPage } from "../../bridge/transport/messages.ts";
import { decode, encode } from "../../bridge/transport/wire.ts";
import type { DeliveringRegistry } from "./channel-registry.ts";
import { createEvent } from "./event.ts";
import type { Parcels } from "./parcels.ts";
import type { ShellPage, ShellPort } from "./types.ts";

interface Connection {
  socket: WebSocket;
  parcels: Parcels;
}

/** The host's end of one page's connection. A reload brings a new one; what waited on the old one ends. */
export function createPageLink(page: ShellPage, channels: DeliveringRegistry) {
  let current: Connection | null = null;
  let hidden = false;
  let lastPort = 0;
  const ports = new Map<number, { receive(message: unknown): void; close(): void }>();

  function send(connection: Connection | null, message: ToPage) {
    if (connection?.socket.readyState !== 1) return;
    // Only results: pushes keep their order, and parcels arrive when they can.
    const large: Uint8Array[] | undefined = message[0] === "result" ? [] : undefined;
    const frame = encode(message, large);
    if (large?.length) connection.socket.send(JSON.stringify(large.map(connection.parcels.leave)));
    connection.socket.send(frame);
  }

  async function answer(connection: Connection, id: number, channel: string, args: unknown[]) {
    try {
      send(connection, ["result", id, await channels.call(page, channel, args)]);
    } catch (error) {
      send(connection, ["failure", id, error instanceof Error ? error.message : String(error)]);
    }
  }

  function receive(connection: Connection, message: FromPage) {
    const [kind, id] = message;
    if (kind === "call") void answer(connection, message[1], message[2], message[3]);
    else if (kind === "send") channels.deliver(page, message[1], message[2]);
    else if (kind === "answer") ports.get(Number(id))?.receive(message[2]);
    else ports.get(Number(id))?.close();
  }

  function disconnect() {
    current?.socket.terminate();
    current?.parcels.clear();
    current = null;
    for (const port of [...ports.values()]) port.close();
  }

  return {
    connect(socket: WebSocket, parcels: Parcels) {
      disconnect();
      const connection = { socket, parcels };
      current = connection;
      hidden = false;
      let announced: string[] = [];
      const take = async (frame: Buffer, names: string[]) => {
        const received = await Promise.all(names.map(parcels.receive));
        receive(connection, decode(frame, received) as FromPage);
      };
      socket.on("message", (data: Buffer, isFrame) => {
        const text = isFrame ? "" : data.toString();
        if (text.startsWith("[")) announced = JSON.parse(text);
        else if (text) hidden = text === "hidden";
        else {
          take(data, announced.splice(0)).catch((error) => {
            console.error("[shell] a message of the page was dropped:", error);
          });
        }
      });
      socket.on("close", () => current === connection && disconnect());
      socket.on("error", (error) => console.error("[shell] the page's connection failed:", error));
    },
    disconnect,
    isHidden: () => hidden,
    push: (channel: string, args: unknown[]) => send(current, ["push", channel, args]),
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
