import type { AccountErrorCode, AccountSnapshot, AccountState } from "#lib/desktop/account.ts";
import type { DesktopAuthCallback, DesktopAuthCallbackRouter } from "../sign-in-links.ts";
import type { CloudClient } from "./client.ts";
import { CloudFailure } from "./failure.ts";
import { createSignInSecrets, isSameSecret, isSignInPage, type SignInSecrets } from "./sign-in.ts";

/** How soon an account is asked for again that couldn't be reached when the user was signed in. */
const TRY_AGAIN_MS = 60_000;

export interface AccountOptions {
  cloud: Pick<
    CloudClient,
    "startSignIn" | "exchange" | "restore" | "getSnapshot" | "logout" | "hasSession" | "onAccountChanged"
  >;
  links: DesktopAuthCallbackRouter;
  openExternal(url: string): Promise<void>;
  webOrigin: string;
  /** Whether the browser can bring the user back from signing in. */
  canComeBack: boolean;
  device: { name: string; platform: string };
  onState(state: AccountState): void;
  now?: () => number;
  createSecrets?: () => SignInSecrets;
}

interface Attempt extends SignInSecrets {
  expiresAt: number;
}

const snapshotOf = (state: AccountState): AccountSnapshot | undefined => {
  if (state.state === "ready" || state.state === "stale") return state.snapshot;
  return state.state === "loading" ? state.previous : undefined;
};

function errorCodeOf(failure: unknown, fallback: AccountErrorCode): AccountErrorCode {
  if (!(failure instanceof CloudFailure)) return fallback;
  const { code, serverCode } = failure;
  if (code === "session_revoked" || code === "secure_storage_unavailable") return code;
  return serverCode === "request_expired" || serverCode === "grant_expired" ? "auth_expired" : fallback;
}

