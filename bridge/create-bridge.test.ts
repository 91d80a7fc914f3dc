/*
 * Runs the whole bridge against a host in memory and checks what goes out and what the page gets
 * back. `setUp` builds both ends: a test puts answers into `replies` by channel, calls methods and
 * reads the messages from `sent`, or starts from the host's side with `push` and `askImage`. Each
 * call of `setUp` has lists and maps of its own, so no message passes from one test to another.
 */
import { expect, test, vi } from "vitest";
import type { AccountState } from "#lib/desktop/account.ts";
import type { AgentSessionEnvelope, CanvasImageReader } from "#lib/desktop/agent.ts";
import type { ChannelTable } from "#lib/desktop/channel.ts";
import type { ManagedModelRequest } from "#lib/desktop/managed-models.ts";
import { SECTIONS } from "#lib/desktop/sections.ts";
import { createBridge } from "./create-bridge.ts";
import type { BridgePort } from "./transport/types.ts";

/** The host's side in memory: answers by channel, and a record of what the bridge sent. */
function setUp({ cloud = "https://cloud.test" } = {}) {
  const sent: unknown[][] = [];
  // An `Error` put here makes the call reject. A channel without an entry answers `undefined`,
  // which the checks for objects refuse.
  const replies: Record<string, unknown> = {};
  const listeners = new Map<string, Set<(...args: unknown[]) => void>>();
  // Filled while `createBridge` runs. There is one place for it, whatever the channel, so a second
  // registration would replace the first.
  let request: ((message: unknown, port: BridgePort) => void) | undefined;
  const bridge = createBridge({
    environment: {
      platform: "linux",
      runtimeConfig: cloud ? { LUMAVANE_CLOUD_URL: cloud, LUMAVANE_GATEWAY_URL: cloud } : {},
    },
    invoke: async (...message) => {
      // Recorded before the answer is looked up, so a call that fails is in the list too.
      sent.push(message);
      const reply = replies[message[0]];
      if (reply instanceof Error) throw reply;
      return reply;
    },
    send: (...message) => void sent.push(message),
    on(channel, listener) {
      const set = listeners.get(channel) ?? new Set();
      listeners.set(channel, set.add(listener));
      return () => void set.delete(listener);
    },
    onPortRequest(_channel, listener) {
      request = listener;
      return () => {};
    },
  });
  const push = (channel: string, value: unknown) => {
    for (const listener of listeners.get(channel) ?? []) listener(value);
  };
  // Resolves only when the port is closed, with all answers posted until then. A handler that
  // forgot to close it would leave the test waiting until its time runs out.
  const askImage = () =>
    new Promise((resolve) => {
      const answers: unknown[] = [];
      request?.({ nodeId: "n" }, { postMessage: (answer) => void answers.push(answer), close: () => resolve(answers) });
    });
  return { bridge, sent, replies, push, askImage };
}

test("each method sends a fixed number of arguments on a channel of its own", async () => {
  const { bridge, sent } = setUp();
  await bridge.agent.prompt("s", "hi");
  await bridge.agent.listFolder("s", "/a", true);
  // Typed without parameters and then called with an event, as a button would do it. The channel
  // takes no arguments, so the message must hold its name alone.
  const click: () => Promise<void> = bridge.chatgpt.signIn;
  await (click as (event: unknown) => Promise<void>)({ type: "click" });
  await bridge.agentMemory.readProject("/w");
  // `before` is left out, so the message carries it as `undefined`; `toEqual` treats such a key of
  // an object as absent.
  await bridge.agentMemory.writeUser("x");
  bridge.tasks.setActiveCount(2);
  // `prompt` got two of its three arguments, and the third still goes out as `undefined`: the
  // length of an array does count for `toEqual`. Questions and tellings are in one list, in the
  // order of the calls.
  expect(sent).toEqual([
    ["agent:prompt", "s", "hi", undefined],
    ["agent:list-folder", "s", "/a", true],
    ["chatgpt:sign-in"],
    ["agent:memory-read", "project", "/w"],
    ["agent:memory-write", { scope: "user", mode: "replace", content: "x" }],
    ["tasks:set-active-count", 2],
  ]);

  // From here each sending method is called without arguments, and the number that goes out is
  // compared with the table. The messages above were made with arguments and are not part of that
  // count.
  sent.length = 0;
  const parts = Object.values(bridge).filter((part) => typeof part === "object");
  const methods = parts.flatMap((part) => Object.entries(part) as [string, () => unknown][]);
  // Methods that take a listener or a reader send nothing and are passed over. Many of the others
  // may reject, since their answer is `undefined`, but the message is recorded before the first
  // wait, so the counts can be read right after the loop.
  for (const [name, method] of methods)
    if (!/^on|^setCanvasImageReader$/.test(name)) void Promise.resolve(method()).catch(() => {});
  const channels = Object.values<ChannelTable>(SECTIONS).flatMap((table) => Object.values(table));
  // `readUser` and `readProject` use the same channel, and the later count replaces the earlier
  // one. That loses nothing, as both are filled up to the same length.
  const counts = new Map(sent.map(([channel, ...args]) => [channel, args.length]));
  for (const channel of channels)
    if ("argumentCount" in channel) expect(counts.get(channel.channel), channel.channel).toBe(channel.argumentCount);
});

