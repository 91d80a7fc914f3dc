import { liesFurtherInside } from "../redirects.ts";
import type { DevtoolsSession } from "./devtools.ts";

interface Header {
  name: string;
  value: string;
}

export interface PausedRequest {
  requestId: string;
  request: { url: string; headers: Record<string, string> };
  /** The request whose answer has led here. */
  redirectedRequestId?: string;
  /** Both are missing while the request hasn't been sent. */
  responseStatusCode?: number;
  responseErrorReason?: string;
  responseStatusText?: string;
  responseHeaders?: Header[];
}

const answersOf = (urlPattern: string) => ({ urlPattern, resourceType: "XHR", requestStage: "Response" });

const allow = (leave: Record<string, string>): Header[] =>
  Object.entries(leave).map(([name, value]) => ({ name: `Access-Control-${name}`, value }));

/**
 * Lets a window's page read what some services answer, whatever those say about pages; nothing with cookies. An answer
 * is paused before its first byte: the bytes themselves never come by here. `watched` is what the shell pauses besides.
 */
export function createAnswers(pageOrigin: string, watched: object[]) {
  const origins = new Set<string>();
  /** Films often lie on another server: the addresses to which a service has just led a request, by its id. */
  const ledTo = new Map<string, string>();
  const isLetIn = (address: string) => origins.has(new URL(address).origin);

  const watch = (session: DevtoolsSession): Promise<unknown> =>
    session.send("Fetch.enable", {
      patterns: [
        ...watched,
        ...[...origins].map((origin) => answersOf(`${origin}/*`)),
        ...[...ledTo.values()].map((address) => answersOf(address.replaceAll(/[*?\\]/g, "\\$&"))),
      ],
    });

  async function follow(session: DevtoolsSession, { requestId, request, responseHeaders = [] }: PausedRequest) {
    const location = responseHeaders.find(({ name }) => name.toLowerCase() === "location")?.value;
    const next = location ? URL.parse(location, request.url) : null;
    if (!next || isLetIn(next.href) || (await liesFurtherInside(next, new URL(request.url)))) return;
    next.hash = "";
    ledTo.set(requestId, next.href);
    await watch(session);
  }

  async function letRead(session: DevtoolsSession, paused: PausedRequest): Promise<unknown> {
    const { requestId, redirectedRequestId = "", request, responseStatusCode: code = 0 } = paused;
    const wasLed = ledTo.delete(redirectedRequestId);
    if (!code || !(wasLed || isLetIn(request.url))) return session.send("Fetch.continueResponse", { requestId });
    // Before most requests the browser asks whether it may send them, which many servers refuse as unknown.
    const method = request.headers["Access-Control-Request-Method"];
    if (method) {
      const headers = request.headers["Access-Control-Request-Headers"] ?? "";
      const responseHeaders = allow({ "Allow-Origin": pageOrigin, "Allow-Methods": method, "Allow-Headers": headers });
      return session.send("Fetch.fulfillRequest", { requestId, responseCode: 204, responseHeaders });
    }
    if (code >= 300 && code < 400) await follow(session, paused);
    // On its way from one server to another a request loses the name of its page.
    const reader = (redirectedRequestId && request.headers.Origin) || pageOrigin;
    return session.send("Fetch.continueResponse", {
      requestId,
      responseCode: code,
      // The browser has no phrase for the codes of many gateways, HTTP/2 sends none, and an empty one is refused.
      responsePhrase: paused.responseStatusText || " ",
      responseHeaders: [
        ...(paused.responseHeaders ?? []).filter(({ name }) => !/^access-control-/i.test(name)),
        ...allow({ "Allow-Origin": reader, "Expose-Headers": "*" }),
      ],
    });
  }

  return {
    watch,
    /** A provider that the user changes or deletes may still be making what he has paid for: none is taken back. */
    letIn(session: DevtoolsSession, list: readonly string[]): Promise<unknown> {
      for (const origin of list) origins.add(origin);
      return watch(session);
    },
    /** The page is loaded anew, and names its services again. */
    forget(): void {
      origins.clear();
      ledTo.clear();
    },
    /**
     * Lets an answer go on; false when it is a request that is paused. Frames inside the page get theirs as it came:
     * strangers may have written them.
     */
    take(session: DevtoolsSession, paused: PausedRequest, isForPage: boolean): boolean {
      if (!paused.responseStatusCode && !paused.responseErrorReason) return false;
      const goOn = () => session.send("Fetch.continueResponse", { requestId: paused.requestId });
      // So does what the browser refuses to change: nothing waits for ever.
      (isForPage ? letRead(session, paused).catch(goOn) : goOn()).catch(() => {});
      return true;
    },
  };
}
