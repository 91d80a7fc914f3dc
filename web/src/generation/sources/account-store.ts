import { create } from "zustand";
import type { AccountSnapshot, AccountState } from "../../lib/desktop/account.ts";
import type { AccountBridge } from "../../lib/desktop/types.ts";

/** The host's account state, or what the page says when it can't reach it. */
export type PageAccountState = AccountState | { state: "error"; code: "account_bridge_failed" };

export interface AccountStore {
  account: PageAccountState;
  initialized: boolean;
  initialize: () => Promise<void>;
  signIn: () => Promise<void>;
  signOut: () => Promise<void>;
  refresh: () => Promise<void>;
  openAccountPage: () => Promise<void>;
  retrySignIn: () => Promise<void>;
  cancelSignIn: () => Promise<void>;
  dispose: () => void;
}

const SIGNED_OUT: PageAccountState = { state: "signed-out" };
const bridge = () => globalThis.window?.lumavane?.account;

/** Rises with every state that arrives and with every disposal: an answer from before it is out of date. */
let changes = 0;
let unsubscribe: (() => void) | null = null;
let initializing: Promise<void> | null = null;
const acting = new Map<string, Promise<void>>();

export const useAccountStore = create<AccountStore>()((set, get) => {
  const read = async (account: AccountBridge) => {
    unsubscribe ??= account.onChanged((state) => {
      changes += 1;
      set({ account: state, initialized: true });
    });
    const before = changes;
    try {
      const state = await account.getState();
      if (changes === before) set({ account: state, initialized: true });
    } catch {
      if (changes === before) set({ account: { state: "error", code: "account_bridge_failed" }, initialized: true });
    }
  };

  /** The same action runs once at a time. Another one doesn't wait for it: who signs out during a refresh means it. */
  const act = (name: "signIn" | "signOut" | "refresh" | "openAccountPage") => () => {
    const account = bridge();
    if (!account) return Promise.resolve();
    const running = acting.get(name);
    if (running !== undefined) return running;
    const action = account[name]().finally(() => {
      if (acting.get(name) === action) acting.delete(name);
    });
    acting.set(name, action);
    return action;
  };

  return {
    account: SIGNED_OUT,
    initialized: false,
    initialize: () => {
      if (get().initialized) return Promise.resolve();
      const account = bridge();
      if (!account) {
        set({ account: SIGNED_OUT, initialized: true });
        return Promise.resolve();
      }
      if (initializing) return initializing;
      const running = read(account).finally(() => {
        if (initializing === running) initializing = null;
      });
      initializing = running;
      return running;
    },
    signIn: act("signIn"),
    signOut: act("signOut"),
    refresh: act("refresh"),
    openAccountPage: act("openAccountPage"),
    retrySignIn: async () => {
      await bridge()?.retrySignIn();
    },
    cancelSignIn: async () => {
      // One that still waits for a silent cloud must not stand in for the next.
      acting.delete("signIn");
      await bridge()?.cancelSignIn();
    },
    dispose: () => {
      changes += 1;
      unsubscribe?.();
      unsubscribe = null;
      initializing = null;
      acting.clear();
      set({ account: SIGNED_OUT, initialized: false });
    },
  };
});

/** What there is to show of the account: while it loads, its earlier snapshot. */
export const shownSnapshot = (account: PageAccountState): AccountSnapshot | null => {
  if (account.state === "ready" || account.state === "stale") return account.snapshot;
  return (account.state === "loading" && account.previous) || null;
};

/** Whose plan is used now. */
export const currentAccountId = (): string | undefined =>
  shownSnapshot(useAccountStore.getState().account)?.account.subjectId;
