import { setTimeout as pause } from "node:timers/promises";
import { TASKS } from "#lib/desktop/tasks.ts";
import { pushTo } from "./channels.ts";
import { createEvent } from "./shell/event.ts";
import type { Shell, ShellPage, ShellWindow } from "./shell/types.ts";
import {
  createTaskActiveCountRegistry,
  createTaskCloseCoordinator,
  createTaskCloseGuard,
  createTaskCountOwnerLifecycle,
} from "./task-close.ts";
import {
  isAllowedExternalUrl,
  isConfirmedLink,
  isTrustedRendererNavigation,
  isTrustedTaskCountSender,
  type NavigationRule,
} from "./window-rules.ts";
import { type CloseWords, wordsFor } from "./words.ts";

export interface HostWindowsOptions {
  shell: Shell;
  platform: string;
  pageAddress: string;
  navigation: NavigationRule;
  /** Links to these may open in the system's browser. */
  externalOrigins: ReadonlySet<string>;
}

/** The program's windows: opened by its rules, closed only when no task is left behind unasked. */
export function createHostWindows(options: HostWindowsOptions) {
  const { shell } = options;
  const pageLeft = createEvent<[pageId: number]>();
  const lastOrders = createEvent<[]>();
  const owners = new Map<number, ShellWindow>();
  let mainWindow: ShellWindow | null = null;
  let readSettings = (): string | undefined => undefined;

  /** Whom a change of shared state is told. */
  const recipients = () => [...owners.values()].map(({ page }) => page);
  const getMainWindow = () => (mainWindow?.isDestroyed() ? null : mainWindow);
  const guard = createTaskCloseGuard(async (count) => {
    try {
      if (await confirmClose(shell, getMainWindow(), wordsFor(readSettings()).close(count))) {
        await ordersAnswered();
        return true;
      }
    } catch (failure) {
      if (getMainWindow()) throw failure;
    }
    // The browser may have ended, and taken window and question with it: the program would run on unseen.
    return !getMainWindow();
  });
  const taskCounts = createTaskActiveCountRegistry(guard.setActiveCount);
  const closing = createTaskCloseCoordinator(guard.requestClose, shell.quit, (failure) =>
    console.error("[remote-media-task] close confirmation failed", failure),
  );

  /** Services take some seconds to accept an order: what isn't accepted yet could never be asked for again. */
  async function ordersAnswered(): Promise<void> {
    lastOrders.emit();
    if (getMainWindow()?.isHanging()) return;
    pushTo(recipients, TASKS.onQuit)(null);
    for (let tries = 0; tries < 100 && taskCounts.getActiveCount() > 0; tries += 1) await pause(100);
  }

  function registerTaskWindow(window: ShellWindow) {
    const { page } = window;
    const lifecycle = createTaskCountOwnerLifecycle(page.id, taskCounts, () => owners.delete(page.id));
    owners.set(page.id, window);
    page.onNavigationStart((inPlace, mainFrame) => {
      lifecycle.didStartNavigation(inPlace, mainFrame);
      if (mainFrame && !inPlace) pageLeft.emit(page.id);
    });
    page.onProcessGone(() => {
      lifecycle.renderProcessGone();
      pageLeft.emit(page.id);
    });
    page.onDestroyed(() => {
      lifecycle.destroyed();
      pageLeft.emit(page.id);
    });
    window.onClosed(lifecycle.closed);
  }

  function applyRules(window: ShellWindow) {
    window.onNewWindow((wanted) => {
      const { url } = wanted;
      if (!isAllowedExternalUrl(url, options.externalOrigins) && !isConfirmedLink(wanted)) return;
      shell.openExternal(url).catch((failure) => console.error("[window] the browser could not be opened", failure));
    });
    window.page.onWillNavigate((url, cancel) => {
      if (!isTrustedRendererNavigation(url, options.navigation)) cancel();
    });
  }

  function createWindow(settings = readSettings): ShellWindow {
    readSettings = settings;
    closing.resetForNewWindow();
    const window = shell.createWindow({
      width: 1440,
      height: 900,
      minWidth: 900,
      minHeight: 600,
      backgroundColor: "#181715",
      hiddenTitleBar: options.platform === "darwin",
      keptSettings: settings(),
    });
    mainWindow = window;
    registerTaskWindow(window);
    applyRules(window);
    window.load(options.pageAddress);
    window.onClosed(() => {
      if (mainWindow === window) mainWindow = null;
    });
    window.onClose((cancel) => {
      if (closing.isForceClosing()) return;
      cancel();
      void closing.requestWindowClose(() => {
        if (!window.isDestroyed()) window.close();
      });
    });
    return window;
  }

  return {
    owners,
    taskCounts,
    closing,
    createWindow,
    getMainWindow,
    /** Whether a message comes from the live page of one of these windows. */
    isTrusted: (sender: ShellPage) => isTrustedTaskCountSender(sender, owners),
    /** The document of a page is gone: whatever it asked for ends. */
    onPageLeft: pageLeft.on,
    /** The user quits while something is being made: from now on nothing more is ordered. */
    onLastOrders: lastOrders.on,
    recipients,
    pickFolder: () => shell.pickFolder(getMainWindow(), wordsFor(readSettings()).folder),
    focusMainWindow() {
      const window = getMainWindow();
      if (window?.isMinimized()) window.restore();
      window?.focus();
    },
  };
}

export type HostWindows = ReturnType<typeof createHostWindows>;

async function confirmClose(
  shell: Shell,
  parent: ShellWindow | null,
  { title, message, cancel, quit }: CloseWords,
): Promise<boolean> {
  const buttons = [cancel, quit];
  const chosen = await shell.messageBox(parent, {
    type: "warning",
    title,
    message,
    buttons,
    defaultId: 0,
    cancelId: 0,
  });
  return chosen === buttons.indexOf(quit);
}
