/*
 * Recognises the link that the browser opens once the user has signed in, and passes its code and
 * state to a single listener. A link can come with the arguments of the first start, through an
 * open-url event, or with the arguments of a second start that the instance lock turned away. All
 * three ways lead through the router, so a link may come before or after somebody listens.
 */
import type { Shell } from "./shell/types.ts";
import { hasCredentials } from "./window-rules.ts";

export const DESKTOP_SCHEME = "ai.lumavane.desktop";
export const DESKTOP_REDIRECT_URI = `${DESKTOP_SCHEME}:/oauth/callback`;

/** What the browser hands back when the user has signed in there. */
export interface DesktopAuthCallback {
  code: string;
  state: string;
}

export function parseDesktopAuthCallback(rawUrl: string): DesktopAuthCallback | null {
  const url = URL.parse(rawUrl);
  if (!url || url.protocol !== `${DESKTOP_SCHEME}:` || url.host || hasCredentials(url)) return null;
  // The raw text is searched because `url.hash` is also empty for a link that ends in a bare `#`.
  if (url.pathname !== "/oauth/callback" || rawUrl.includes("#")) return null;
  const code = url.searchParams.get("code");
  const state = url.searchParams.get("state");
  // A repeated `code` or an additional parameter makes the size 3, and the link is refused.
  return code && state && url.searchParams.size === 2 ? { code, state } : null;
}

/** Brings sign-in links to whoever waits for them. One link that comes before anybody listens is kept. */
export class DesktopAuthCallbackRouter {
  private pending: DesktopAuthCallback | null = null;
  private listener: ((callback: DesktopAuthCallback) => void) | null = null;

  /**
   * True means that the link was ours, even if another is already waiting and this one is dropped.
   */
  handleUrl(rawUrl: string): boolean {
    const callback = parseDesktopAuthCallback(rawUrl);
    if (!callback) return false;
    if (this.listener) this.listener(callback);
    else this.pending ??= callback;
    return true;
  }

  handleArguments(args: readonly string[]): boolean {
    const link = args.find((argument) => parseDesktopAuthCallback(argument));
    return link !== undefined && this.handleUrl(link);
  }

  attach(listener: (callback: DesktopAuthCallback) => void): () => void {
    this.listener = listener;
    const { pending } = this;
    this.pending = null;
    if (pending) listener(pending);
    return () => {
      // A late detach from a replaced listener leaves its successor in place.
      if (this.listener === listener) this.listener = null;
    };
  }
}

type LinkShell = Pick<Shell, "takeInstanceLock" | "quit" | "onOpenUrl" | "onSecondInstance">;

/** False when the program already runs: the other one gets our arguments, this one ends. */
export function registerDesktopAuthDeepLinks(
  shell: LinkShell,
  router: DesktopAuthCallbackRouter,
  initialArguments: readonly string[],
  focusExistingWindow: () => void,
): boolean {
  if (!shell.takeInstanceLock()) {
    shell.quit();
    return false;
  }
  router.handleArguments(initialArguments);
  shell.onOpenUrl((url, preventDefault) => {
    if (router.handleUrl(url)) preventDefault();
  });
  shell.onSecondInstance((args) => {
    router.handleArguments(args);
    focusExistingWindow();
  });
  return true;
}
