/*
 * Plays the whole sign-in against a played cloud: account, client, router of links and stored
 * session run together, and only the browser, the cloud's replies and sometimes the clock are
 * under the test's control. Most tests begin with start, change the next reply or all replies, act
 * as the user would, and then look at the published state, the requests counted and the file on
 * disk. Several clients over one played cloud stand for successive starts of the program, since
 * they share its stored session but no memory. The last tests take the session store and the
 * catalogue's reader by themselves.
 */
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { afterEach, expect, test, vi } from "vitest";
import type { AccountState } from "#lib/desktop/account.ts";
import { linkBack } from "../../tests/stand-ins/cloud.ts";
import type { StandInReply } from "../../tests/stand-ins/contract.ts";
import { createFakeShell } from "../shell/fake.ts";
import { DesktopAuthCallbackRouter } from "../sign-in-links.ts";
import { createAccount } from "./account.ts";
import { readCatalogue } from "./catalogue.ts";
import { createCloudClient } from "./client.ts";
import { ORIGIN, startPlayedCloud } from "./played-cloud.ts";
import { createSessionStore } from "./session-store.ts";

// Some tests replace the timers and don't put them back themselves, even less so when they fail
// midway.
afterEach(() => void vi.useRealTimers());

/**
 * Method and path together name a route, both for setting its next reply and for counting its
 * requests.
 */
const EXCHANGE = "POST /v1/auth/desktop/exchange";
const REFRESH = "POST /v1/auth/desktop/refresh";

/**
 * Starts the program once, with the browser replaced by a list of the addresses it was told to
 * open. Passing the cloud of an earlier start gives a second start that finds the session the
 * first one stored.
 */
function start(cloud = startPlayedCloud(), canComeBack = true) {
  const opened: string[] = [];
  const states: AccountState[] = [];
  const links = new DesktopAuthCallbackRouter();
  const client = cloud.createClient();
  const account = createAccount({
    cloud: client,
    links,
    openExternal: async (url) => void opened.push(url),
    webOrigin: ORIGIN,
    canComeBack,
    device: { name: "desk", platform: "linux" },
    onState: (state) => states.push(state),
  });
  const name = () => account.getState().state;
  return {
    ...cloud,
    cloud,
    client,
    account,
    opened,
    states,
    name,
    // Returns before the account has dealt with the callback, because the router's listener
    // doesn't wait for accept. Tests that expect a change of state after an exchange therefore
    // poll for it.
    comeBack: (address = opened.at(-1) ?? "") => links.handleUrl(linkBack(address)),
    async signIn() {
      await account.signIn();
      links.handleUrl(linkBack(opened.at(-1) ?? ""));
      await vi.waitFor(() => expect(name()).toBe("ready"));
    },
  };
}

test("where no browser can bring the user back, he is told so at once", async () => {
  // Undefined picks the default cloud. With canComeBack false the account gives up before it makes
  // secrets or sends a request, so no page is opened.
  const { account, opened } = start(undefined, false);
  await account.signIn();
  expect(account.getState()).toEqual({ state: "error", code: "auth_return_impossible" });
  expect(opened).toEqual([]);
});

test("a sign-in by the browser outlasts the program, and its file holds no token", async () => {
  const first = start();
  // The second call finds the first still starting and gets the same work. The call after them
  // finds an attempt that hasn't expired and settles at once, so three calls open one page.
  await Promise.all([first.account.signIn(), first.account.signIn()]);
  await first.account.signIn();
  expect(first.opened).toHaveLength(1);
  const page = new URL(first.opened[0] ?? "");
  expect([page.pathname, [...page.searchParams.keys()]]).toEqual(["/auth/desktop", ["request_id", "state"]]);
  first.comeBack();
  await vi.waitFor(() => expect(first.name()).toBe("ready"));
  // The first callback has used up the attempt, so the same link coming in again is ignored and
  // the account stays ready.
  first.comeBack();
  expect(first.account.getState()).toMatchObject({ snapshot: { subscription: { plan: "pro" } } });
  const stored = readFileSync(first.path, "utf8");
  expect(Object.keys(JSON.parse(stored))).toEqual(["version", "ciphertext"]);
  // The stored session has a field named refreshToken, so finding this word would mean that the
  // file is written in plain text.
  expect(stored).not.toContain("refresh");

  // Both starts exist before either restores. Each restore spends the stored refresh token, so the
  // second succeeds only if the first has written its successor to the file.
  for (const restart of [start(first.cloud), start(first.cloud)]) {
    await restart.account.restore();
    expect([restart.name(), restart.opened]).toEqual(["ready", []]);
  }
});

