import { createHash } from "node:crypto";
import { once } from "node:events";
import { rmSync } from "node:fs";
import { connect, createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";

/** Starts install and build one after the other. Gives what ends the turn; a killed process loses it too. */
export async function takeTurn() {
  const hash = createHash("sha256")
    .update(`${process.getuid?.()} ${import.meta.url}`)
    .digest("hex");
  const name = `lumavane-${hash.slice(0, 24)}`;
  const address = process.platform === "win32" ? `\\\\.\\pipe\\${name}` : join(tmpdir(), name);
  for (let tries = 0; ; tries += 1) {
    const server = createServer((socket) => socket.destroy()).listen(address);
    const { code } = await outcome(server, "listening");
    if (!code) return () => void server.close();
    if (code !== "EADDRINUSE") throw new Error(`No turn can be taken at ${address}: ${code}`);

    const socket = connect(address);
    const isTaken = !(await outcome(socket, "connect")).code;
    socket.destroy();
    // Left over from one that was killed.
    if (!isTaken) rmSync(address, { force: true });
    else if (tries === 0) console.log("Waiting for another start …");
    await pause(200);
  }
}

/** @type {(emitter: import("node:events").EventEmitter, event: string) => Promise<{ code?: string }>} */
const outcome = (emitter, event) =>
  once(emitter, event).then(
    () => ({}),
    (error) => error,
  );
