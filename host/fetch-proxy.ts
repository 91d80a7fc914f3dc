import { FETCH_ABORT_CHANNEL, FETCH_CHANNEL } from "#lib/desktop/channels.ts";
import type { FetchProxyReply, FetchProxyRequest } from "#lib/desktop/network.ts";
import { createDoor, type DoorOptions, UNTRUSTED_SENDER } from "./channels.ts";
import type { ChannelRegistry } from "./shell/types.ts";
import { hasCredentials } from "./window-rules.ts";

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

export interface FetchProxyOptions {
  fetch: typeof fetch;
  /** The one origin that raw bytes may come from; empty for none. */
  mediaOrigin: string;
}

/** Sends one request for a page and reads the whole answer. An error status is an answer, not a failure. */
export async function proxyFetch(
  request: FetchProxyRequest,
  signal: AbortSignal,
  options: FetchProxyOptions,
): Promise<FetchProxyReply> {
  const { method = "GET", headers = {}, responseType } = request;
  const url = URL.parse(request.url);
  if (!url || !["http:", "https:"].includes(url.protocol) || hasCredentials(url)) throw new Error("invalid_fetch_url");
  const binary = responseType === "bytes";
  if (binary && !isPlainDownload(request, url, options.mediaOrigin)) throw new Error("invalid_binary_fetch_request");

  const limit = startTimeLimit(request.timeoutMs);
  const ended = AbortSignal.any([signal, limit.signal]);
  try {
    const response = await options.fetch(url, {
      method,
      headers: forwardedHeaders(headers),
      signal: ended,
      ...(/^(get|head)$/i.test(method) ? {} : { body: request.body as RequestInit["body"] }),
      ...(binary ? { credentials: "omit", redirect: "error" } : {}),
    });
    const content = binary ? { body: "", bytes: await readBytes(response) } : { body: await response.text() };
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

const isPlainDownload = ({ method = "GET", headers = {}, body }: FetchProxyRequest, url: URL, mediaOrigin: string) =>
  method === "GET" && !body && Object.keys(headers).length === 0 && url.origin === mediaOrigin;

/** Joined once; `arrayBuffer()` copies a film two times more. */
async function readBytes(response: Response): Promise<Uint8Array> {
  const parts: Uint8Array[] = [];
  for await (const part of response.body ?? []) parts.push(part);
  const bytes = new Uint8Array(parts.reduce((sum, part) => sum + part.length, 0));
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

/** Answers on both channels of the proxy. They never fail: the page gets the reason in place of an answer. */
export function registerFetchProxy(
  channels: ChannelRegistry,
  isTrusted: DoorOptions["isTrusted"],
  requests: FetchRequestRegistry,
): () => void {
  const proxy = createDoor(channels, {
    isTrusted,
    answerFailure(message, [request]) {
      const { id, responseType }: Record<string, unknown> = isRecord(request) ? request : {};
      const error = responseType === "bytes" && message !== UNTRUSTED_SENDER ? "remote_media_download_failed" : message;
      return { id: typeof id === "string" ? id : "", error };
    },
  });
  const aborts = createDoor(channels, { isTrusted, answerFailure: () => undefined });
  const removeFetch = proxy.handle(FETCH_CHANNEL, checkRequest, ([request], sender) =>
    requests.fetch(sender.id, request),
  );
  const removeAbort = aborts.handle(FETCH_ABORT_CHANNEL, checkId, ([id], sender) => requests.abort(sender.id, id));
  return () => {
    removeFetch();
    removeAbort();
  };
}