test("only the browser of the present attempt signs in", async () => {
  const { account, opened, comeBack, name, next, count } = start();
  await account.signIn();
  await account.retrySignIn();
  const [first = "", second = ""] = opened;
  // Retrying put the first attempt's state among those given up, so its browser is ignored without
  // harming the second attempt.
  comeBack(first);
  expect(name()).toBe("signing-in");
  // A state that was never handed out is different: it uses up the present attempt and ends in an
  // error.
  comeBack(second.replace(/state=.*/, "state=guessed"));
  expect(account.getState()).toEqual({ state: "error", code: "auth_callback_invalid" });

  await account.signIn();
  await account.cancelSignIn();
  comeBack();
  expect([name(), count(EXCHANGE)]).toEqual(["signed-out", 0]);

  // The user cancels while the cloud still owes its answer. When it comes, the wish it belongs to
  // is over, so its page isn't opened and the count stays at the 3 pages from before.
  const late = Promise.withResolvers<StandInReply>();
  next.set("POST /v1/auth/desktop/start", late.promise);
  const starting = account.signIn();
  await account.cancelSignIn();
  late.resolve({ body: { request_id: "r", authorization_url: `${ORIGIN}/auth/desktop`, expires_at: "2999-01-01" } });
  await starting;
  expect([name(), opened.length]).toEqual(["signed-out", 3]);

  // This page lies outside webOrigin, so the attempt fails before the browser is called.
  next.set("POST /v1/auth/desktop/start", {
    body: { request_id: "r", authorization_url: "https://elsewhere.test/auth/desktop", expires_at: "2999-01-01" },
  });
  await account.signIn();
  expect([account.getState(), opened.length]).toEqual([{ state: "error", code: "auth_start_failed" }, 3]);

  await account.signIn();
  // The server's own code decides here: without grant_expired, a failed exchange would be told as
  // auth_callback_invalid.
  next.set(EXCHANGE, { status: 400, body: { error: "grant_expired" } });
  comeBack();
  await vi.waitFor(() => expect(account.getState()).toEqual({ state: "error", code: "auth_expired" }));
});

test("signed out stays signed out, whatever settles later", async () => {
  const { account, signIn, comeBack, name, next, path, play, client, count } = start();
  await signIn();
  // The cloud no longer answers, yet signing out settles: the file is removed first, and nobody
  // waits for the request that takes the device off the account.
  play.reply = { lost: "silent" };
  await account.signOut();
  expect([name(), existsSync(path)]).toEqual(["signed-out", false]);

  play.reply = undefined;
  await account.signIn();
  const exchanged = Promise.withResolvers<StandInReply>();
  next.set(EXCHANGE, exchanged.promise);
  comeBack();
  // Signing out overtakes the exchange that is still waiting for its answer.
  await account.signOut();
  const session = {
    subject_id: "mia",
    device_id: "late",
    access_token: "access.late.1",
    access_token_expires_at: "2999-01-01",
    refresh_token: "refresh.late.1",
    refresh_token_expires_at: "2999-01-01",
  };
  exchanged.resolve({ body: session });
  // The late answer did create a device at the cloud. As nobody wants it any more, the client
  // doesn't store it and asks the cloud to delete it, which is the request counted here.
  await vi.waitFor(() => expect(count("DELETE /v1/devices/late")).toBe(1));
  expect([name(), existsSync(path), client.hasSession()]).toEqual(["signed-out", false, false]);
});

