/*
 * Runs a private message bus and a key store on it, both within one temporary folder, so the
 * user's own keys stay untouched. The bus must be there before the key store starts, since that
 * connects to it. Whoever starts the pair passes `env` on to a program and calls `stop` at the
 * end.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, rm, stat } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";

/** The system's key store, unlocked, on a message bus of its own. */
export interface KeyStore {
  /** What a program finds it by. */
  env: Record<string, string>;
  stop(): Promise<void>;
}

export async function startKeyStore(): Promise<KeyStore> {
  const home = await mkdtemp(join(tmpdir(), "lumavane-keys-"));
  const socket = join(home, "bus");
  const address = `unix:path=${socket}`;
  const env = { DBUS_SESSION_BUS_ADDRESS: address };
  const bus = spawn("dbus-daemon", ["--session", "--nofork", `--address=${address}`], { stdio: "ignore" });
  await isThere(socket);
  const keys = spawn("gnome-keyring-daemon", ["--foreground", "--unlock", "--components=secrets"], {
    env: { ...process.env, ...env, HOME: home, XDG_RUNTIME_DIR: home, XDG_DATA_HOME: home },
    stdio: ["pipe", "ignore", "ignore"],
  });
  // The password is read from stdin up to its end, so the pipe has to be closed.
  keys.stdin.end("password");
  await isThere(join(home, "keyring", "control"));
  return {
    env,
    async stop() {
      await end(keys);
      await end(bus);
      await rm(home, { recursive: true, force: true });
    },
  };
}

/**
 * Looks for the path every 50 ms, 200 times: about ten seconds before it gives up.
 */
async function isThere(path: string): Promise<void> {
  for (let tries = 0; tries < 200; tries += 1) {
    if (await stat(path).catch(() => undefined)) return;
    await pause(50);
  }
  throw new Error(`Nothing listens at ${path}`);
}

async function end(child: ChildProcess): Promise<void> {
  // A process that has already ended sends no second "exit"; waiting for one would never settle.
  if (child.exitCode !== null || child.signalCode !== null) return;
  child.kill();
  await once(child, "exit");
}
