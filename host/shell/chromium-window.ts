import type { Browser, BrowserWindow } from "./browser.ts";
import type { DeliveringRegistry } from "./channel-registry.ts";
import type { DevtoolsSession } from "./devtools.ts";
import { createEvent, isCancelled } from "./event.ts";
import type { Lifecycle } from "./lifecycle.ts";
import { LOOK_EXPRESSION, type LookMemory } from "./look.ts";
import { createPageLink } from "./page-link.ts";
import type { PageServer } from "./page-server.ts";
import type { ShellPage, ShellWindow, WindowOptions } from "./types.ts";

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
  scripts(address: string): { source: string; worldName?: string }[];
}

interface Frame {
  id: string;
  parentId?: string;
  url: string;
  urlFragment?: string;
}

interface PausedRequest {
  requestId: string;
  request: { url: string; urlFragment?: string };
  resourceType: string;
  frameId: string;
}

let lastPageId = 0;

export function createChromiumWindow(options: WindowOptions, context: WindowContext): ShellWindow {
  const { browser, lifecycle, server, ownOrigin } = context;
  const events = {
    close: createEvent<[cancel: () => void]>(),
    closed: createEvent<[]>(),
    newWindow: createEvent<[url: string]>(),
    willNavigate: createEvent<[url: string, cancel: () => void]>(),
    navigationStart: createEvent<[inPlace: boolean, mainFrame: boolean]>(),
    processGone: createEvent<[]>(),
    destroyed: createEvent<[]>(),
  };
  let url = "";
  let destroyed = false;
  /** Our own close() has asked already: the browser's question is answered with yes. */
  let closeAgreed = false;
  /** Settles when the browser has taken the answer to its last question; before that it ignores a close. */
  let answered: Promise<unknown> = Promise.resolve();
  /** The address that the host itself asked for: it needs no leave. */
  let loading = "";

  const page: ShellPage = {
    id: ++lastPageId,
    url: () => url,
    isDestroyed: () => destroyed,
    push: (channel, ...args) => link.push(channel, args),
    pushWithPort: (channel, message) => link.request(channel, message),
    onWillNavigate: (listener) => void events.willNavigate.on(listener),
    onNavigationStart: (listener) => void events.navigationStart.on(listener),
    onProcessGone: (listener) => void events.processGone.on(listener),
    onDestroyed: events.destroyed.on,
  };
  const link = createPageLink(page, context.channels);
  const admission = server.admit(context.pageOrigin, link.connect);

  const refuses = (address: string) =>
    address !== loading && isCancelled((cancel) => events.willNavigate.emit(address, cancel));

  async function prepare({ session, targetId, closed }: BrowserWindow): Promise<void> {
    void closed.then(end);
    const isTop = (frameId: string) => frameId === targetId;
    let leaving = false;

    session.on("Fetch.requestPaused", ({ requestId, request, resourceType, frameId }: PausedRequest) => {
      const address = request.url + (request.urlFragment ?? "");
      const path = request.url.startsWith(`${ownOrigin}/`) ? request.url.slice(ownOrigin.length) : null;
      const isDocument = resourceType === "Document";
      if (isDocument && isTop(frameId) && refuses(address)) {
        // "Aborted" leaves the page standing.
        session.send("Fetch.failRequest", { requestId, errorReason: "Aborted" }).catch(() => {});
        return;
      }
      if (isDocument) {
        if (isTop(frameId)) url = address;
        events.navigationStart.emit(false, isTop(frameId));
      }
      const settings = request.url === `${context.pageOrigin}/runtime-config.js`;
      session
        .send(settings ? "Fetch.fulfillRequest" : "Fetch.continueRequest", {
          requestId,
          ...(settings ? runtimeConfigAnswer(context.runtimeConfig) : path && { url: server.locate(path) }),
        })
        .catch(() => {});
    });
    session.on("Page.navigatedWithinDocument", ({ frameId, url: address }: { frameId: string; url: string }) => {
      if (isTop(frameId)) url = address;
      events.navigationStart.emit(true, isTop(frameId));
    });
    session.on("Page.windowOpen", ({ url: address }: { url: string }) => events.newWindow.emit(address));
    session.on("Inspector.targetCrashed", () => {
      link.disconnect();
      events.processGone.emit();
    });

    // The browser asks the page before it closes, and the host answers. A navigation or a reload asks the same question,
    // but the browser tells of it first: by the one event when the page began it, by the other when the user did.
    const mark = (value: boolean) => (event: { frameId: string }) => {
      if (isTop(event.frameId)) leaving = value;
    };
    session.on("Page.frameRequestedNavigation", mark(true));
    session.on("Page.frameStartedNavigating", mark(true));
    session.on("Page.frameStoppedLoading", mark(false));
    session.on("Page.frameNavigated", ({ frame }: { frame: Frame }) => {
      if (!isTop(frame.id)) return;
      leaving = false;
      const address = frame.url + (frame.urlFragment ?? "");
      // Addresses that need no request, like "about:blank", pass the guard above: go back to the page.
      if (url && address !== url && refuses(address)) void session.send("Page.navigate", { url }).catch(() => {});
      else url = address;
    });
    session.on("Page.javascriptDialogOpening", ({ type }: { type: string }) => {
      if (type !== "beforeunload") return;
      const accept = leaving || closeAgreed || !isCancelled((cancel) => events.close.emit(cancel));
      if (!accept) lifecycle.closeRefused();
      answered = session.send("Page.handleJavaScriptDialog", { accept }).catch(() => {});
    });
    // Without a gesture of the user the browser wouldn't ask; it counts from one load to the next.
    session.on("Page.loadEventFired", () => {
      askForLook(session).catch(() => {});
    });

    const patterns = [
      { urlPattern: `${ownOrigin}/*` },
      { urlPattern: `${context.pageOrigin}/runtime-config.js` },
      { urlPattern: "*", resourceType: "Document" },
    ];
    await Promise.all([
      session.send("Page.enable"),
      session.send("Inspector.enable"),
      session.send("Fetch.enable", { patterns }),
      ...context
        .scripts(admission.address)
        .map((script) => session.send("Page.addScriptToEvaluateOnNewDocument", { ...script })),
    ]);
  }

  /** Counts as a gesture of the user. */
  async function askForLook(session: DevtoolsSession): Promise<void> {
    const { result } = await session.send<{ result: { value?: unknown } }>("Runtime.evaluate", {
      expression: LOOK_EXPRESSION,
      returnByValue: true,
      userGesture: true,
    });
    if (url.startsWith(`${context.pageOrigin}/`)) await context.look.remember(result.value);
  }

  function end(): void {
    if (destroyed) return;
    destroyed = true;
    admission.revoke();
    link.disconnect();
    events.destroyed.emit();
    events.closed.emit();
    lifecycle.windowClosed(window);
  }

  const blank = `<title>&#8203;</title><body style="background:${context.look.get()?.background ?? options.backgroundColor}">`;
  const opened = browser.openWindow(blank, options).then(async (handle) => {
    await prepare(handle);
    return handle;
  });
  opened.catch((error) => {
    if (destroyed) return;
    console.error("[shell] the window could not be opened:", error);
    process.exitCode = 1;
    end();
  });
  const withWindow = (use: (handle: BrowserWindow) => Promise<unknown>) => {
    opened.then(use).catch(() => {});
  };

  const window: ShellWindow = {
    page,
    load(address) {
      loading = new URL(address).href;
      withWindow(({ session }) => session.send("Page.navigate", { url: loading }));
    },
    onClose: (listener) => void events.close.on(listener),
    onClosed: (listener) => void events.closed.on(listener),
    onNewWindow: (listener) => void events.newWindow.on(listener),
    isDestroyed: () => destroyed,
    isMinimized: link.isHidden,
    restore: () => withWindow((handle) => handle.setBounds({ windowState: "normal" })),
    // Also brings back a minimised window.
    focus: () => withWindow(({ session }) => session.send("Page.bringToFront")),
    close() {
      if (destroyed) return;
      if (isCancelled((cancel) => events.close.emit(cancel))) return lifecycle.closeRefused();
      closeAgreed = true;
      withWindow(async ({ session }) => {
        await answered;
        // The page runs again: what it began to write when it was asked gets its turn.
        await askForLook(session);
        await session.send("Page.close");
      });
    },
  };
  lifecycle.windows.add(window);
  return window;
}

const runtimeConfigAnswer = (script: string) => ({
  responseCode: 200,
  responseHeaders: [{ name: "Content-Type", value: "text/javascript; charset=utf-8" }],
  body: Buffer.from(script).toString("base64"),
});