test("a cloud that is away at the start, or right after signing in, is asked again each minute", async () => {
  const cloud = startPlayedCloud();
  await cloud.signedIn();
  // Only these two are replaced. The date goes on as usual, and setImmediate, needed further down,
  // still runs.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const fresh = start();
  await fresh.account.signIn();
  // One missing section fails the very first snapshot, because there are no earlier values to fill
  // the gap. The account has been signed in but not seen, so it sets the timer for another try.
  fresh.next.set("GET /v1/usage/summary", { status: 503 });
  fresh.comeBack();
  await vi.waitFor(() => expect(fresh.name()).toBe("error"));
  await vi.advanceTimersByTimeAsync(60_000);
  await vi.waitFor(() => expect(fresh.name()).toBe("ready"));

  const { account, play, name, states } = start(cloud);
  play.reply = { lost: "cut" };
  await account.restore();
  expect(account.getState()).toEqual({ state: "error", code: "account_refresh_failed" });
  // The repeated try is a quiet one: when it fails as well, nothing is published and the number of
  // states stays as it is.
  const told = states.length;
  await vi.advanceTimersByTimeAsync(60_000);
  await vi.waitFor(() => expect(cloud.count(REFRESH)).toBe(2));
  // The count rises when the request is sent. This lets its failure reach the account before the
  // states are compared.
  await new Promise(setImmediate);
  expect([name(), states.length]).toEqual(["error", told]);
  // Who signs in anew meanwhile, in vain, is signed in all the same once the cloud is back.
  await account.signIn();
  expect(account.getState()).toEqual({ state: "error", code: "auth_start_failed" });
  const starting = account.signIn();
  // Cancelling clears the timer along with the attempt. The earlier session hasn't been seen yet,
  // so the account returns to its error, not to signed-out, and sets the timer anew.
  await account.cancelSignIn();
  await starting;
  play.reply = undefined;
  await vi.advanceTimersByTimeAsync(60_000);
  await vi.waitFor(() => expect(name()).toBe("ready"));
});

test("a spent token is never lost: its late answer is kept, and the end of the program waits for it", async () => {
  const cloud = startPlayedCloud();
  await cloud.signedIn();
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const answer = Promise.withResolvers<StandInReply>();
  cloud.next.set(REFRESH, answer.promise);
  const client = cloud.createClient();
  // Both calls need an access token and share one renewal, hence the single request counted below.
  const waiting = Promise.allSettled([client.getSnapshot(), client.getModels()]);
  await vi.waitFor(() => expect(cloud.count(REFRESH)).toBe(1));
  // After 15 seconds the callers give up, but the renewal goes on, since it was started without
  // their signal. Breaking it off would lose the only successor of the token already spent.
  await vi.advanceTimersByTimeAsync(15_000);
  expect((await waiting).map((one) => one.status === "rejected" && one.reason.code)).toEqual([
    "cloud_request_failed",
    "cloud_request_failed",
  ]);
  // Closing begins while the renewal is under way and has to wait until its answer is written.
  const closing = client.close();
  // The device must be the stored one, or the client refuses the answer and keeps the old token.
  const body = { subject_id: "mia", device_id: "device", access_token: "a", refresh_token: "refresh.device.new" };
  const expiries = { access_token_expires_at: "2999-01-01", refresh_token_expires_at: "2999-01-01" };
  answer.resolve({ body: { ...body, ...expiries } });
  await closing;
  expect(await cloud.store.load()).toEqual({ refreshToken: "refresh.device.new", deviceId: "device" });

  cloud.next.set(REFRESH, new Promise(() => {}));
  const silent = cloud.createClient();
  silent.restore().catch(() => {});
  // The renewal must have been sent before close is called. Otherwise there would be nothing under
  // way, and close would end at once without showing its limit of 3 seconds.
  await vi.waitFor(() => expect(cloud.count(REFRESH)).toBe(2));
  const ended = vi.fn();
  void silent.close().then(ended);
  await vi.advanceTimersByTimeAsync(3_000);
  expect(ended).toHaveBeenCalled();
});

