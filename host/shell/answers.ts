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

const answersOf = (urlPattern: string) => ({ urlPattern, resourceType: "XHR", requestStage: "Response" });

/**
 * Lets pages of one origin read what some services answer, whatever those say about pages; nothing with cookies. An
 * answer is paused before its first byte: the bytes themselves never come by here. `watched` is what the shell pauses
 * besides.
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
        ...origins.map((origin) => answersOf(`${origin}/*`)),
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

  async function letRead(session: DevtoolsSession, paused: PausedRequest): Promise<void> {
    const { requestId, redirectedRequestId = "", request, responseStatusCode: code = 0 } = paused;
    const wasLed = ledTo.delete(redirectedRequestId);
    if (!code || !(wasLed || isLetIn(request.url))) throw new Error("This answer isn't for the page");
    // Before most requests the browser asks whether it may send them, which many servers refuse as unknown.
    const method = request.headers["Access-Control-Request-Method"];
    if (!method && code >= 300 && code < 400) await follow(session, paused);
    const leave = {
      // On its way from one server to another a request loses the name of its page.
      "Allow-Origin": (redirectedRequestId && request.headers.Origin) || pageOrigin,
      "Expose-Headers": "*",
      ...(method && {
        "Allow-Methods": method,
        "Allow-Headers": request.headers["Access-Control-Request-Headers"] ?? "",
      }),
    };
    await session.send("Fetch.continueResponse", {
      requestId,
      responseCode: method ? 204 : code,
      // The browser has no phrase for the codes of many gateways, HTTP/2 sends none, and an empty one is refused.
      responsePhrase: paused.responseStatusText || " ",
      responseHeaders: [
        ...(paused.responseHeaders ?? []).filter(({ name }) => !/^access-control-/i.test(name)),
        ...Object.entries(leave).map(([name, value]) => ({ name: `Access-Control-${name}`, value })),
      ],
    });
  }

  return {
    watch,
    letIn(session: DevtoolsSession, list: readonly string[]): Promise<unknown> {
      origins = list;
      return watch(session);
    },
    /** Lets an answer go on; false when it is a request that is paused. */
    take(session: DevtoolsSession, paused: PausedRequest): boolean {
      if (!paused.responseStatusCode && !paused.responseErrorReason) return false;
      const goOnAsItCame = () => session.send("Fetch.continueResponse", { requestId: paused.requestId });
      letRead(session, paused)
        .catch(goOnAsItCame)
        .catch(() => {});
      return true;
    },
  };
}
