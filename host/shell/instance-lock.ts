import { createHash, randomBytes } from "node:crypto";
import { once } from "node:events";
import { mkdirSync, renameSync, rmSync, statSync } from "node:fs";
import { connect, createServer, type Server } from "node:net";
import { tmpdir, userInfo } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";

export interface InstanceLock {
  /** False: another instance runs, and has got our command line. */
  taken: boolean;
  onSecondInstance(listener: (argv: string[]) => void): void;
  /** This one is ending: a program that is started now waits until it has gone, and runs then. */
  leave(): void;
  release(): void;
}

const TAKEN = "ok";
/** Longer than another start can take between its last look and taking the address. */
const RIVALS_MS = 100;

/** One program for each data folder: the first listens on a local socket, each later one hands its arguments over. */
export async function takeInstanceLock(folder: string, argv: string[]): Promise<InstanceLock> {
  const address = socketAddress(folder);
  const listeners: ((argv: string[]) => void)[] = [];
  const early: string[][] = [];
  let isLeaving = false;
  const receive = (text: string): boolean => {
    if (isLeaving) return false;
    const received = readArguments(text);
    if (!received) return true;
    if (listeners.length === 0) early.push(received);
    for (const listener of listeners) listener(received);
    return true;
  };

  for (let attempt = 1; attempt <= 5; attempt += 1) {
    if (await send(address, JSON.stringify(argv))) {
      return { taken: false, onSecondInstance: () => {}, leave: () => {}, release: () => {} };
    }
    const server = await occupy(address, receive);
    if (!server) continue;
    return {
      taken: true,
      onSecondInstance(listener) {
        listeners.push(listener);
        for (const received of early.splice(0)) listener(received);
      },
      leave() {
        isLeaving = true;
      },
      release() {
        if (process.platform !== "win32") rmSync(address, { force: true });
        server.close();
      },
    };
  }
  throw new Error(`The instance lock can't be taken: ${address}`);
}

/** False when no instance runs for this data folder. */
export const handOverToInstance = (folder: string, argv: string[]): Promise<boolean> =>
  send(socketAddress(folder), JSON.stringify(argv));

/** Asks without a word for it. */
export const isInstanceRunning = (folder: string): Promise<boolean> => send(socketAddress(folder), "");

/**
 * Nobody answers at the address: it is free, or left over from a program that was killed. Then several starts may take
 * it in turn, and the last one has it.
 */
async function occupy(address: string, receive: (text: string) => boolean): Promise<Server | null> {
  const mark = randomBytes(16).toString("hex");
  let isOurs = false;
  const server = createServer({ allowHalfOpen: true }, (socket) => {
    let text = "";
    socket.setEncoding("utf8");
    socket.on("error", () => {});
    const answer = (line: string) => {
      if (line === mark) isOurs = true;
      // Without an answer it ends with this program.
      if (line === mark || receive(line)) socket.end(TAKEN);
    };
    socket.on("data", (part) => {
      text += part;
      // Whole by its break, for the other side may not end yet.
      if (text.endsWith("\n")) answer(text.slice(0, -1));
    });
    // Older programs send no break, and would wait for ever.
    socket.on("end", () => {
      if (!text.endsWith("\n")) answer(text);
    });
  });
  if (await listen(server, address)) return server;
  if (process.platform === "win32") return null;

  // Taken under a name of its own first: what is closed takes its first name off the disk.
  const own = `${address}.${randomBytes(3).toString("hex")}`;
  await listen(server, own);
  if (!(await send(address, ""))) renameSync(own, address);
  await pause(RIVALS_MS);
  await send(address, mark);
  if (isOurs) return server;
  server.close();
  return null;
}

async function listen(server: Server, address: string): Promise<boolean> {
  const listening = once(server, "listening");
  server.listen(address);
  try {
    await listening;
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "EADDRINUSE") return false;
    throw error;
  }
}

/** False when nobody answers. */
async function send(address: string, text: string): Promise<boolean> {
  const socket = connect({ path: address, allowHalfOpen: true });
  let answer = "";
  try {
    await once(socket, "connect");
    // Pipes of Windows know no half end: after it, no answer would arrive. Elsewhere an older program waits for it.
    if (process.platform === "win32") socket.write(`${text}\n`);
    else socket.end(`${text}\n`);
    socket.setEncoding("utf8").on("data", (part) => {
      answer += part;
    });
    await once(socket, "end");
    return answer === TAKEN;
  } catch {
    return false;
  } finally {
    socket.destroy();
  }
}

function readArguments(text: string): string[] | null {
  try {
    const value: unknown = JSON.parse(text);
    return Array.isArray(value) && value.every((part) => typeof part === "string") ? value : null;
  } catch {
    return null;
  }
}

function socketAddress(folder: string): string {
  const name = createHash("sha256").update(folder).digest("hex").slice(0, 24);
  if (process.platform === "win32") return `\\\\.\\pipe\\lumavane-${name}`;
  const inside = join(folder, "instance.sock");
  // The system cuts longer addresses off, and two programs would then share one.
  if (Buffer.byteLength(inside) < 100) return inside;
  const own = join(tmpdir(), `lumavane-${userInfo().uid}`);
  mkdirSync(own, { recursive: true, mode: 0o700 });
  if (statSync(own).uid !== userInfo().uid) throw new Error(`Another user owns ${own}`);
  return join(own, `${name}.sock`);
}
