import { FETCH, type FetchProxyReply, type FetchProxyRequest } from "#lib/desktop/network.ts";
import { type Door, UNTRUSTED_SENDER } from "./channels.ts";
import type { HostContext } from "./context.ts";
import { withoutSilenceLimit } from "./network.ts";
import { fetchFollowing, isWebAddress, liesFurtherInside } from "./redirects.ts";

const HOP_BY_HOP_HEADERS = new Set([
  "connection",
  "content-length",
  "host",
  "keep-alive",
  "proxy-authenticate",
  "proxy-authorization",
  "proxy-connection",
  "te",
  "trailer",
  "transfer-encoding",
  "upgrade",
]);
/** Longer timers fire at once. */
const MAX_TIMER_MS = 2 ** 31 - 1;
/** Ten packed megabytes can hold ten gigabytes. What isn't packed was really sent, and has no limit. */
const MAX_UNPACKED_BYTES = 512 * 2 ** 20;

export interface FetchProxyOptions {
  fetch: typeof fetch;
}

/** Sends one request for a page and reads the whole answer. An error status is an answer, not a failure. */
export async function proxyFetch(
  request: FetchProxyRequest,
  signal: AbortSignal,
  options: FetchProxyOptions,
): Promise<FetchProxyReply> {
  const { method = "GET", headers = {}, responseType } = request;
  const url = URL.parse(request.url);
  if (!isWebAddress(url)) throw new Error("invalid_fetch_url");
  const binary = responseType === "bytes";
  if (binary && !isPlainDownload(request)) throw new Error("invalid_binary_fetch_request");

  const { namedBy } = request;
  if (namedBy !== undefined && (await liesFurtherInside(url, URL.parse(namedBy)))) throw new Error("invalid_fetch_url");

  const limit = startTimeLimit(request.timeoutMs);
  const ended = AbortSignal.any([signal, limit.signal]);
  try {
    const response = await fetchFollowing(options.fetch, url, {
      method,
      headers: forwardedHeaders(headers),
      signal: ended,
      ...(/^(get|head)$/i.test(method) ? {} : { body: request.body as RequestInit["body"] }),
    });
    const bytes = await readBytes(response);
    const content = binary ? { body: "", bytes } : { body: new TextDecoder().decode(bytes) };
    ended.throwIfAborted();
    const { status, statusText } = response;
    return { id: request.id, status, statusText, headers: readHeaders(response.headers), ...content };
  } finally {
    limit.clear();
  }
}

function forwardedHeaders(headers: Record<string, string>): Headers {
  const forwarded = new Headers();
  for (const [name, value] of Object.entries(headers)) {
    if (HOP_BY_HOP_HEADERS.has(name.toLowerCase())) continue;
    try {
      forwarded.append(name, value);
    } catch {
      // The platform's own text repeats the value, and that may be a key with a line break in it.
      throw new Error(`The header "${name}" can't be sent: it holds characters that no header may have`);
    }
  }
  return forwarded;
}

const isPlainDownload = ({ method = "GET", headers = {}, body }: FetchProxyRequest) =>
  method === "GET" && !body && Object.keys(headers).length === 0;

/** Joined once; `arrayBuffer()` copies a film two times more. */
async function readBytes(response: Response): Promise<Uint8Array> {
  const limit = response.headers.has("content-encoding") ? MAX_UNPACKED_BYTES : Number.POSITIVE_INFINITY;
  const parts: Uint8Array[] = [];
  let length = 0;
  for await (const part of response.body ?? []) {
    length += part.length;
    if (length > limit) throw new Error("The answer unpacks to more than 512 MB");
    parts.push(part);
  }
  const bytes = new Uint8Array(length);
  let at = 0;
  for (const part of parts) {
    bytes.set(part, at);
    at += part.length;
  }
  return bytes;
}

/** A header that came several times has one joined text. */
const readHeaders = (headers: Headers) =>
  Object.fromEntries([...new Set(headers.keys())].map((name) => [name, headers.get(name) ?? ""]));

function startTimeLimit(timeoutMs: number | undefined) {
  const controller = new AbortController();
  const expire = () => controller.abort(new Error(`No complete answer within ${timeoutMs} ms`));
  const timer = timeoutMs ? setTimeout(expire, Math.min(timeoutMs, MAX_TIMER_MS)) : undefined;
  return { signal: controller.signal, clear: () => clearTimeout(timer) };
}

