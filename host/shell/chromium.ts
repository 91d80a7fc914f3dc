import { readFile, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { readRuntimeConfig, runtimeConfigScript } from "#lib/endpoints.ts";
import { withCheckedCloud } from "../cloud-config.ts";
import { PAGE_ADDRESS } from "../page-address.ts";
import { createBrowser } from "./browser.ts";
import { createChannelRegistry } from "./channel-registry.ts";
import { createChromiumWindow, type WindowContext } from "./chromium-window.ts";
import type { Devtools } from "./devtools.ts";
import { createDialogs } from "./dialogs.ts";
import { findBrowser } from "./find-browser.js";
import { takeInstanceLock } from "./instance-lock.ts";
import { createLifecycle } from "./lifecycle.ts";
import { createLookMemory } from "./look.ts";
import { setDatabaseAside } from "./page-database.ts";
import { wrapPageScripts } from "./page-scripts.ts";
import { startPageServer } from "./page-server.ts";
import { applyPermissionRule } from "./permissions.ts";
import { createSecretBox } from "./secrets.ts";
import { prepareDataFolder } from "./start-failure.ts";
import { openExternal, registerScheme, userDataFolder } from "./system.ts";
import type { Shell } from "./types.ts";

/** The program's folder, seen from the built host (host/dist) and from this source alike. */
const ROOT = fileURLToPath(new URL("../../", import.meta.url));

/** The desktop shell over a browser of the Chromium family. */
export async function createChromiumShell(): Promise<Shell> {
  // The built host is one JavaScript file; a development run starts the sources.
  const packaged = import.meta.url.endsWith(".js");
  const home = homedir();
  // A development run has data of its own: it may stand beside the program that its developer works with.
  const userDataDir = userDataFolder(home) + (packaged ? "" : "-dev");
  const argv = process.argv.slice(2);
  // Another browser may be older than what the profile holds, and would drop what it can't read.
  const usedFile = join(userDataDir, "browser-used");
  const used = await readFile(usedFile, "utf8").catch(() => "");
  const executable = findBrowser(process.env, process.platform, used);
  if (!executable) throw new Error("No browser of the Chromium family was found");

  const profileDir = join(userDataDir, "browser");
  await prepareDataFolder(userDataDir, profileDir);
  const lock = await takeInstanceLock(userDataDir, argv);
  const channels = createChannelRegistry();
  let allow = (_name: string) => false;
  let devtools: Devtools | null = null;

  const look = createLookMemory(join(userDataDir, "look.json"));
  const isDark = () => look.get()?.dark ?? true;
  const browser = createBrowser({
    executable,
    isDark,
    profileDir,
    debugPort: process.env.LUMAVANE_DEBUG_PORT,
    isReloadable: !packaged,
    async onStart(started) {
      devtools = started;
      await applyPermissionRule(started, allow);
      // A full disk keeps nobody from starting.
      if (used !== executable) await writeFile(usedFile, executable).catch(() => {});
    },
  });
  const dialogs = createDialogs(browser, home, isDark);
  const lifecycle = createLifecycle(async () => {
    lock.release();
    await browser.close();
    process.exit();
  });
  lifecycle.willQuit.on(lock.leave);
  // On macOS too: nothing there could bring back a program without a window.
  lifecycle.allWindowsClosed.on(lifecycle.quit);
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, lifecycle.quit);

  const ownOrigin = new URL(PAGE_ADDRESS).origin;
  const runtimeConfig = withCheckedCloud(readRuntimeConfig(process.env));
  let context: WindowContext | null = null;

  async function prepare(): Promise<void> {
    const script = (name: string) => readFile(join(ROOT, "host", "dist", `${name}.js`), "utf8");
    const [bridge, relay, courier, server] = await Promise.all([
      script("bridge"),
      script("relay"),
      script("courier"),
      startPageServer({ folder: join(ROOT, "web", "dist"), origin: ownOrigin }),
    ]);
    const pageAddress = packaged ? PAGE_ADDRESS : process.env.LUMAVANE_RENDERER_URL || "http://localhost:3000/";
    const pageOrigin = new URL(pageAddress).origin;
    const environment = { platform: process.platform, runtimeConfig };
    context = {
      browser,
      channels,
      lifecycle,
      look,
      showQuestions: dialogs.bringToFront,
      server,
      ownOrigin,
      pageOrigin,
      runtimeConfig: runtimeConfigScript(runtimeConfig),
      scripts: (addresses, keptSettings) =>
        wrapPageScripts(
          { bridge, relay, courier },
          { origin: pageOrigin, ...addresses, environment: { ...environment, keptSettings } },
        ),
    };
  }

  return {
    packaged,
    version: JSON.parse(await readFile(join(ROOT, "package.json"), "utf8")).version,
    argv,
    userDataDir,
    ready: prepare,
    takeInstanceLock: () => lock.taken,
    onSecondInstance: lock.onSecondInstance,
    // Only an installed macOS application hears of these two. Elsewhere links of its own and a click on its icon start
    // the program a second time.
    onOpenUrl: () => {},
    onActivate: () => {},
    registerScheme(scheme) {
      registerScheme(scheme, [process.execPath, fileURLToPath(import.meta.url)], home).catch((error) => {
        console.error(`[shell] links of "${scheme}" will not start the program:`, error.message);
      });
    },
    receivesLinks: process.platform !== "darwin",
    quit: lifecycle.quit,
    onBeforeQuit: (listener) => void lifecycle.beforeQuit.on(listener),
    onAllWindowsClosed: (listener) => void lifecycle.allWindowsClosed.on(listener),
    onWillQuit: (listener) => void lifecycle.willQuit.on(listener),
    windowCount: () => lifecycle.windows.size,
    setPermissionRule(rule) {
      allow = rule;
      if (devtools) void applyPermissionRule(devtools, rule);
    },
    createWindow(options) {
      if (!context) throw new Error("The shell is not ready yet");
      return createChromiumWindow(options, context);
    },
    channels,
    messageBox: (_parent, options) => dialogs.messageBox(options),
    errorBox: dialogs.errorBox,
    pickFolder: (_parent, words) => dialogs.pickFolder(words),
    openExternal,
    setDatabaseAside: (isOpen) => setDatabaseAside(profileDir, isOpen),
    secrets: createSecretBox(),
    fetch,
  };
}
