import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import type { Readable } from "node:stream";

/** A screen of its own with a small window manager, so that windows can be minimised and brought to the front. */
export interface Display {
  name: string;
  stop(): Promise<void>;
}

export async function startDisplay(size = "1600x1000x24"): Promise<Display> {
  // The server looks for a free number itself and writes it down once it listens.
  const server = spawn("Xvfb", ["-displayfd", "3", "-screen", "0", size, "-nolisten", "tcp"], {
    stdio: ["ignore", "ignore", "ignore", "pipe"],
  });
  const failed = once(server, "exit").then(([code]) => {
    throw new Error(`Xvfb ended with ${code}`);
  });
  failed.catch(() => {});
  const [number] = (await Promise.race([once(server.stdio[3] as Readable, "data"), failed])) as [Buffer];
  const name = `:${number.toString().trim()}`;
  const manager = spawn("openbox", { env: { ...process.env, DISPLAY: name }, stdio: "ignore" });
  await once(manager, "spawn");
  return {
    name,
    async stop() {
      await end(manager);
      await end(server);
    },
  };
}

async function end(child: ChildProcess): Promise<void> {
  if (child.exitCode !== null || child.signalCode !== null) return;
  child.kill();
  await once(child, "exit");
}
