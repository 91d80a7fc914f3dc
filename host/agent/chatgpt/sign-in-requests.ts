import { publishedOrigin } from "#lib/services.ts";
import { hasCredentials } from "../../window-rules.ts";

const SIGN_IN = publishedOrigin("chatgpt-sign-in");

/** An address that the sign-in gives to the user: it must be the service's own. */
export function checkedSignInAddress(raw: string): string {
  const url = new URL(raw);
  if (url.origin !== SIGN_IN || hasCredentials(url)) throw new Error("unsafe_auth_url");
  return url.href;
}

/** The same address at another origin. */
export const atOrigin = (origin: string, { pathname, search }: URL): URL => new URL(pathname + search, origin);

/**
 * The runtime's sign-in sends its requests through the process's own `fetch` and takes no other. This leads those to the
 * service where they are wanted, and leaves all others alone. Gives back what undoes it.
 */
export function routeSignInRequests(send: typeof fetch, origin: string): () => void {
  const before = globalThis.fetch;
  const route: typeof fetch = async (input, init) => {
    const url = new URL(input instanceof Request ? input.url : String(input));
    if (url.origin !== SIGN_IN || hasCredentials(url)) return before(input, init);
    const target = atOrigin(origin, url);
    try {
      return await send(input instanceof Request ? new Request(target, input) : target, init);
    } catch (cause) {
      throw new Error("chatgpt_network_failed", { cause });
    }
  };
  globalThis.fetch = route;
  return () => {
    if (globalThis.fetch === route) globalThis.fetch = before;
  };
}