test("a full disk signs nobody out: the new token is written as soon as there is room", async () => {
  const cloud = startPlayedCloud();
  await cloud.signedIn();
  let now = Date.now();
  const change = vi.fn(cloud.store.change);
  const client = createCloudClient({
    ...{ origin: ORIGIN, fetch: cloud.fetch, store: { ...cloud.store, change } },
    now: () => now,
  });
  const full = vi.spyOn(console, "error").mockImplementation(() => {});
  // Writing fails while loading still works, so the file goes on holding the token that was spent
  // first.
  change.mockRejectedValue(new Error("ENOSPC"));
  for (const expected of [1, 2]) {
    expect(await client.getReferral()).toMatchObject({ code: "mia-1" });
    expect(cloud.count(REFRESH)).toBe(expected);
    // Two hours on, the access token has run out and the next request must renew it.
    now += 2 * 3_600_000;
  }
  full.mockRestore();
  const sent = cloud.seen.filter(({ route }) => route === REFRESH).map(({ body }) => body);
  // The second renewal sends the token kept in memory. Sending the one from the file again would
  // mean using a spent token.
  expect(sent[1]).not.toEqual(sent[0]);
  change.mockImplementation(cloud.store.change);
  // With room on the disk again, close writes the token still held in memory. The restart below
  // has nothing but the file and proves that it got there.
  await client.close();
  const restart = start(cloud);
  await restart.account.restore();
  expect(restart.name()).toBe("ready");
});

test("access tokens are renewed in time, once for all, and only a refusal ends the session", async () => {
  const cloud = startPlayedCloud();
  await cloud.signedIn();
  let now = Date.now();
  const client = cloud.createClient(() => now);
  await client.getReferral();
  const refreshes = () => cloud.count(REFRESH);
  const hour = 3_600_000;
  // With 180 seconds left nothing is renewed. With 100 left, below the limit of 120, the renewal
  // runs beside the requests; with 20 left, below 30, the requests wait for it. The first request
  // of all made the count 1.
  for (const [left, expected] of [
    [180_000, 1],
    [100_000, 2],
    [20_000, 3],
  ] as const) {
    const before = await cloud.store.load();
    const isRenewed = expected > refreshes();
    now = Date.now() + hour - left;
    // Two requests at once must not raise the count by more than one.
    await Promise.all([client.getReferral(), client.getReferral()]);
    await vi.waitFor(() => expect(refreshes(), `${left} ms left`).toBe(expected));
    // A renewal beside the requests ends when the new token is written.
    if (isRenewed) await vi.waitFor(async () => expect(await cloud.store.load()).not.toEqual(before));
    // The store can show the new token before the client has taken over the new session and
    // cleared its running renewal. The pause lets these steps finish before the next round.
    await new Promise((resolve) => setTimeout(resolve, 10));
    now = Date.now();
  }

  // A refused access token is renewed and the request sent once more, so the caller notices
  // nothing.
  cloud.next.set("GET /v1/me/referral", { status: 401 });
  expect(await client.getReferral()).toMatchObject({ code: "mia-1" });
  expect(refreshes()).toBe(4);
  cloud.next.set("GET /v1/me/referral", { status: 401 });
  // A cloud in trouble says nothing about the token, so the failure is passed on and the session
  // stays. Below, a 400 to the same request is a refusal, which removes session and file.
  cloud.next.set(REFRESH, { status: 503 });
  await expect(client.getReferral()).rejects.toMatchObject({ code: "cloud_request_failed", status: 503 });
  expect(client.hasSession()).toBe(true);
  cloud.next.set("GET /v1/me/referral", { status: 401 });
  cloud.next.set(REFRESH, { status: 400 });
  await expect(client.getReferral()).rejects.toMatchObject({ code: "session_revoked" });
  expect([client.hasSession(), existsSync(cloud.path)]).toEqual([false, false]);
});

