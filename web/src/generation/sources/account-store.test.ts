/*
 * Tests the account store against a fake host whose answers are held back, so that each test
 * decides what arrives first. The store is one object for the whole module, so its state and its
 * running actions are cleared after each test. Covered are races between pushed and read states,
 * disposal during a read, and actions that overlap or find no host.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { AccountState } from "../../lib/desktop/account.ts";
import { useAccountStore } from "./account-store.ts";

const store = useAccountStore.getState;

function deferred<T>() {
  let resolve: (value: T) => void = () => {};
  let reject: (error: Error) => void = () => {};
  // The executor runs at once, inside the constructor, so both placeholders are replaced before
  // the return.
  const promise = new Promise<T>((...settle) => {
    [resolve, reject] = settle;
  });
  return { promise, resolve, reject };
}

/** A host whose answers wait until the test gives them. */
function fakeHost() {
  let push: (state: AccountState) => void = () => {};
  const read = deferred<AccountState>();
  const signIn = deferred<void>();
  const unsubscribe = vi.fn();
  const account = {
    getState: vi.fn(() => read.promise),
    signIn: vi.fn(() => signIn.promise),
    signOut: vi.fn(async () => {}),
    cancelSignIn: vi.fn(async () => {}),
    onChanged: vi.fn((listener: typeof push) => {
      push = listener;
      return unsubscribe;
    }),
  };
  vi.stubGlobal("window", { lumavane: { account } });
  // Wrapped in a function because `push` is replaced when the store subscribes; returning the
  // variable itself would hand out the empty placeholder.
  return { account, read, signIn, unsubscribe, push: (state: AccountState) => push(state) };
}

afterEach(() => {
  store().dispose();
  vi.unstubAllGlobals();
});

test("a pushed state wins over a read that was under way", async () => {
  const host = fakeHost();
  const ready = Promise.all([store().initialize(), store().initialize()]);
  // The store subscribes as soon as initialize() is called, so the listener is already there. The
  // push raises the change count, and the read that resolves next finds itself out of date.
  host.push({ state: "signing-in" });
  host.read.resolve({ state: "signed-out" });
  await ready;
  expect(store()).toMatchObject({ account: { state: "signing-in" }, initialized: true });
  expect([host.account.getState.mock.calls.length, host.account.onChanged.mock.calls.length]).toEqual([1, 1]);
});

test("a host that fails to answer is an error, unless the store was disposed meanwhile", async () => {
  const host = fakeHost();
  const first = store().initialize();
  store().dispose();
  const second = store().initialize();
  // Both initializations wait for this same promise. The first began before the disposal and must
  // stay silent; only the second may write the error.
  host.read.reject(new Error("gone"));
  await Promise.all([first, second]);
  expect(host.unsubscribe).toHaveBeenCalledOnce();
  expect(store().account).toEqual({ state: "error", code: "account_bridge_failed" });
});

test("an action runs once at a time and keeps no other waiting; without a host none does anything", async () => {
  const host = fakeHost();
  const running = store().signIn();
  // The very same promise comes back, not just an equal one. signOut() below goes through although
  // this sign-in is still open.
  expect(store().signIn()).toBe(running);
  await store().signOut();
  expect(host.account.signOut).toHaveBeenCalledOnce();
  host.signIn.resolve();
  await running;
  expect(host.account.signIn).toHaveBeenCalledOnce();

  // One that was given up while a silent cloud was waited for doesn't stand in for the next.
  host.account.signIn.mockReturnValueOnce(new Promise(() => {}));
  void store().signIn();
  await store().cancelSignIn();
  await store().signIn();
  // One call from the first part, one that never settles, and the one after the cancelling. Had
  // the given-up action stayed registered, the last signIn() would have waited on it without end.
  expect(host.account.signIn).toHaveBeenCalledTimes(3);
  vi.stubGlobal("window", {});
  await store().signIn();
  await store().initialize();
  expect(store()).toMatchObject({ account: { state: "signed-out" }, initialized: true });
});
