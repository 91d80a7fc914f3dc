/*
 * Plays a page that loses its socket and comes back, to check how the link numbers, keeps and
 * resends pushes. Sockets made here replace one another on a single link, and the protocol text of
 * a new one names the last frame that arrived. What a socket got is compared as a whole, so order
 * and repetition count.
 */
import { EventEmitter } from "node:events";
import { expect, test } from "vitest";
import type { WebSocket } from "ws";
import { decode } from "../../bridge/transport/wire.ts";
import { createChannelRegistry } from "./channel-registry.ts";
import { createPageLink } from "./page-link.ts";
import { createParcels } from "./parcels.ts";
import type { ShellPage } from "./types.ts";

/** What the courier in the page has on its side: all that is sent while the socket is open arrives. */
class Socket extends EventEmitter {
  readyState = 1;
  got: unknown[] = [];
  protocol: string;
  constructor(protocol = "") {
    super();
    this.protocol = protocol;
  }
  send(frame: Uint8Array) {
    this.got.push((decode(frame) as unknown[])[2]);
  }
  terminate() {
    // The link's close handler terminates the socket again; without this check the two would call
    // each other endlessly.
    if (this.readyState === 3) return;
    this.readyState = 3;
    this.emit("close");
  }
}

test("a page that comes back gets each push once and in order; a new document gets none of the old ones", () => {
  const link = createPageLink({} as ShellPage, createChannelRegistry());
  const connect = (protocol?: string) => {
    const socket = new Socket(protocol);
    link.connect(socket as unknown as WebSocket, createParcels());
    return socket;
  };
  const push = (...values: number[]) => {
    for (const value of values) link.push("c", [value]);
  };

  // Before the first connection nothing is kept, so 0 never shows up.
  push(0);
  const first = connect();
  push(1, 2, 3);
  // The page confirms frame 1, which drops push 1 from the kept ones. Pushes 4 and 5 then find no
  // open socket and wait; naming frame 2 on return brings 3, 4 and 5.
  first.emit("message", Buffer.from("1"), false);
  first.readyState = 2;
  push(4);
  first.terminate();
  push(5);
  // Of the first three the last one was lost on its way.
  const second = connect("2");
  push(6);
  expect([first.got, second.got]).toEqual([
    [[1], [2], [3]],
    [[3], [4], [5], [6]],
  ]);

  second.terminate();
  push(7);
  const third = connect("5");
  expect(third.got).toEqual([[6], [7]]);

  third.terminate();
  push(8);
  expect(connect().got).toEqual([]);
});
