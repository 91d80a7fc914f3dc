import { setTimeout as pause } from "node:timers/promises";
import type { Browser, BrowserWindow } from "./browser.ts";
import type { DeliveringRegistry } from "./channel-registry.ts";
import type { DevtoolsSession } from "./devtools.ts";
import { createEvent, isCancelled } from "./event.ts";
import { answerLeaveQuestions } from "./leave-question.ts";
import type { Lifecycle } from "./lifecycle.ts";
import { LOOK_EXPRESSION, type LookMemory } from "./look.ts";
import { createNavigation } from "./navigation.ts";
import { createPageLink } from "./page-link.ts";
import type { PageServer } from "./page-server.ts";
import { START_FAILED } from "./start-failure.ts";
import { showSystemMessage } from "./system-message.ts";
import type { ShellPage, ShellWindow, WantedWindow, WindowOptions } from "./types.ts";

export interface WindowContext {
  browser: Browser;
  channels: DeliveringRegistry;
  lifecycle: Lifecycle;
  server: PageServer;
  /** The origin that the shell itself serves. */
  ownOrigin: string;
  /** The page of this origin gets the bridge. */
  pageOrigin: string;
  runtimeConfig: string;
  look: LookMemory;
  /** What a window waits for may be a question that lies behind it. */
  showQuestions(): void;
  scripts(
    addresses: { address: string; witness: string },
    keptSettings: string | undefined,
  ): { source: string; worldName?: string }[];
}

interface WindowOpen {
  url: string;
  windowName: string;
  userGesture: boolean;
}

/** A page that hangs never closes, and would keep the program from ending; a busy one may still be writing. */
const HANGING_AFTER = 20_000;

/** Some browsers go on in another process, which can't be reached: as an administrator, or when they start themselves anew. */
const UNREACHABLE = "无法打开浏览器窗口。\n\n请关闭浏览器的所有窗口，不要以管理员身份运行，然后重新启动应用。";

let lastPageId = 0;

