import { createHash } from "node:crypto";
import { once } from "node:events";
import { mkdirSync, rmSync, statSync } from "node:fs";
import { connect, createServer, type Server } from "node:net";
import { tmpdir, userInfo } from "node:os";
import { join } from "node:path";

export interface InstanceLock {
  /** False: another instance runs, and has got our command line. */
  taken: boolean;
  onSecondInstance(listener: (argv: string[]) => void): void;
  release(): void;
}

/** One program for each data folder: the first listens on a local socket, each later one hands its arguments over. */
export async function takeInstanceLock(folder: string, argv: string[]): Promise<InstanceLock> {
  const address = socketAddress(folder);
  const listeners: ((argv: string[]) => void)[] = [];
  const early: string[][] = [];
  const server = createServer((socket) => {
    let text = "";
    socket.setEncoding("utf8");
    socket.on("error", () => {});
    socket.on("data", (part) => {
      text += part;
    });
    socket.on("end", () => {
      socket.end("ok");
      const received = readArguments(text);
      if (!received) return;
      if (listeners.length === 0) early.push(received);
      for (const listener of listeners) listener(received);
    });
  });

  for (let attempt = 1; ; attempt += 1) {
    if (await listen(server, address)) break;
    if (await handOver(address, argv)) return { taken: false, onSecondInstance: () => {}, release: () => {} };
    // Nobody answers there: the file is left over from a program that was killed.
    if (attempt === 5) throw new Error(`The instance lock can't be taken: ${address}`);
    if (process.platform !== "win32") rmSync(address, { force: true });
  }
  return {
    taken: true,
    onSecondInstance(listener) {
      listeners.push(listener);
      for (const received of early.splice(0)) listener(received);
    },
    release: () => void server.close(),
  };
}

/** False when no instance runs for this data folder. */
export const handOverToInstance = (folder: string, argv: string[]): Promise<boolean> =>
  handOver(socketAddress(folder), argv);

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

async function handOver(address: string, argv: string[]): Promise<boolean> {
  const socket = connect({ path: address, allowHalfOpen: true });
  try {
    await once(socket, "connect");
    socket.end(JSON.stringify(argv));
    socket.resume();
    await once(socket, "end");
    return true;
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