/** Requests in flight belong to the page that asked: nobody else can abort them, and they end with it. */
export function createFetchRequestRegistry(options: FetchProxyOptions) {
  const owners = new Map<number, Map<string, AbortController>>();
  /** A request with a large body arrives after the word that ends it. */
  const endedEarly = new Map<number, Set<string>>();
  const abortAll = (requests: Map<string, AbortController>) => {
    for (const controller of requests.values()) controller.abort();
  };
  return {
    async fetch(ownerId: number, request: FetchProxyRequest): Promise<FetchProxyReply> {
      const requests = owners.get(ownerId) ?? new Map<string, AbortController>();
      if (requests.has(request.id)) throw new Error("duplicate_fetch_request");
      if (endedEarly.get(ownerId)?.delete(request.id)) throw new Error("The request was ended before it began");
      const controller = new AbortController();
      owners.set(ownerId, requests.set(request.id, controller));
      try {
        return await proxyFetch(request, controller.signal, options);
      } finally {
        requests.delete(request.id);
        // The page may have been reloaded meanwhile: its new requests are in a map of their own.
        if (requests.size === 0 && owners.get(ownerId) === requests) owners.delete(ownerId);
      }
    },
    abort(ownerId: number, id: string) {
      const request = owners.get(ownerId)?.get(id);
      if (request) request.abort();
      else endedEarly.set(ownerId, (endedEarly.get(ownerId) ?? new Set()).add(id));
    },
    abortOwner(ownerId: number) {
      endedEarly.delete(ownerId);
      const requests = owners.get(ownerId);
      owners.delete(ownerId);
      if (requests) abortAll(requests);
    },
    dispose() {
      const all = [...owners.values()];
      owners.clear();
      all.forEach(abortAll);
    },
  };
}
export type FetchRequestRegistry = ReturnType<typeof createFetchRequestRegistry>;

const isRecord = (value: unknown): value is Record<string, unknown> => typeof value === "object" && value !== null;

function checkRequest([request]: unknown[]): [FetchProxyRequest] {
  if (!isRecord(request) || typeof request.id !== "string" || !request.id) throw new Error("invalid_fetch_request");
  return [request as unknown as FetchProxyRequest];
}

function checkId([id]: unknown[]): [string] {
  if (typeof id !== "string") throw new Error("invalid_fetch_request");
  return [id];
}

/** As the browser writes an origin. A "*" or "?" in a name would stand for others. */
const ORIGIN = /^https?:\/\/[^/*?\\@]+$/;

function checkOrigins([origins]: unknown[]): [string[]] {
  if (!Array.isArray(origins)) throw new Error("invalid_origins");
  return [origins.filter((origin) => typeof origin === "string" && ORIGIN.test(origin))];
}

/** Answers on both channels of the proxy. They never fail: the page gets the reason in place of an answer. */
export function registerFetchProxy(door: Door, requests: FetchRequestRegistry): () => void {
  const proxy = door.with({
    answerFailure(message, [request]) {
      const { id, responseType }: Record<string, unknown> = isRecord(request) ? request : {};
      const error = responseType === "bytes" && message !== UNTRUSTED_SENDER ? "remote_media_download_failed" : message;
      return { id: typeof id === "string" ? id : "", error };
    },
  });
  const aborts = door.with({ answerFailure: () => undefined });
  const removeFetch = proxy.handle(FETCH.fetch, checkRequest, ([request], sender) =>
    requests.fetch(sender.id, request),
  );
  const removeAbort = aborts.handle(FETCH.abortFetch, checkId, ([id], sender) => requests.abort(sender.id, id));
  return () => {
    removeFetch();
    removeAbort();
  };
}

export async function startFetchProxy({ shell, door, windows }: HostContext): Promise<{ stop(): void }> {
  const requests = createFetchRequestRegistry({ fetch: withoutSilenceLimit(shell.fetch) });
  const forget = windows.onPageLeft(requests.abortOwner);
  const remove = registerFetchProxy(door, requests);
  // What the page asks itself: many model services, and most of those at home, let in no pages.
  const removeLetIn = door.handle(FETCH.letIn, checkOrigins, ([origins], sender) => sender.letIn(origins));
  return {
    stop() {
      remove();
      removeLetIn();
      forget();
      requests.dispose();
    },
  };
}