export function createChromiumWindow(options: WindowOptions, context: WindowContext): ShellWindow {
  const { browser, lifecycle, server, ownOrigin } = context;
  const settingsAddress = `${context.pageOrigin}/runtime-config.js`;
  const events = {
    close: createEvent<[cancel: () => void]>(),
    closed: createEvent<[]>(),
    newWindow: createEvent<[wanted: WantedWindow]>(),
    willNavigate: createEvent<[url: string, cancel: () => void]>(),
    navigationStart: createEvent<[inPlace: boolean, mainFrame: boolean]>(),
    processGone: createEvent<[]>(),
    destroyed: createEvent<[]>(),
  };
  let destroyed = false;
  let hasForgotten = false;
  /** Our own close() has asked already: the browser's question is answered with yes. */
  let closeAgreed = false;
  /** Answers nothing until it is loaded again. */
  let crashed = false;
  let lastCrash = 0;
  /** Has not answered for long; it may come back while the user is asked about running tasks. */
  let hanging = false;

  const navigation = createNavigation({
    ...events,
    patterns: [`${ownOrigin}/*`, settingsAddress],
    origin: context.pageOrigin,
    serve(address) {
      if (address === settingsAddress) return ["Fetch.fulfillRequest", settingsAnswer(context.runtimeConfig)];
      if (!address.startsWith(`${ownOrigin}/`)) return null;
      return ["Fetch.continueRequest", { url: server.locate(address.slice(ownOrigin.length)) }];
    },
  });
  const page: ShellPage = {
    id: ++lastPageId,
    url: navigation.url,
    isDestroyed: () => destroyed,
    letIn: async (origins) => void (await navigation.letIn((await opened).session, origins)),
    push: (channel, ...args) => link.push(channel, args),
    pushWithPort: (channel, message) => link.request(channel, message),
    onWillNavigate: (listener) => void events.willNavigate.on(listener),
    onNavigationStart: (listener) => void events.navigationStart.on(listener),
    onProcessGone: (listener) => void events.processGone.on(listener),
    onDestroyed: events.destroyed.on,
  };
  const link = createPageLink(page, context.channels);
  const admission = server.admit(context.pageOrigin, link.connect);
  const witness = server.witness(() => withWindow(closeIfHanging));

  async function prepare(handle: BrowserWindow) {
    const { session, targetId, closed } = handle;
    const isTop = (frameId: string) => frameId === targetId;
    void closed.then(end);
    session.on("Page.windowOpen", ({ url, windowName, userGesture }: WindowOpen) =>
      events.newWindow.emit({ url, name: windowName, userGesture }),
    );
    session.on("Inspector.targetReloadedAfterCrash", () => {
      crashed = false;
    });
    session.on("Inspector.targetCrashed", () => {
      crashed = true;
      link.disconnect();
      events.processGone.emit();
      // A page that crashes again at once is left to the user.
      if (Date.now() - lastCrash > 60_000) session.send("Page.reload").catch(() => {});
      lastCrash = Date.now();
    });
    // Without a gesture of the user the browser asks nothing as it closes; one counts until the next load.
    session.on("Page.loadEventFired", () => {
      askForLook(session).catch(() => {});
      forgetBlankPage(session).catch(() => {});
    });
    const questions = answerLeaveQuestions(
      session,
      isTop,
      () => closeAgreed || mayClose(),
      context.showQuestions,
      link.received,
    );
    const scripts = context.scripts({ address: admission.address, witness: witness.address }, options.keptSettings);
    await Promise.all([
      session.send("Page.enable"),
      session.send("Inspector.enable"),
      navigation.watch(session, isTop),
      ...scripts.map((script) => session.send("Page.addScriptToEvaluateOnNewDocument", { ...script })),
    ]);
    return { ...handle, questions };
  }

  function mayClose(): boolean {
    if (!isCancelled((cancel) => events.close.emit(cancel))) return true;
    lifecycle.closeRefused();
    return false;
  }

  /** The user wants to close the window. A page that can't answer that has no answer to anything else. */
  async function closeIfHanging({ session, questions }: Awaited<typeof opened>): Promise<void> {
    if (questions.isLeaving() || crashed) return;
    const answer = session.send("Runtime.evaluate", { expression: "0" }).then(() => {
      hanging = false;
      return true;
    });
    const answered = await Promise.race([answer, pause(HANGING_AFTER, false, { ref: false })]);
    if (answered || destroyed) return;
    hanging = true;
    window.close();
  }

  /** Counts as a gesture of the user. */
  async function askForLook(session: DevtoolsSession): Promise<void> {
    const { result } = await session.send<{ result: { value?: unknown } }>("Runtime.evaluate", {
      expression: LOOK_EXPRESSION,
      returnByValue: true,
      userGesture: true,
    });
    if (page.url().startsWith(`${context.pageOrigin}/`)) await context.look.remember(result.value);
  }

  /** The window began with a blank page: the mouse's "back" button would lead there. */
  async function forgetBlankPage(session: DevtoolsSession): Promise<void> {
    const isOwn = ({ url }: { url: string }) => url.startsWith(`${context.pageOrigin}/`);
    // The blank page's own load may be told of late, and the browser forgets nothing while the page is on its way to
    // another address: the next load asks again.
    for (let tries = 0; tries < 50 && !hasForgotten && !destroyed; tries += 1) {
      const { entries } = await session.send<{ entries: { url: string }[] }>("Page.getNavigationHistory");
      if (entries.every(isOwn)) hasForgotten = true;
      else await session.send("Page.resetNavigationHistory").catch(() => {});
      await pause(50, undefined, { ref: false });
    }
  }

  function end(): void {
    if (destroyed) return;
    destroyed = true;
    admission.revoke();
    witness.revoke();
    link.disconnect();
    events.destroyed.emit();
    events.closed.emit();
    lifecycle.windowClosed(window);
  }

  const blank = `<title>&#8203;</title><body style="background:${context.look.get()?.background ?? options.backgroundColor}">`;
  const opened = browser.openWindow(blank, options).then(prepare);
  opened.catch(async (error) => {
    if (destroyed) return;
    console.error("[shell] the window could not be opened:", error);
    process.exitCode = 1;
    await showSystemMessage(START_FAILED, UNREACHABLE);
    end();
  });
  const withWindow = (use: (handle: Awaited<typeof opened>) => Promise<unknown>) => {
    opened.then(use).catch(() => {});
  };

  const window: ShellWindow = {
    page,
    load: (address) => withWindow(({ session }) => navigation.load(session, address)),
    onClose: (listener) => void events.close.on(listener),
    onClosed: (listener) => void events.closed.on(listener),
    onNewWindow: (listener) => void events.newWindow.on(listener),
    isDestroyed: () => destroyed,
    isMinimized: link.isHidden,
    isHanging: () => hanging,
    restore: () => withWindow((handle) => handle.setBounds({ windowState: "normal" })),
    // Also brings back a minimised window.
    focus: () => withWindow(({ session }) => session.send("Page.bringToFront")),
    close() {
      if (destroyed || !mayClose()) return;
      closeAgreed = true;
      if (hanging) return end();
      withWindow(async ({ session, questions }) => {
        await questions.settled();
        // The page runs again: what it began to write when it was asked gets its turn.
        // It may fail, as when the page is just loading: that must not keep the window open.
        if (!crashed) await askForLook(session).catch(() => {});
        await session.send("Page.close");
      });
      setTimeout(end, HANGING_AFTER);
    },
  };
  lifecycle.windows.add(window);
  return window;
}

const settingsAnswer = (script: string) => ({
  responseCode: 200,
  responseHeaders: [{ name: "Content-Type", value: "text/javascript; charset=utf-8" }],
  body: Buffer.from(script).toString("base64"),
});