test("without a cloud there is neither account nor managed models", () => {
  const { bridge } = setUp({ cloud: "" });
  // The key itself has to be missing; one that is there with the value `undefined` would fail.
  expect(bridge).not.toHaveProperty("account");
  expect(bridge).not.toHaveProperty("managedModels");
  expect(bridge.platform).toBe("linux");
});

test("context is told without waiting; a question that fails brings the host's reason", async () => {
  const { bridge, replies } = setUp();
  replies["agent:abort"] = new Error("没有会话");
  // An asking method would give a promise here, so `undefined` shows that there is nothing to wait
  // for.
  expect(bridge.agent.setProjects([])).toBeUndefined();
  await expect(bridge.agent.abort("s")).rejects.toThrow("没有会话");
});

test("the canvas answers for its pictures through the reader put in last, and the port always closes", async () => {
  const { bridge, askImage } = setUp();
  const none = [{ ok: false, error: "当前画布没有可用的图片读取器" }];
  expect(await askImage()).toEqual(none);
  const first = bridge.agent.setCanvasImageReader(() => ({ ok: false, error: "first" }));
  const broken: CanvasImageReader = async () => {
    throw new Error("decode");
  };
  const second = bridge.agent.setCanvasImageReader(broken);
  // Its reader has already been replaced, so this must change nothing: the next answer still comes
  // from `broken`, with the message of its error as the refusal.
  first();
  expect(await askImage()).toEqual([{ ok: false, error: "decode" }]);
  // This one is current, so the slot is empty afterwards; the reader put in first doesn't come
  // back.
  second();
  expect(await askImage()).toEqual(none);
});

test("agent events come whole to one listener and by kind to the other", () => {
  const { bridge, push } = setUp();
  const payloads: unknown[] = [];
  const kinds: string[] = [];
  bridge.agent.onEvent((payload) => payloads.push(payload));
  const off = bridge.agent.onSessionEvent(({ kind }) => kinds.push(kind));
  const tell = (kind: string) => push("agent:event", { sessionId: "s", kind, payload: kind } as AgentSessionEnvelope);
  for (const kind of ["agent", "approval_request", "ops", "user_input", "error"]) tell(kind);
  // Ends the session listener only. The `attachment_import` that follows is therefore the last of
  // `payloads` and missing from `kinds`.
  off();
  tell("attachment_import");
  expect(payloads).toEqual(["agent", "ops", "error", "attachment_import"]);
  expect(kinds).toEqual(["agent", "approval_request", "ops", "user_input", "error"]);
});

test("an account value that looks like a credential, or like nothing known, never reaches the page", async () => {
  const { bridge, replies, push } = setUp();
  const getState = (value: unknown) => {
    replies["account:get-state"] = value;
    return bridge.account?.getState();
  };
  // An object that contains itself would keep a plain search going round without end. It has to
  // pass, and to come back as the same object.
  const loop: Record<string, unknown> = { state: "ready" };
  loop.self = loop;
  await expect(getState(loop)).resolves.toBe(loop);
  // The pattern allows at most one character between `api` and `key`. Here there are two, so it
  // passes; `API-KEY` and `apiXkey` have one, `apikey` none.
  await expect(getState({ state: "ready", api__key: 1 })).resolves.toHaveProperty("state");
  // The key lies in an object within an array, so the search has to go down through both. Its name
  // decides, not its value.
  for (const key of ["accessToken", "API-KEY", "apiXkey", "apikey"])
    await expect(getState({ state: "ready", list: [{ [key]: "" }] }), key).rejects.toThrow(
      "credential_shaped_account_payload",
    );
  await expect(getState({ state: "new" })).rejects.toThrow("invalid_account_payload");

  const refusals = vi.spyOn(console, "error").mockImplementation(() => {});
  const states: AccountState[] = [];
  bridge.account?.onChanged((state) => states.push(state));
  // The first value is refused and logged, the second still arrives: one call of `console.error`,
  // one state.
  push("account:changed", { state: "ready", secret: "x" });
  push("account:changed", { state: "signed-out" });
  expect(states).toEqual([{ state: "signed-out" }]);
  expect(refusals).toHaveBeenCalledOnce();
  refusals.mockRestore();
});

