import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { type Browser, chromium, type Locator, type Page } from "playwright";
import type {} from "../../web/src/lib/desktop/types.ts";
import { CHROMIUM } from "./chromium.ts";
import { type Display, startDisplay } from "./display.ts";

const PROGRAM = fileURLToPath(new URL("../../host/dist/program.js", import.meta.url));
const PAGE_ORIGIN = "http://app.lumavane.localhost";

export interface ProgramOptions {
  /** Settings for the program, like `LUMAVANE_CLOUD_URL`. */
  env?: Record<string, string>;
  args?: string[];
}

/** The built program in a home folder and on a screen of its own. */
export class Program {
  /** Those that a test has started and not yet disposed of. */
  static readonly open = new Set<Program>();
  home: string;
  display: Display;
  /** Everything that the host wrote to its console. */
  output = "";
  private options: ProgramOptions;
  private running: { process: ChildProcess; ended: Promise<number | null>; port: number; browser?: Browser } | null =
    null;

  private constructor(home: string, display: Display, options: ProgramOptions) {
    this.home = home;
    this.display = display;
    this.options = options;
  }

  static async start(options: ProgramOptions = {}): Promise<Program> {
    const home = await mkdtemp(join(tmpdir(), "lumavane-home-"));
    const program = new Program(home, await startDisplay(), options);
    Program.open.add(program);
    try {
      await program.replaceBrowser();
      await program.restart();
    } catch (error) {
      await program.dispose();
      throw error;
    }
    return program;
  }

  /** The addresses that it gave to the system's browser. */
  async opened(): Promise<string[]> {
    const text = await readFile(join(this.commands, "opened"), "utf8").catch(() => "");
    return text.split("\n").slice(0, -1);
  }

  /** What it started the user's own browser with: a line for each start. */
  async handedOn(): Promise<string[]> {
    const text = await readFile(join(this.commands, "handed-on"), "utf8").catch(() => "");
    return text.split("\n").slice(0, -1);
  }

  /** Starts it again with the same home folder; settles when its page is there. */
  async restart(): Promise<Page> {
    if (this.running) await this.stop();
    const port = await freePort();
    const process = this.spawn({ LUMAVANE_DEBUG_PORT: `${port}` });
    const ended = once(process, "exit").then(([code]) => code as number | null);
    this.running = { process, ended, port };
    return this.page();
  }

  /** The page of the main window. */
  async page(): Promise<Page> {
    const page = await this.find(async (candidate) => candidate.url().startsWith(`${PAGE_ORIGIN}/`));
    await page.waitForLoadState();
    return page;
  }

  /** Takes playwright off its pages, until one is asked for again; gives the debugging port. */
  async letGo(): Promise<number> {
    if (!this.running) throw new Error("The program does not run");
    await this.running.browser?.close();
    return this.running.port;
  }

  /** A question or a folder list of the program: a small window with that title. */
  dialog(title: string): Promise<Page> {
    return this.find(async (candidate) => (await candidate.title().catch(() => "")) === title);
  }

  private async find(isWanted: (page: Page) => Promise<boolean>): Promise<Page> {
    for (let tries = 0; tries < 1000; tries += 1) {
      // Asked for each time: when a box was the only window, the browser starts again for the next one.
      const pages = (await this.connect()).contexts().flatMap((context) => context.pages());
      for (const page of pages) if (await isWanted(page)) return page;
      await pause(50);
    }
    throw new Error(`The program doesn't show that window\n${this.output}`);
  }

  /** A second start with the same home folder; gives its exit code. */
  async startAgain(...args: string[]): Promise<number | null> {
    const [code] = await once(this.spawn({}, args), "exit");
    return code as number | null;
  }

  /** Settles with the exit code when the program ends by itself. */
  async ended(): Promise<number | null> {
    if (!this.running) throw new Error("The program does not run");
    const code = await this.running.ended;
    this.running = null;
    return code;
  }

  /** The most memory that the host has taken until now, in kB. */
  async hostMemory(): Promise<number> {
    const status = await readFile(`/proc/${this.running?.process.pid}/status`, "utf8");
    return Number(/VmHWM:\s+(\d+)/.exec(status)?.[1]);
  }

  /** Asks it to quit, as the system does when the user logs off. */
  async stop(): Promise<number | null> {
    this.running?.process.kill("SIGTERM");
    return this.ended();
  }

  /** Ends it as a crash does, without a chance to save anything. */
  async kill(): Promise<void> {
    this.running?.process.kill("SIGKILL");
    await this.ended();
  }

  /** Ends everything and removes the home folder. */
  async dispose(): Promise<void> {
    Program.open.delete(this);
    if (this.running) await this.kill();
    await this.display.stop();
    await rm(this.home, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 });
  }

  /** Stands in front of the system's own commands. */
  private get commands(): string {
    return join(this.home, ".commands");
  }

  private async replaceBrowser(): Promise<void> {
    await mkdir(this.commands);
    const script = `#!/bin/sh\necho "$1" >> ${this.commands}/opened\n`;
    await writeFile(join(this.commands, "xdg-open"), script, { mode: 0o755 });
    // The program's own browser has a profile that it names.
    const browser = `#!/bin/sh
case "$*" in *--user-data-dir=*) exec ${CHROMIUM.executablePath} $BROWSER_FLAGS "$@";; esac
echo "$*" >> ${this.commands}/handed-on
`;
    await writeFile(join(this.commands, "chromium"), browser, { mode: 0o755 });
  }

  private spawn(env: Record<string, string>, args = this.options.args ?? []): ChildProcess {
    const { PATH = "", LANG = "C.UTF-8" } = process.env;
    const child = spawn(process.execPath, [PROGRAM, ...args], {
      env: {
        PATH: `${this.commands}:${PATH}`,
        LANG,
        HOME: this.home,
        DISPLAY: this.display.name,
        ...this.options.env,
        ...env,
      },
      stdio: ["ignore", "pipe", "pipe"],
    });
    for (const stream of [child.stdout, child.stderr]) {
      stream.setEncoding("utf8").on("data", (text: string) => {
        this.output += text;
      });
    }
    return child;
  }

  private async connect(): Promise<Browser> {
    const { running } = this;
    if (!running) throw new Error("The program does not run");
    if (running.browser?.isConnected()) return running.browser;
    for (let tries = 0; tries < 1000; tries += 1) {
      try {
        const browser = await chromium.connectOverCDP(`http://127.0.0.1:${running.port}`, { timeout: 10_000 });
        // The program answers the browser's questions itself; without a listener the test's client would.
        for (const context of browser.contexts()) context.on("dialog", () => {});
        running.browser = browser;
        return browser;
      } catch {
        if (running.process.exitCode !== null) break;
        await pause(100);
      }
    }
    throw new Error(`The program opened no window\n${this.output}`);
  }
}

/** For a button that closes its window: it may be gone before the press is reported. */
export async function pressLast(button: Locator): Promise<void> {
  await button.click().catch((error: unknown) => {
    if (!button.page().isClosed()) throw error;
  });
}

async function freePort(): Promise<number> {
  const server = createServer().listen(0, "127.0.0.1");
  await once(server, "listening");
  const address = server.address();
  server.close();
  await once(server, "close");
  if (typeof address !== "object" || !address) throw new Error("No free port");
  return address.port;
}