test("sections that can't be read keep their earlier values", async () => {
  const { signIn, next, account, client } = start();
  await signIn();
  next.set("GET /v1/usage/summary", { status: 500 });
  await account.refresh();
  expect(account.getState()).toMatchObject({
    state: "stale",
    snapshot: { usage: { balance: 1200 }, staleSections: ["usage"] },
  });
  // An answer about another subject counts as unread, even though it arrived in order: the balance
  // stays 1200 and doesn't become 1.
  next.set("GET /v1/usage/summary", { body: { subject_id: "another", balance: 1 } });
  expect(await client.getSnapshot()).toMatchObject({ usage: { balance: 1200 }, staleSections: ["usage"] });
});

test("the stored session has one writer, and whoever isn't signed in is never asked for the key store", async () => {
  const { path } = startPlayedCloud();
  const { secrets } = createFakeShell();
  const available = vi.fn(secrets.available);
  const store = createSessionStore(path, { ...secrets, available });
  expect(await store.load()).toBeNull();
  await store.clear();
  expect(available).not.toHaveBeenCalled();

  const session = { refreshToken: "one", deviceId: "device" };
  const gateway = { tokenId: "t", secret: "s", expiresAt: "2999-01-01", modelIds: ["a"] };
  await store.change(() => session);
  // Both changes start from the same moment, yet each must build on the other's result. If both
  // read the same session, the later write would undo the new token or the gateway.
  await Promise.all([
    store.change((current) => current && { ...current, refreshToken: "two" }),
    store.change((current) => current && { ...current, gateway }),
  ]);
  expect(await store.load()).toEqual({ ...session, refreshToken: "two", gateway });
  const twice = { ...session, gateway: { ...gateway, modelIds: ["a", "a"] } };
  await expect(store.change(() => twice)).rejects.toThrow("invalid_auth_session");

  // The change was asked for before the clearing, yet it ends with null and no file. Otherwise a
  // renewal under way could bring back a session after the user has signed out.
  const late = store.change((current) => current && { ...current, refreshToken: "three" });
  await store.clear();
  expect([await late, existsSync(path)]).toEqual([null, false]);

  const locked = createSessionStore(path, createFakeShell({ keyStore: false }).secrets);
  await expect(locked.change(() => session)).rejects.toThrow("secure_storage_unavailable");
  await store.change(() => session);
  // Without a key store the session can't be read, but the file stays for a start that has one.
  // Content that can't be a session, as written next, is removed on loading.
  expect([await locked.load(), existsSync(path)]).toEqual([null, true]);
  writeFileSync(path, JSON.stringify({ version: 2, ciphertext: "" }));
  expect([await store.load(), existsSync(path)]).toEqual([null, false]);
});

test("one wrong field refuses the whole catalogue", () => {
  const model = { id: "a", name: "A", capability: "image", execution: "remote_task" };
  const slot = { field: "first", kind: "image", required: true, accept_types: ["image/png"] };
  const spec = { resolutions: ["1K"] };
  const read = (...models: object[]) => readCatalogue({ subject_id: "mia", models }, "mia");
  const whole = { ...model, spec, input_slots: [slot] };
  // A field the reader doesn't know is left out of the result and refuses nothing.
  expect(read({ ...whole, price: 3 })).toEqual([whole]);
  // The first entry fails for repeating the id "a". The others take the id "b", so each can fail
  // only for its own wrong field.
  for (const wrong of [
    model,
    { ...model, id: "b", capability: "smell" },
    { ...model, id: "b", input_modalities: ["text"] },
    { ...model, id: "b", capability: "text", input_modalities: ["image", "text"] },
    { ...model, id: "b", spec: { ...spec, colours: [] } },
    { ...model, id: "b", input_slots: [{ ...slot, extra: 1 }] },
    { ...model, id: "b", input_slots: [slot, slot] },
    { ...model, id: "b", video_specs: [{}] },
  ])
    expect(() => read(model, wrong), JSON.stringify(wrong)).toThrow("invalid_cloud_response");
  // Even an empty list is refused when it belongs to another subject.
  expect(() => readCatalogue({ subject_id: "mia", models: [] }, "zoe")).toThrow("invalid_cloud_response");
});
