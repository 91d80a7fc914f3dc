import { spawn } from "node:child_process";
import { once } from "node:events";
import { readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { chromium, type Page } from "playwright";
import { CHROMIUM } from "./chromium.ts";

export interface KillableBrowser {
  page: Page;
  /** Ends all its processes as a crash of the machine does, without a chance to save anything. */
  kill(): Promise<void>;
}

/** A browser that keeps its data in the given folder. */
export async function startKillableBrowser(folder: string): Promise<KillableBrowser> {
  const portFile = join(folder, "DevToolsActivePort");
  await rm(portFile, { force: true });
  const flags = ["--headless=new", "--no-sandbox", "--remote-debugging-port=0", `--user-data-dir=${folder}`];
  const child = spawn(CHROMIUM.executablePath ?? "", [...(CHROMIUM.args ?? []), ...flags, "about:blank"], {
    // A group of its own, so that one signal reaches all its processes.
    detached: true,
    stdio: "ignore",
  });
  const ended = once(child, "exit");
  const kill = async () => {
    if (child.pid && child.exitCode === null && child.signalCode === null) process.kill(-child.pid, "SIGKILL");
    await ended;
  };
  for (let tries = 0; tries < 2000; tries += 1) {
    const [port] = (await readFile(portFile, "utf8").catch(() => "")).split("\n");
    if (port) {
      const [context] = (await chromium.connectOverCDP(`http://127.0.0.1:${port}`)).contexts();
      if (context) return { page: await context.newPage(), kill };
    }
    await pause(25);
  }
  await kill();
  throw new Error("The browser didn't start");
}