/** Signing in by the system's browser, and what the page knows of the account. */
export function createAccount(options: AccountOptions) {
  const {
    cloud,
    links,
    openExternal,
    webOrigin,
    canComeBack,
    device,
    now = Date.now,
    createSecrets = createSignInSecrets,
  } = options;
  let state: AccountState = { state: "signed-out" };
  let attempt: Attempt | null = null;
  let starting: Promise<void> | null = null;
  let retrying: Promise<void> | null = null;
  /** Browsers may still come back from attempts that the user has given up. */
  const givenUp = new Set<string>();
  /** Each wish of the user about signing in or out ends what went before it. */
  let wish = 0;
  let reading = 0;
  /** He is, or may be, signed in, and his account hasn't been seen yet: also while he tries to sign in anew. */
  let isArriving = false;
  let again: NodeJS.Timeout | undefined;
  let isDisposed = false;

  function publish(next: AccountState): void {
    if (isDisposed) return;
    if (next.state === "signed-out") isArriving = false;
    state = next;
    options.onState(next);
  }

  /** Whoever may be signed in all the same, from an earlier start of the program, is asked for again. */
  function giveUp(code: AccountErrorCode): void {
    publish({ state: "error", code });
    tryAgainLater();
  }

  function newWish(): number {
    clearTimeout(again);
    if (attempt) givenUp.add(attempt.state);
    attempt = null;
    starting = null;
    retrying = null;
    reading += 1;
    wish += 1;
    return wish;
  }

  /** Asks for the account and tells how it stands. Quietly: only when there is something new. */
  async function read({ quietly = false } = {}): Promise<void> {
    clearTimeout(again);
    reading += 1;
    const mine = reading;
    const previous = snapshotOf(state);
    if (!quietly) publish({ state: "loading", ...(previous ? { previous } : {}) });
    let next: AccountState;
    try {
      const snapshot = await cloud.getSnapshot();
      next = snapshot.staleSections
        ? { state: "stale", snapshot, code: "account_refresh_failed" }
        : { state: "ready", snapshot };
    } catch (failure) {
      const code = errorCodeOf(failure, "account_refresh_failed");
      const isOver = previous && failure instanceof CloudFailure && failure.code === "signed_out";
      if (code === "session_revoked" || isOver) next = { state: "signed-out" };
      else if (previous) next = { state: "stale", snapshot: previous, code: "account_refresh_failed" };
      else next = { state: "error", code };
    }
    if (mine !== reading) return;
    if (!quietly || next.state !== "error") publish(next);
    tryAgainLater();
  }

  /** What a lost network holds up goes on by itself once there is one. */
  function tryAgainLater(): void {
    clearTimeout(again);
    if (!isArriving || state.state !== "error") return;
    again = setTimeout(() => void read({ quietly: true }), TRY_AGAIN_MS);
    again.unref();
  }

  async function start(mine: number): Promise<void> {
    if (!canComeBack) return giveUp("auth_return_impossible");
    publish({ state: "signing-in" });
    const secrets = createSecrets();
    try {
      const answer = await cloud.startSignIn({
        codeChallenge: secrets.codeChallenge,
        state: secrets.state,
        deviceName: device.name,
        platform: device.platform,
      });
      if (mine !== wish) return;
      const expiresAt = Date.parse(answer.expiresAt);
      const isPage = isSignInPage(answer.authorizationUrl, webOrigin, answer.requestId, secrets.state);
      if (!(expiresAt > now()) || !isPage) throw new Error("auth_start_failed");
      attempt = { ...secrets, expiresAt };
      await openExternal(answer.authorizationUrl);
    } catch (failure) {
      if (mine !== wish) return;
      attempt = null;
      giveUp(errorCodeOf(failure, "auth_start_failed"));
    }
  }

  function track(work: Promise<void>): Promise<void> {
    starting = work;
    return work.finally(() => {
      if (starting === work) starting = null;
    });
  }

  async function accept({ code, state: received }: DesktopAuthCallback): Promise<void> {
    if (givenUp.delete(received) || !attempt) return;
    const { codeVerifier, state: expected, expiresAt } = attempt;
    attempt = null;
    const mine = wish;
    if (!isSameSecret(expected, received)) return giveUp("auth_callback_invalid");
    if (expiresAt <= now()) return giveUp("auth_expired");
    reading += 1;
    publish({ state: "loading" });
    try {
      await cloud.exchange({ code, codeVerifier, state: expected }, () => mine === wish && !isDisposed);
    } catch (failure) {
      if (mine === wish) giveUp(errorCodeOf(failure, "auth_callback_invalid"));
      return;
    }
    if (mine !== wish) return;
    isArriving = true;
    await read();
  }

  const detach = links.attach((callback) => void accept(callback));
  // The cloud may end a session while anything else is asked of it.
  const forget = cloud.onAccountChanged(() => {
    if (cloud.hasSession() || !snapshotOf(state)) return;
    reading += 1;
    publish({ state: "signed-out" });
  });

  return {
    getState: () => state,

    async restore(): Promise<void> {
      const mine = wish;
      isArriving = true;
      publish({ state: "loading" });
      try {
        const isSignedIn = await cloud.restore();
        if (mine !== wish) return;
        if (isSignedIn) return await read();
        publish({ state: "signed-out" });
      } catch (failure) {
        if (mine !== wish) return;
        giveUp(errorCodeOf(failure, "account_refresh_failed"));
      }
    },

    /** Settles when the browser has been opened. */
    signIn(): Promise<void> {
      if (starting) return starting;
      if (state.state === "signing-in" && attempt && attempt.expiresAt > now()) return Promise.resolve();
      return track(start(newWish()));
    },

    retrySignIn(): Promise<void> {
      if (state.state !== "signing-in") return Promise.resolve();
      if (retrying) return retrying;
      const before = starting;
      const mine = newWish();
      const work = track(
        (async () => {
          await before;
          if (mine === wish) await start(mine);
        })(),
      );
      retrying = work;
      return work.finally(() => {
        if (retrying === work) retrying = null;
      });
    },

    async cancelSignIn(): Promise<void> {
      if (state.state !== "signing-in") return;
      newWish();
      if (isArriving) giveUp("account_refresh_failed");
      else publish({ state: "signed-out" });
    },

    refresh: () => read(),

    async signOut(): Promise<void> {
      const mine = newWish();
      await cloud.logout().finally(() => {
        if (mine === wish) publish({ state: "signed-out" });
      });
    },

    openAccountPage: () => openExternal(new URL("/account", webOrigin).href),

    dispose(): void {
      isDisposed = true;
      newWish();
      detach();
      forget();
    },
  };
}
