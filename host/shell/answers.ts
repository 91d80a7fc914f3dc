interface Header {
  name: string;
  value: string;
}

export interface PausedAnswer {
  request: { method: string; headers: Record<string, string> };
  /** Missing when no answer came. */
  responseStatusCode?: number;
  responseHeaders?: Header[];
}

/** Pauses what these origins answer to scripts, before its first byte: the bytes themselves never come by here. */
export const answersOf = (origins: readonly string[]) =>
  origins.map((origin) => ({ urlPattern: `${origin}/*`, resourceType: "XHR", requestStage: "Response" }));

/**
 * How an answer goes on so that pages of `origin` can read it, whatever its server says about them; nothing with
 * cookies. Before most requests the browser asks whether they may be sent, which many servers refuse as unknown.
 */
export function readableBy(origin: string, { request, responseStatusCode, responseHeaders = [] }: PausedAnswer) {
  if (!responseStatusCode) return {};
  const asked = (name: string) => request.headers[`Access-Control-Request-${name}`];
  const method = request.method === "OPTIONS" && asked("Method");
  const leave = {
    Origin: origin,
    ...(method ? { Methods: method, Headers: asked("Headers") ?? "" } : {}),
  };
  return {
    responseCode: method ? 204 : responseStatusCode,
    responseHeaders: [
      ...responseHeaders.filter(({ name }) => !/^access-control-/i.test(name)),
      { name: "Access-Control-Expose-Headers", value: "*" },
      ...Object.entries(leave).map(([name, value]) => ({ name: `Access-Control-Allow-${name}`, value })),
    ],
  };
}
