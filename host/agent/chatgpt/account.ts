import { randomUUID } from "node:crypto";
import type { AuthEvent, AuthPrompt, CredentialStore, OAuthAuth } from "@earendil-works/pi-ai";
import type { ChatGptAuthStatus, ChatGptPrompt } from "#lib/desktop/chatgpt.ts";
import { raceAbort } from "#lib/race-abort.ts";
import { CHATGPT_PROVIDER } from "../sessions/tool-selection.ts";
import { errorCodeOf } from "./failures.ts";
import { checkedSignInAddress } from "./sign-in-requests.ts";

export interface AccountOptions {
  credentials: CredentialStore;
  /** Whether a sign-in could be kept; may wait for the user. */
  canKeep(): Promise<boolean>;
  loadSignIn(): Promise<Pick<OAuthAuth, "login">>;
  openExternal(url: string): Promise<void>;
  onStatus(status: ChatGptAuthStatus): void;
  /** Ends what runs on the subscription. */
  stopWork(): Promise<void>;
  /** Where the browser is told to come back to, when the environment says so. */
  callbackHost?: string | undefined;
}

interface Attempt {
  abort: AbortController;
  ended: Promise<void>;
  question?: { prompt: ChatGptPrompt; answer(value: string): void };
}

/** The user gave up: no failure to tell of. */
const CANCELLED = new Error("cancelled");
const SIGNED_OUT: ChatGptAuthStatus = { state: "signed-out" };

export type ChatGptAccount = ReturnType<typeof createChatGptAccount>;

/** Signs the user in to the subscription and out again, one at a time, and knows how it stands. */
export function createChatGptAccount(options: AccountOptions) {
  const { credentials } = options;
  let status = SIGNED_OUT;
  /** Grows with each published status: a question asked before must not overwrite it. */
  let revision = 0;
  let attempt: Attempt | undefined;
  let isSigningOut = false;
  let isDisposed = false;

  function publish(next: ChatGptAuthStatus): void {
    revision += 1;
    status = next;
    if (!isDisposed) options.onStatus(next);
  }

  async function getStatus(): Promise<ChatGptAuthStatus> {
    if (attempt || isSigningOut || status.state === "error") return status;
    const asked = revision;
    let found: ChatGptAuthStatus;
    try {
      found = (await credentials.read(CHATGPT_PROVIDER)) ? { state: "signed-in" } : SIGNED_OUT;
    } catch (failure) {
      found = { state: "error", errorCode: errorCodeOf(failure, "storage_failed") };
    }
    if (revision === asked) status = found;
    return status;
  }

  function ask(current: Attempt, { signal, ...question }: AuthPrompt): Promise<string> {
    const stopped = AbortSignal.any([current.abort.signal, ...(signal ? [signal] : [])]);
    if (stopped.aborted) return Promise.reject(CANCELLED);
    return new Promise((resolve, reject) => {
      const prompt: ChatGptPrompt = { id: randomUUID(), type: question.type };
      if (question.type === "select") prompt.options = question.options.map(({ id, label }) => ({ id, label }));
      const close = () => {
        stopped.removeEventListener("abort", withdraw);
        if (current.question === open) delete current.question;
      };
      const withdraw = () => {
        close();
        reject(CANCELLED);
      };
      const open = {
        prompt,
        answer(value: string) {
          close();
          publish({ state: "signing-in" });
          resolve(value);
        },
      };
      stopped.addEventListener("abort", withdraw);
      current.question = open;
      publish({ state: "signing-in", prompt });
    });
  }

  /** Never fails: the runtime would leave its door for the browser open for good, and the next sign-in without one. */
  function tell({ abort }: Attempt, event: AuthEvent): void {
    if (abort.signal.aborted) return;
    const fail = (failure: unknown) => abort.abort(failure);
    try {
      if (event.type === "auth_url") options.openExternal(checkedSignInAddress(event.url)).catch(fail);
      if (event.type === "device_code") {
        const { userCode } = event;
        const verificationUri = checkedSignInAddress(event.verificationUri);
        publish({ state: "signing-in", deviceCode: { userCode, verificationUri } });
      }
    } catch (failure) {
      fail(failure);
    }
  }

  async function signInWith(current: Attempt): Promise<void> {
    const { signal } = current.abort;
    // The system may be asking the user for a password meanwhile, and he may rather give up here.
    if (!(await raceAbort(options.canKeep(), signal))) throw new Error("chatgpt_protection_unavailable");
    const { login } = await options.loadSignIn();
    signal.throwIfAborted();
    const credential = await login({
      signal,
      prompt: (prompt) => ask(current, prompt),
      notify: (event) => tell(current, event),
    });
    await credentials.modify(CHATGPT_PROVIDER, async () => credential, { signal });
    if (signal.aborted) await credentials.delete(CHATGPT_PROVIDER);
    signal.throwIfAborted();
  }

  async function run(current: Attempt): Promise<void> {
    let outcome: ChatGptAuthStatus = { state: "signed-in" };
    try {
      await signInWith(current);
    } catch (failure) {
      const { signal } = current.abort;
      const reason = signal.aborted ? signal.reason : failure;
      outcome = reason === CANCELLED ? SIGNED_OUT : { state: "error", errorCode: errorCodeOf(reason, "login_failed") };
    }
    attempt = undefined;
    publish(outcome);
  }

  async function cancelSignIn(): Promise<void> {
    attempt?.abort.abort(CANCELLED);
    await attempt?.ended;
  }

  const isReady = async (): Promise<boolean> =>
    (await getStatus()).state === "signed-in" && !isSigningOut && !isDisposed;

  return {
    getStatus,
    isReady,
    cancelSignIn,

    /** Settles when it has begun: how it goes on is told by the status. */
    signIn(): void {
      if (isDisposed || isSigningOut || attempt) return;
      const { callbackHost } = options;
      // Elsewhere others could take the answer of the browser.
      if (callbackHost && callbackHost !== "127.0.0.1" && callbackHost !== "localhost") {
        publish({ state: "error", errorCode: "unavailable" });
        return;
      }
      const current: Attempt = { abort: new AbortController(), ended: Promise.resolve() };
      attempt = current;
      publish({ state: "signing-in" });
      current.ended = run(current);
    },

    respond(id: string, value: string): void {
      const question = attempt?.abort.signal.aborted ? undefined : attempt?.question;
      const choices = question?.prompt.options;
      if (question?.prompt.id !== id || (choices && !choices.some((choice) => choice.id === value))) {
        throw new Error("invalid_auth_response");
      }
      question.answer(value);
    },

    async signOut(): Promise<void> {
      if (isSigningOut) return;
      isSigningOut = true;
      publish(SIGNED_OUT);
      try {
        await cancelSignIn();
        // Nobody stays signed in because something didn't stop.
        await options.stopWork().finally(() => credentials.delete(CHATGPT_PROVIDER));
        publish(SIGNED_OUT);
      } catch (failure) {
        publish({ state: "error", errorCode: errorCodeOf(failure, "storage_failed") });
        throw new Error("chatgpt_logout_failed");
      } finally {
        isSigningOut = false;
      }
    },

    dispose(): void {
      isDisposed = true;
      attempt?.abort.abort(CANCELLED);
    },
  };
}
