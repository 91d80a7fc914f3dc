import { setTimeout as pause } from "node:timers/promises";
import { createAnswers, type PausedRequest } from "./answers.ts";
import type { DevtoolsSession } from "./devtools.ts";
import { isCancelled, type ShellEvent } from "./event.ts";

interface WatchedRequest extends PausedRequest {
  request: PausedRequest["request"] & { urlFragment?: string };
  resourceType: string;
  frameId: string;
}

interface NavigatedFrame {
  id: string;
  url: string;
  urlFragment?: string;
}

interface NavigationOptions {
  willNavigate: ShellEvent<[url: string, cancel: () => void]>;
  navigationStart: ShellEvent<[inPlace: boolean, mainFrame: boolean]>;
  /** How a request goes on when it isn't simply sent: the method and its parameters. */
  serve(url: string): [method: string, params: Record<string, unknown>] | null;
  /** Requests that `serve` wants to see. */
  patterns: string[];
  /** The page's own. */
  origin: string;
}

/** Where the page is, and where it may go. */
export function createNavigation({ willNavigate, navigationStart, serve, patterns, origin }: NavigationOptions) {
  let url = "";
  /** The address that the host itself asked for: it needs no leave. */
  let loading = "";
  const refuses = (address: string) =>
    address !== loading && isCancelled((cancel) => willNavigate.emit(address, cancel));

  /** While another page is just arriving, the browser may give up the way back at once. */
  async function comeBack(session: DevtoolsSession): Promise<void> {
    for (let tries = 0; tries < 100; tries += 1) {
      const { errorText } = await session.send<{ errorText?: string }>("Page.navigate", { url });
      if (!errorText) return;
      await pause(50, undefined, { ref: false });
    }
  }

  const answers = createAnswers(origin, [
    ...patterns.map((urlPattern) => ({ urlPattern })),
    { urlPattern: "*", resourceType: "Document" },
  ]);

  return {
    url: () => url,
    /** The page may read what these origins answer, and no other that lets in no pages. */
    letIn: answers.letIn,
    load(session: DevtoolsSession, address: string): Promise<unknown> {
      loading = new URL(address).href;
      return session.send("Page.navigate", { url: loading });
    },
    async watch(session: DevtoolsSession, isTop: (frameId: string) => boolean): Promise<void> {
      const answer = (method: string, params: Record<string, unknown>) => {
        session.send(method, params).catch(() => {});
      };
      session.on("Fetch.requestPaused", (paused: WatchedRequest) => {
        const { requestId, request, resourceType, frameId } = paused;
        // Workers of the page ask in its frame's name.
        if (answers.take(session, paused, isTop(frameId))) return;
        if (resourceType === "Document") {
          const address = request.url + (request.urlFragment ?? "");
          // "Aborted" leaves the page standing.
          if (isTop(frameId) && refuses(address)) {
            return answer("Fetch.failRequest", { requestId, errorReason: "Aborted" });
          }
          if (isTop(frameId)) url = address;
          navigationStart.emit(false, isTop(frameId));
        }
        const [method, params] = serve(request.url) ?? ["Fetch.continueRequest", {}];
        answer(method, { requestId, ...params });
      });
      session.on("Page.navigatedWithinDocument", ({ frameId, url: address }: { frameId: string; url: string }) => {
        if (isTop(frameId)) url = address;
        navigationStart.emit(true, isTop(frameId));
      });
      session.on("Page.frameNavigated", ({ frame }: { frame: NavigatedFrame }) => {
        if (!isTop(frame.id)) return;
        answers.forget();
        const address = frame.url + (frame.urlFragment ?? "");
        // Addresses that ask no server, like "about:blank", pass the guard above: back to the page.
        if (url && address !== url && refuses(address)) comeBack(session).catch(() => {});
        else url = address;
      });
      await answers.watch(session);
    },
  };
}