test("referral, release and managed models are checked field by field", async () => {
  const { bridge, replies } = setUp();
  // A complete record that passes. The refused cases each change one thing: a key too many, a
  // number that is `NaN`, or a key that looks like a credential.
  const referral = {
    code: "c",
    earnedCreditsTotal: 0,
    enabled: true,
    invitedCount: 1,
    refereeBonusCredits: 2,
    referrerRewardCredits: 3,
    revokedCount: 0,
    shareUrl: "https://web.test/i/c",
  };
  const policy = { minVersion: "", latestVersion: "1.0.0", downloadUrl: "", notes: "", updatedAt: null };
  // Channel, method, the host's answer and the error expected for it. Without an error the very
  // same object has to come back, so a check may not copy or alter it.
  const cases: [string, (() => Promise<unknown>) | undefined, unknown, string?][] = [
    ["account:referral-info", bridge.account?.getReferralInfo, referral],
    ["account:referral-info", bridge.account?.getReferralInfo, { ...referral, note: "" }, "invalid_referral_payload"],
    [
      "account:referral-info",
      bridge.account?.getReferralInfo,
      { ...referral, invitedCount: Number.NaN },
      "invalid_referral_payload",
    ],
    [
      "account:referral-info",
      bridge.account?.getReferralInfo,
      { ...referral, secretCode: "" },
      "credential_shaped_referral_payload",
    ],
    ["app-release:get-state", bridge.appRelease.getState, { status: "force_update", policy: null, checkedAt: null }],
    ["app-release:refresh", bridge.appRelease.refresh, { status: "idle", policy, checkedAt: "t" }],
    [
      "app-release:refresh",
      bridge.appRelease.refresh,
      { status: "idle", policy: { ...policy, notes: null }, checkedAt: "t" },
      "invalid_app_release_payload",
    ],
    [
      "app-release:refresh",
      bridge.appRelease.refresh,
      { status: "new", policy: null, checkedAt: null },
      "invalid_app_release_payload",
    ],
    [
      "managed-models:list",
      bridge.managedModels?.listModels,
      [{ capability: "text", input_modalities: ["text", "image"] }, {}],
    ],
    [
      "managed-models:list",
      bridge.managedModels?.listModels,
      [{ capability: "text", input_modalities: ["image", "text"] }],
      "invalid_managed_models_payload",
    ],
    [
      "managed-models:list",
      bridge.managedModels?.listModels,
      [{ capability: "image", input_modalities: ["text"] }],
      "invalid_managed_models_payload",
    ],
    ["managed-models:list", bridge.managedModels?.listModels, {}, "invalid_managed_models_payload"],
  ];
  // One case after the other, since those of the same channel share one entry in `replies`.
  for (const [channel, method, reply, refusal] of cases) {
    replies[channel] = reply;
    if (refusal) await expect(method?.(), JSON.stringify(reply)).rejects.toThrow(refusal);
    else await expect(method?.()).resolves.toBe(reply);
  }
});

test("a film in a managed answer is passed at once; a credential beside it is still found", async () => {
  const { bridge, replies } = setUp();
  const ask = () => bridge.managedModels?.fetch({ id: "a" } as ManagedModelRequest);
  // As an object it would have a hundred million entries to go through, which doesn't fit into the
  // half second allowed.
  const film = new Uint8Array(100_000_000);
  replies["managed-models:fetch"] = { body: { kind: "bytes", value: film } };
  const begin = performance.now();
  await ask();
  expect(performance.now() - begin).toBeLessThan(500);
  // `body` comes first, so the search has to pass over the bytes and still go on to `headers`. The
  // pattern ignores case, so `Authorization` matches.
  replies["managed-models:fetch"] = { body: { kind: "bytes", value: film }, headers: { Authorization: "" } };
  await expect(ask()).rejects.toThrow("credential_shaped_managed_payload");
});
