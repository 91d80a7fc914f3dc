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
  /** Both are missing before the request is sent. */
  responseStatusCode?: number;
  responseErrorReason?: string;
  responseStatusText?: string;
  responseHeaders?: Header[];
}

const patterns = (urlPattern: string, ...stages: string[]) =>
  stages.map((requestStage) => ({ urlPattern, resourceType: "XHR", requestStage }));

const allow = (leave: Record<string, string>): Header[] =>
  Object.entries(leave).map(([name, value]) => ({ name: `Access-Control-${name}`, value }));

/**
 * Lets pages of one origin read what some services answer, whatever those say about pages; nothing with cookies. Requests
 * are paused before they are sent and before the first byte of the answer: its bytes never come by here. `watched` is
 * what the shell pauses besides.
 */
export function createAnswers(pageOrigin: string, watched: object[]) {
  let origins: readonly string[] = [];
  /** Films often lie on another server: the addresses to which a service has just led a request, by its id. */
  const ledTo = new Map<string, string>();
  const isLetIn = (address: string) => origins.includes(new URL(address).origin);

  const watch = (session: DevtoolsSession): Promise<unknown> =>
    session.send("Fetch.enable", {
      patterns: [
        ...watched,
        ...origins.flatMap((origin) => patterns(`${origin}/*`, "Request", "Response")),
        ...[...ledTo.values()].flatMap((address) => patterns(address.replaceAll(/[*?\\]/g, "\\$&"), "Response")),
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

  async function letRead(session: DevtoolsSession, paused: PausedRequest): Promise<void> {
    const { requestId, redirectedRequestId = "", request, responseStatusCode: code = 0 } = paused;
    const wasLed = ledTo.delete(redirectedRequestId);
    if (!code || !(wasLed || isLetIn(request.url))) throw new Error("This answer isn't for the page");
    if (code >= 300 && code < 400) await follow(session, paused);
    await session.send("Fetch.continueResponse", {
      requestId,
      responseCode: code,
      // The browser has no phrase for the codes of many gateways, HTTP/2 sends none, and an empty one is refused.
      responsePhrase: paused.responseStatusText || " ",
      responseHeaders: [
        ...(paused.responseHeaders ?? []).filter(({ name }) => !/^access-control-/i.test(name)),
        // On its way from one server to another a request loses the name of its page.
        ...allow({ "Allow-Origin": (redirectedRequestId && request.headers.Origin) || pageOrigin }),
        ...allow({ "Expose-Headers": "*" }),
      ],
    });
  }

  return {
    watch,
    letIn(session: DevtoolsSession, list: readonly string[]): Promise<unknown> {
      origins = list;
      return watch(session);
    },
    /** Lets a paused request go on; false when it is none of these. */
    take(session: DevtoolsSession, paused: PausedRequest): boolean {
      const { requestId, request, responseStatusCode, responseErrorReason } = paused;
      if (responseStatusCode || responseErrorReason) {
        const goOnAsItCame = () => session.send("Fetch.continueResponse", { requestId });
        letRead(session, paused)
          .catch(goOnAsItCame)
          .catch(() => {});
        return true;
      }
      // Before most requests the browser asks whether it may send them. Many servers refuse that as unknown, and some
      // break off: they aren't asked.
      const method = request.headers["Access-Control-Request-Method"];
      if (!method || !isLetIn(request.url)) return false;
      const headers = request.headers["Access-Control-Request-Headers"] ?? "";
      const responseHeaders = allow({ "Allow-Origin": pageOrigin, "Allow-Methods": method, "Allow-Headers": headers });
      session.send("Fetch.fulfillRequest", { requestId, responseCode: 204, responseHeaders }).catch(() => {});
      return true;
    },
  };
}
