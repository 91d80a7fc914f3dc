import { ask } from "./channel.ts";

/** A request that the host sends for the page, free of the browser's cross-origin rules. */
export interface FetchProxyRequest {
  /** Unique among the page's requests in flight. */
  id: string;
  url: string;
  method?: string;
  headers?: Record<string, string>;
  body?: string | Uint8Array;
  timeoutMs?: number;
  /** A download of raw bytes: nothing but the address goes out. */
  responseType?: "bytes";
  /** The server that named the address: it leads nobody further inside than it lies itself. */
  namedBy?: string;
}

export interface FetchProxyReply {
  id: string;
  status: number;
  statusText: string;
  headers: Record<string, string>;
  /** Empty for a download of raw bytes. */
  body: string;
  bytes?: Uint8Array;
  error?: undefined;
}
export interface FetchProxyFailure {
  id: string;
  error: string;
}
export type FetchProxyResponse = FetchProxyReply | FetchProxyFailure;

export const FETCH = {
  /** Never fails: an error comes back as { id, error }. */
  fetch: ask<[request: FetchProxyRequest], FetchProxyResponse>("fetch:request", 1),
  abortFetch: ask<[requestId: string], void>("fetch:abort", 1),
  /** The page can read what these origins answer, though they let in no pages, until it is loaded anew. */
  letIn: ask<[origins: readonly string[]], void>("fetch:let-in", 1),
};
