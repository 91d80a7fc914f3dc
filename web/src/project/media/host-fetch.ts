/*
 * Races a request that the desktop host makes against the caller's signal, under a fresh id by
 * which the host can be told to give it up. An answer that carries an error is thrown instead of
 * returned.
 */
import type { FetchProxyReply, FetchProxyRequest } from "../../lib/desktop/network.ts";

type HostFetch = Pick<NonNullable<Window["lumavane"]>["agent"], "fetch" | "abortFetch">;

/** Has the host send a request whose answer no page may read. It ends with the signal. */
export async function fetchThroughHost(
  { fetch: ask, abortFetch }: HostFetch,
  request: Omit<FetchProxyRequest, "id">,
  signal: AbortSignal | undefined,
): Promise<FetchProxyReply> {
  const id = crypto.randomUUID();
  const over = new AbortController();
  const stopped = new Promise<never>((_, reject) => {
    const stop = () => {
      void abortFetch(id).catch(() => undefined);
      reject(signal?.reason);
    };
    signal?.addEventListener("abort", stop, { signal: over.signal });
  });
  try {
    const reply = await Promise.race([ask({ id, ...request }), stopped]);
    if (reply.error !== undefined) throw new Error(reply.error);
    return reply;
  } finally {
    // Takes the listener off the signal, which may outlive this request and would otherwise abort
    // an id that is done.
    over.abort();
  }
}
