import { type ChildProcess, spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import type { Readable, Writable } from "node:stream";
import { setTimeout as pause } from "node:timers/promises";
import { PAGE_ADDRESS } from "../page-address.ts";
import { connectDevtools, type Devtools, type DevtoolsSession } from "./devtools.ts";
import { keepRequests } from "./keep-requests.ts";
import { prepareProfile } from "./profile.ts";

export interface BrowserOptions {
  executable: string;
  profileDir: string;
  /** Opens the debugging port on 127.0.0.1 as well, for tests and tools. */
  debugPort?: string;
  /** The user's F5 loads the page anew, as a developer wants it. */
  isReloadable?: boolean;
  /** Whether title bar and dialogs are dark. */
  isDark(): boolean;
  /** Called once the browser runs, before any window has a page of the program. */
  onStart?(devtools: Devtools): Promise<void>;
}

export interface BrowserWindow {
  targetId: string;
  session: DevtoolsSession;
  closed: Promise<void>;
  setBounds(bounds: Bounds): Promise<void>;
  getBounds(): Promise<Bounds>;
}

export interface Bounds {
  left?: number;
  top?: number;
  width?: number;
  height?: number;
  windowState?: "normal" | "minimized" | "maximized" | "fullscreen";
}

export interface Browser {
  /** A window without address bar and tabs that shows a small document of our own. */
  openWindow(html: string, size: { width: number; height: number }): Promise<BrowserWindow>;
  /** Settles when the process has ended, so its profile is free and everything is on the disk. */
  close(): Promise<void>;
}

interface TargetInfo {
  targetId: string;
  type: string;
  /** Empty where the page itself asked for the window, also by a link that is pressed together with Ctrl. */
  url: string;
  openerId?: string;
}

const FLAGS = [
  "--class=lumavane",
  "--no-first-run",
  "--no-default-browser-check",
  "--hide-crash-restore-bubble",
  "--disable-background-networking",
  "--disable-component-update",
  "--disable-default-apps",
  "--disable-extensions",
  "--disable-sync",
  // Long generations are watched while the window is hidden.
  "--disable-background-timer-throttling",
  "--disable-renderer-backgrounding",
  "--disable-backgrounding-occluded-windows",
  // On Windows both go on in another process, which the pipe doesn't reach: the first from an administrator's terminal.
  "--do-not-de-elevate",
  "--edge-skip-compat-layer-relaunch",
  // Nothing secret lies in the profile, and the system's key store would ask for its password.
  "--password-store=basic",
  // The same for macOS.
  "--use-mock-keychain",
];

/** The browser runs as long as it has a window; the next window starts it again. */
export function createBrowser(options: BrowserOptions): Browser {
  const opening = new Map<string, (window: BrowserWindow) => void>();
  const closing = new Map<string, () => void>();
  const windows = new Set<BrowserWindow>();
  /** Pages that the program didn't order. */
  const strays = new Set<string>();
  let running: { process: ChildProcess; devtools: Devtools; ended: Promise<unknown> } | null = null;
  let queue: Promise<unknown> = Promise.resolve();

  const flags = [
    ...FLAGS,
    `--user-data-dir=${options.profileDir}`,
    // The browser refuses to run as root with its sandbox; the second flag keeps the warning about that away.
    ...(process.getuid?.() === 0 ? ["--no-sandbox", "--test-type"] : []),
  ];

  async function watchWindows(devtools: Devtools): Promise<void> {
    devtools.on("Target.attachedToTarget", (event: { sessionId: string; targetInfo: TargetInfo }) => {
      const { sessionId, targetInfo } = event;
      const session = devtools.session(sessionId);
      // Attached windows are paused before they load anything; a page that asked for one hangs until it goes on.
      const resumed = session.send("Runtime.runIfWaitingForDebugger");
      const key = targetInfo.url.split("#").at(-1) ?? "";
      const open = opening.get(key);
      if (open) {
        const closed = new Promise<void>((resolve) => closing.set(sessionId, resolve));
        if (!options.isReloadable) keepRequests(devtools, session).catch(() => {});
        open(createHandle(devtools, targetInfo.targetId, session, closed));
      } else {
        strays.add(targetInfo.targetId);
        devtools.send("Target.closeTarget", { targetId: targetInfo.targetId }).catch(() => {});
        if (!targetInfo.openerId) handOn(options.executable, targetInfo.url);
      }
      resumed.catch(() => {});
    });
    // Some links are good for one request: that is for the user's own browser to send.
    devtools.on("Fetch.requestPaused", ({ requestId, frameId }: { requestId: string; frameId: string }) => {
      if (!strays.has(frameId)) devtools.send("Fetch.continueRequest", { requestId }).catch(() => {});
    });
    devtools.on("Target.detachedFromTarget", ({ sessionId }: { sessionId: string }) => {
      devtools.drop(sessionId);
      closing.get(sessionId)?.();
      closing.delete(sessionId);
    });
    void devtools.closed.then(() => {
      running = null;
      for (const close of closing.values()) close();
      closing.clear();
    });
    await devtools.send("Fetch.enable", { patterns: [{ urlPattern: "*", resourceType: "Document" }] });
    const filter = [{ type: "page" }];
    await devtools.send("Target.setAutoAttach", {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter,
    });
  }

  async function start(page: string, { width, height }: { width: number; height: number }): Promise<void> {
    await prepareProfile(options.profileDir);
    const port = options.debugPort;
    const dark = options.isDark() ? ["--force-dark-mode"] : [];
    const debug = port ? [`--remote-debugging-port=${port}`, "--remote-debugging-address=127.0.0.1"] : [];
    // A process group of its own: Ctrl+C in a terminal reaches the host alone, which closes the window in good order.
    const child = spawn(
      options.executable,
      [...flags, ...dark, ...debug, "--remote-debugging-pipe", `--window-size=${width},${height}`, `--app=${page}`],
      { stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"], detached: true },
    );
    const ended = once(child, "exit");
    ended.catch(() => {});
    const devtools = connectDevtools(child.stdio[3] as Writable, child.stdio[4] as Readable);
    running = { process: child, devtools, ended };
    await options.onStart?.(devtools);
    await watchWindows(devtools);
  }

  /** A browser of ours that is still closing holds the profile, and a new process ends at once. */
  async function startWhenFree(page: string, size: { width: number; height: number }): Promise<void> {
    for (let attempt = 1; ; attempt += 1) {
      try {
        return await start(page, size);
      } catch (error) {
        running = null;
        if (attempt === 20) throw error;
        await pause(250);
      }
    }
  }

  async function end(): Promise<void> {
    if (!running) return;
    const { devtools, ended, process: child } = running;
    devtools.send("Browser.close").catch(() => {});
    await Promise.race([ended, pause(5000, null, { ref: false })]);
    if (child.exitCode === null && child.signalCode === null) child.kill("SIGKILL");
    await devtools.closed;
  }

  async function open(html: string, size: { width: number; height: number }): Promise<BrowserWindow> {
    const key = randomUUID();
    const page = `data:text/html;charset=utf-8,${encodeURIComponent(html)}#${key}`;
    const window = new Promise<BrowserWindow>((resolve) => opening.set(key, resolve));
    try {
      // Without a window it is about to end by itself: it would take one more and never show it.
      if (closing.size === 0) await end();
      const first = running;
      const isFirst = first === null;
      if (isFirst) await startWhenFree(page, size);
      else {
        // A second process hands its window over to the first and ends. Where that has just ended, as when the user logs
        // off, it would stay with a window of its own.
        const second = spawn(options.executable, [...flags, `--app=${page}`], { stdio: "ignore" });
        void first.devtools.closed.then(() => second.kill());
        const [code] = await once(second, "exit");
        if (code !== 0 || running !== first) throw new Error("The browser could not open a window");
      }
      const opened = await Promise.race([window, pause(15_000, null, { ref: false })]);
      if (!opened) throw new Error("The browser opened no window");
      const [below] = windows;
      const outer = await below?.getBounds().catch(() => undefined);
      if (!isFirst) await opened.setBounds(outer ? inTheMiddleOf(outer, size) : size);
      windows.add(opened);
      void opened.closed.then(() => windows.delete(opened));
      return opened;
    } finally {
      opening.delete(key);
    }
  }

  return {
    openWindow(html, size) {
      const result = queue.then(() => open(html, size));
      queue = result.catch(() => {});
      return result;
    },
    close: end,
  };
}

/**
 * macOS gives links, and clicks on the browser's icon, to any running copy of it, so to ours as well: the user's own one
 * gets them. An address is one argument that begins with "http", never a flag or part of a command line.
 */
function handOn(executable: string, address: string): void {
  const url = URL.parse(address);
  const isLink = url?.protocol === "https:" || url?.protocol === "http:";
  // Elsewhere only the browser's own shortcuts open an empty page.
  const isIcon = process.platform === "darwin" && /^\w+:\/\/new-?tab/.test(address);
  if (!(isLink || isIcon) || address.startsWith(PAGE_ADDRESS)) return;
  const child = spawn(executable, isLink ? [url.href] : [], { stdio: "ignore", detached: true });
  child.once("error", (error) => console.error("[shell] a link could not be handed on:", error.message)).unref();
}

/** Where a question stands over the window that it is about. */
function inTheMiddleOf(outer: Bounds, { width, height }: { width: number; height: number }): Bounds {
  const { left = 0, top = 0, width: outerWidth = width, height: outerHeight = height } = outer;
  return {
    left: Math.max(0, Math.round(left + (outerWidth - width) / 2)),
    top: Math.max(0, Math.round(top + (outerHeight - height) / 2)),
    width,
    height,
  };
}

function createHandle(
  devtools: Devtools,
  targetId: string,
  session: DevtoolsSession,
  closed: Promise<void>,
): BrowserWindow {
  const find = () => devtools.send<{ windowId: number; bounds: Bounds }>("Browser.getWindowForTarget", { targetId });
  return {
    targetId,
    session,
    closed,
    getBounds: async () => (await find()).bounds,
    async setBounds(bounds) {
      const { windowId } = await find();
      await devtools.send("Browser.setWindowBounds", { windowId, bounds });
    },
  };
}
