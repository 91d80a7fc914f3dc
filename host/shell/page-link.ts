import type { WebSocket } from "ws";
import type { FromPage, ToPage } from "../../bridge/transport/messages.ts";
import { decode, encode } from "../../bridge/transport/wire.ts";
import type { DeliveringRegistry } from "./channel-registry.ts";
import { createEvent } from "./event.ts";
import type { ShellPage, ShellPort } from "./types.ts";

/** The host's end of one page's connection. A reload brings a new one; what waited on the old one ends. */
export function createPageLink(page: ShellPage, channels: DeliveringRegistry) {
  let current: WebSocket | null = null;
  let hidden = false;
  let lastPort = 0;
  const ports = new Map<number, { receive(message: unknown): void; close(): void }>();

  const send = (socket: WebSocket | null, message: ToPage) => {
    if (socket?.readyState === 1) socket.send(encode(message));
  };

  async function answer(socket: WebSocket, id: number, channel: string, args: unknown[]) {
    try {
      send(socket, ["result", id, await channels.call(page, channel, args)]);
    } catch (error) {
      send(socket, ["failure", id, error instanceof Error ? error.message : String(error)]);
    }
  }

  function receive(socket: WebSocket, message: FromPage) {
    const [kind, id] = message;
    if (kind === "call") void answer(socket, message[1], message[2], message[3]);
    else if (kind === "send") channels.deliver(page, message[1], message[2]);
    else if (kind === "answer") ports.get(Number(id))?.receive(message[2]);
    else ports.get(Number(id))?.close();
  }

  function disconnect() {
    current?.terminate();
    current = null;
    for (const port of [...ports.values()]) port.close();
  }

  return {
    connect(socket: WebSocket) {
      disconnect();
      current = socket;
      hidden = false;
      socket.on("message", (data: Buffer, isFrame) => {
        try {
          if (!isFrame) hidden = data.toString() === "hidden";
          else receive(socket, decode(data) as FromPage);
        } catch (error) {
          console.error("[shell] a message of the page was dropped:", error);
        }
      });
      socket.on("close", () => current === socket && disconnect());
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
