import { access, mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import type { AgentSessionEnvelope, AgentSessionSummary } from "#lib/desktop/agent.ts";
import type { AgentAttachmentImport } from "#lib/desktop/agent-canvas.ts";
import type { ChatGptAuthStatus, ChatGptModel } from "#lib/desktop/chatgpt.ts";
import { chatGptKey } from "../../../tests/stand-ins/chatgpt.ts";
import { makePicture } from "../../../tests/stand-ins/media.ts";
import { type StandIns, startStandIns } from "../../../tests/stand-ins/server.ts";
import { planScenes } from "../../../tests/stand-ins/text-model.ts";
import { startHost } from "../../main.ts";
import { createFakeShell, type FakeShellOptions } from "../../shell/fake.ts";
import { CANVAS, temporaryHome } from "../sessions/test-agent.ts";
import { createPictureTool } from "./picture-tool.ts";

/**
 * Shared by all tests here, and its list of requests keeps growing: a test picks its own by key,
 * or counts from a number noted before.
 */
let standIns: StandIns;
beforeAll(async () => {
  standIns = await startStandIns();
});
afterAll(() => standIns.close());

/**
 * Relative to the home folder. Tests read and write this file behind the program's back.
 */
const CREDENTIALS = ".lumavane/agent/chatgpt-auth.enc.json";
const running: { stop(): Promise<void> }[] = [];
afterEach(async () => {
  // `splice(0)` empties the list while handing over its programs, so the next test starts with
  // none.
  for (const program of running.splice(0)) await program.stop();
});

async function start(home: string, options: FakeShellOptions = {}, env = {}) {
  const shell = createFakeShell(options);
  const services = { "SERVICE_chatgpt-sign-in": standIns.url, SERVICE_chatgpt: standIns.url };
  await startHost(shell, { env: { ...services, ...env }, platform: "linux" }, home);
  const page = shell.windows[0]?.page;
  if (!page) throw new Error("no window");
  const ask = <T>(channel: string, ...args: unknown[]) => page.invoke(channel, ...args) as Promise<T>;
  // All statuses since the start, oldest first. They stay after they are outdated, so the helpers
  // look at the last one.
  const told = () => page.pushes.filter(({ channel }) => channel === "chatgpt:changed").map(({ args }) => args[0]);
  const program = {
    shell,
    page,
    ask,
    told,
    status: () => ask<ChatGptAuthStatus>("chatgpt:status"),
    /** Waits for a question of the sign-in, and answers it. */
    async answer(type: string, value: string) {
      // Only the last status counts. Answering a question publishes a plain "signing-in" without a
      // prompt, so a question that was already answered can't be taken for the next one.
      await expect.poll(() => told().at(-1), { timeout: 10_000 }).toMatchObject({ prompt: { type } });
      const { prompt } = told().at(-1) as { prompt: { id: string } };
      await ask("chatgpt:respond", prompt.id, value);
    },
    /** What the browser does once the user has agreed there. */
    async comeBack(account: string) {
      // Waits for exactly one opened address: one left over from an earlier attempt has to be
      // cleared before. Taking it out with `pop` leaves the list empty for later checks.
      await expect.poll(() => shell.external, { timeout: 10_000 }).toHaveLength(1);
      const state = new URL(shell.external.pop() ?? "").searchParams.get("state");
      const { status } = await fetch(
        `http://127.0.0.1:1455/auth/callback?${new URLSearchParams({ code: account, state: `${state}` })}`,
      );
      expect(status).toBe(200);
    },
    async signIn(account: string) {
      await ask("chatgpt:sign-in");
      await program.answer("select", "browser");
      await program.comeBack(account);
      // The request to sign in is answered as soon as the attempt has begun, so its end has to be
      // polled for.
      await expect.poll(program.status).toEqual({ state: "signed-in" });
    },
    async stop() {
      // Quitting only begins the end; `exited` settles when the program is done.
      shell.quit();
      await shell.exited;
    },
  };
  running.push(program);
  return program;
}

test("the agent works on a subscription, draws with it, and stops when the user signs out", async () => {
  const home = await temporaryHome();
  const { ask, signIn, page, shell } = await start(home);
  expect(await ask("chatgpt:models")).toEqual([]);
  await signIn("mine");
  const key = chatGptKey("mine");
  const stored = await readFile(join(home, CREDENTIALS), "utf8");
  // The exact keys matter: reading refuses a file with any other field.
  expect(Object.keys(JSON.parse(stored))).toEqual(["version", "ciphertext"]);
  expect(stored).not.toContain(key);

  const models = await ask<ChatGptModel[]>("chatgpt:models");
  // The drawing below refers to a picture, so a model that accepts images is chosen.
  const model = models.find(({ supportsImageInput }) => supportsImageInput)?.id;
  const { sessionId } = await ask<AgentSessionSummary>("agent:create-session", { scope: CANVAS });
  await ask("agent:set-model-config", { source: "chatgpt", model });
  const draw = { prompt: "A hill like this one", references: [{ nodeId: "a" }] };
  // Two turns for the model: first it calls the picture tool, then, with the result at hand, it
  // answers in words.
  planScenes(key, [{ calls: [{ name: "generate_chatgpt_image", args: draw }] }, { say: "Here it is." }]);
  // Not awaited yet: the run can't go on until the page has handed over the referenced picture,
  // which happens below.
  const run = ask("agent:prompt", sessionId, "Draw", undefined);
  await expect.poll(() => page.portRequests, { timeout: 20_000 }).toHaveLength(1);
  const bytes = new Uint8Array(makePicture("a hill", 32, 32));
  const image = {
    nodeId: "a",
    title: "",
    bytes,
    mimeType: "image/png",
    width: 32,
    height: 32,
    sizeBytes: bytes.length,
  };
  page.portRequests[0]?.answer({ ok: true, image });
  expect(await run).toEqual({ ok: true });

  const asked = standIns.requests.filter((request) => request.key === key);
  // One request for the turn that calls the tool, one for the picture, one for the closing words.
  // The reference makes the picture an edit.
  expect(asked.map(({ path }) => path.replace("/backend-api/codex", ""))).toEqual([
    "/responses",
    "/images/edits",
    "/responses",
  ]);
  expect(asked[1]).toMatchObject({
    headers: { "chatgpt-account-id": "mine" },
    body: {
      model: "gpt-image-2",
      images: [{ image_url: `data:image/png;base64,${Buffer.from(bytes).toString("base64")}` }],
    },
  });
  // Pushes of all channels are thrown together here, statuses of the sign-in included; `kind`
  // picks out the right one.
  const envelopes = page.pushes.flatMap(({ args }) => args as AgentSessionEnvelope[]);
  const placed = envelopes.find(({ kind }) => kind === "attachment_import");
  const { attachment } = (placed?.payload ?? {}) as Partial<AgentAttachmentImport>;
  const folder = join(home, ".lumavane/generated_images");
  expect(await readdir(folder)).toEqual([attachment?.name]);
  const drawn = await readFile(join(folder, attachment?.name ?? ""));
  const loaded = await ask<Uint8Array>("agent:load-file", sessionId, attachment?.handle);
  // The file on disk and what the page loads by its handle must be the same bytes.
  expect([attachment?.kind, drawn.equals(loaded)]).toEqual(["image", true]);

  // Long enough for the sign-out to fall in the middle of the talk.
  planScenes(key, [{ say: Array(200).fill("and on "), pause: 50 }]);
  const long = ask("agent:prompt", sessionId, "Talk", undefined);
  // Without this wait the sign-out could come before the run has begun to answer, and would test
  // nothing about stopping it.
  await expect.poll(() => JSON.stringify(page.pushes.at(-1))).toContain("and on");
  await ask("chatgpt:sign-out");
  // A run stopped by the sign-out ends without an error; only the next prompt is told that a
  // sign-in is required.
  expect(await long).toEqual({ ok: true });
  await expect(access(join(home, CREDENTIALS))).rejects.toThrow("ENOENT");
  expect(await ask("agent:prompt", sessionId, "Again", undefined)).toEqual({
    ok: false,
    error: "chatgpt_auth_required",
  });
  expect(shell.external).toEqual([]);
});

/** As the program finds its sign-in after a while: its key has ended, and `next` is what the stored token gives. */
async function storeEnded(home: string, next: string): Promise<void> {
  // `expires` is the present moment, so the key has ended by the time a program reads it, and its
  // first use calls for a renewal.
  const ended = { type: "oauth", access: chatGptKey("old"), refresh: next, expires: Date.now(), accountId: "old" };
  // Encrypted by a shell of its own: the fake shells can read each other's secrets, so the program
  // started later can open it.
  const ciphertext = Buffer.from(await createFakeShell().secrets.encrypt(JSON.stringify(ended))).toString("base64");
  await mkdir(join(home, ".lumavane/agent"), { recursive: true });
  await writeFile(join(home, CREDENTIALS), JSON.stringify({ version: 1, ciphertext }));
}

test("a sign-in outlasts the program, and its key is renewed in time", async () => {
  const home = await temporaryHome();
  const { signIn, stop } = await start(home);
  await signIn("old");
  // Taken off the list, since the test stops this program itself and `afterEach` would do it a
  // second time.
  running.pop();
  await stop();
  await storeEnded(home, "renewed");

  const { ask, status } = await start(home);
  // The status only asks whether a sign-in is stored, so a key that has ended still counts as
  // signed in.
  expect(await status()).toEqual({ state: "signed-in" });
  const [model] = await ask<ChatGptModel[]>("chatgpt:models");
  const { sessionId } = await ask<AgentSessionSummary>("agent:create-session", { scope: CANVAS });
  // An unknown model is accepted as a setting and refused only when a prompt wants to use it.
  await ask("agent:set-model-config", { source: "chatgpt", model: "unheard-of" });
  const prompt = () => ask("agent:prompt", sessionId, "Hello", undefined);
  expect(await prompt()).toEqual({ ok: false, error: "chatgpt_model_unavailable" });
  await ask("agent:set-model-config", { source: "chatgpt", model: model?.id });
  expect(await prompt()).toEqual({ ok: true });
  expect(standIns.requests.some(({ key }) => key === chatGptKey("renewed"))).toBe(true);
});

test("a renewal is never ended halfway, and what it brings is kept, unless the user has signed out", async () => {
  const home = await temporaryHome();
  await storeEnded(home, "late");
  // Counts the requests for a new key, while `answer` holds each of them back until the test lets
  // it go.
  let sent = 0;
  let answer = Promise.withResolvers<void>();
  const slow: typeof fetch = async (input, init) => {
    if (!String(input).endsWith("/oauth/token")) return fetch(input, init);
    sent += 1;
    await answer.promise;
    // Looked at after the wait on purpose: if stopping a run also aborted its renewal, the request
    // would fail here and the new key would be lost.
    init?.signal?.throwIfAborted();
    return fetch(input, init);
  };
  // Reads the key straight from the file, so that it shows what was kept and not what the program
  // has in memory.
  const stored = async () => {
    const { ciphertext } = JSON.parse(await readFile(join(home, CREDENTIALS), "utf8"));
    return JSON.parse(await createFakeShell().secrets.decrypt(Buffer.from(ciphertext, "base64"))).access;
  };
  const { ask, stop } = await start(home, { fetch: slow });
  const [model] = await ask<ChatGptModel[]>("chatgpt:models");
  await ask("agent:set-model-config", { source: "chatgpt", model: model?.id });
  const { sessionId } = await ask<AgentSessionSummary>("agent:create-session", { scope: CANVAS });
  const prompt = () => ask("agent:prompt", sessionId, "Hello", undefined);
  /** Until the renewal of an ended key is on its way. */
  const beginPrompt = async () => {
    const before = sent;
    // A fresh promise each time, because one already resolved would let the renewal through at
    // once.
    answer = Promise.withResolvers();
    const run = prompt();
    await expect.poll(() => sent, { timeout: 20_000 }).toBe(before + 1);
    // Wrapped in an object: a bare promise returned from an async function would be awaited, and
    // the test would hang on the run it means to interrupt.
    return { run };
  };

  const stopped = await beginPrompt();
  await ask("agent:abort", sessionId);
  await stopped.run;
  // The run is over while its renewal is still held back, so the file has the old key.
  expect(await stored()).toBe(chatGptKey("old"));
  const next = prompt();
  answer.resolve();
  await next;
  // The count is still 1: the second prompt waited for the renewal already under way and didn't
  // send its own.
  expect([await stored(), sent]).toEqual([chatGptKey("late"), 1]);

  await storeEnded(home, "gone");
  const last = await beginPrompt();
  await ask("chatgpt:sign-out");
  await last.run;
  // Noted before the renewal is let go, so that the one request more below proves it did reach the
  // service after the sign-out.
  const asked = standIns.requests.length;
  answer.resolve();
  await expect.poll(() => standIns.requests.length).toBe(asked + 1);
  // Leaves time for a late write to show itself; without it the check could pass before the file
  // came back.
  await new Promise((resolve) => setTimeout(resolve, 100));
  await expect(access(join(home, CREDENTIALS))).rejects.toThrow("ENOENT");

  await storeEnded(home, "at the end");
  await beginPrompt();
  running.pop();
  const end = stop();
  // The program is already ending when the answer comes, 300 ms later. That the new key is stored
  // shows that the end waited for it.
  setTimeout(answer.resolve, 300);
  await end;
  expect(await stored()).toBe(chatGptKey("at the end"));
});

test("whoever has no browser here enters a code elsewhere", async () => {
  const { ask, answer, told, status, shell } = await start(await temporaryHome());
  await ask("chatgpt:sign-in");
  await answer("select", "device_code");
  const verificationUri = "https://auth.openai.com/codex/device";
  // Searches all statuses, because the one with the code may already have been followed by
  // another.
  await expect.poll(told).toContainEqual({
    state: "signing-in",
    deviceCode: { userCode: "ABCD-1234", verificationUri },
  });
  await expect.poll(status, { timeout: 10_000 }).toEqual({ state: "signed-in" });
  expect(shell.external).toEqual([]);
});

test("a pasted code will do where the browser can't come back, and a wrong one is told", async () => {
  // Holds the port the browser would come back to, so the program can't listen there and the
  // pasted code is the way left.
  const taken = createServer().listen(1455, "127.0.0.1");
  try {
    const { ask, answer, status } = await start(await temporaryHome());
    await ask("chatgpt:sign-in");
    // A choice that wasn't offered is refused without closing the question, which is why the next
    // line can still answer it.
    await expect(answer("select", "telepathy")).rejects.toThrow("invalid_auth_response");
    await answer("select", "browser");
    await answer("manual_code", "refused");
    await expect.poll(status).toEqual({ state: "error", errorCode: "login_failed" });
    // A failed attempt leaves nothing behind that would block the next one.
    await ask("chatgpt:sign-in");
    await answer("select", "browser");
    await answer("manual_code", "mine");
    await expect.poll(status).toEqual({ state: "signed-in" });
  } finally {
    taken.close();
  }
});

test("a user who gives up is signed out, and can begin again at once", async () => {
  const { ask, answer, status, told, comeBack, shell } = await start(await temporaryHome());
  await ask("chatgpt:sign-in");
  await answer("select", "browser");
  // Has no effect while an attempt is running, so the single cancel below is enough.
  await ask("chatgpt:sign-in");
  await ask("chatgpt:cancel");
  // No polling needed: the cancel is answered only after the attempt has ended and published its
  // outcome.
  expect(told().at(-1)).toEqual({ state: "signed-out" });
  // Drops the address of the attempt given up, if it was opened already, so that `comeBack` takes
  // the one of the new attempt.
  shell.external.length = 0;
  await ask("chatgpt:sign-in");
  await answer("select", "browser");
  await comeBack("mine");
  await expect.poll(status).toEqual({ state: "signed-in" });
});

// The first content has the right shape and fails only after that check; the other two are refused
// for their version and for a field too many.
test.each([
  ["spoilt", { version: 1, ciphertext: "c3BvaWx0" }],
  ["of another version", { version: 2, ciphertext: "c3BvaWx0" }],
  ["more than it should be", { version: 1, ciphertext: "c3BvaWx0", more: 1 }],
])("a stored sign-in that is %s keeps nobody from signing in or out", async (_, content) => {
  const home = await temporaryHome();
  const spoil = async () => {
    await mkdir(join(home, ".lumavane/agent"), { recursive: true });
    await writeFile(join(home, CREDENTIALS), JSON.stringify(content));
  };
  await spoil();
  const { ask, status, signIn } = await start(home);
  expect(await status()).toEqual({ state: "error", errorCode: "storage_failed" });
  // A stored sign-in that can't be read counts as none when a new one is saved over it.
  await signIn("mine");
  // Spoilt again, since the sign-in has just written a good file. Signing out deletes the file
  // without reading it.
  await spoil();
  await ask("chatgpt:sign-out");
  expect(await status()).toEqual({ state: "signed-out" });
  await expect(access(join(home, CREDENTIALS))).rejects.toThrow("ENOENT");
});

test("while the system asks for the key store's password, the agent works on the user's own key, and the program ends", async () => {
  const home = await temporaryHome();
  await mkdir(join(home, ".lumavane/agent"), { recursive: true });
  // Some file has to be there: without one the status is "signed-out" and the key store isn't
  // asked at all.
  await writeFile(join(home, CREDENTIALS), JSON.stringify({ version: 1, ciphertext: "bG9ja2Vk" }));
  const { ask, shell, status, stop } = await start(home);
  const unlocked = Promise.withResolvers<boolean>();
  // Stays open until the test settles it, like a password dialog nobody answers.
  shell.secrets.available = () => unlocked.promise;
  // Can't settle before `unlocked` does, so it is awaited only at the very end.
  const waiting = status();
  const { sessionId } = await ask<AgentSessionSummary>("agent:create-session", { scope: CANVAS });
  const prepare = async () => {
    await ask("agent:set-model-config", { source: "chatgpt", model: "gpt-5.5" });
    // Not awaited, because it may hang on the key store; the point is that it holds up nothing
    // else.
    void ask("agent:prepare", sessionId);
  };
  await prepare();
  // The same model name as above, but with an address and a key of the user's own, so no stored
  // sign-in is needed.
  const own = { model: "gpt-5.5", baseUrl: standIns.url, apiKey: "own", apiFormat: "openai" };
  await ask("agent:set-model-config", { ...own, agentApiMode: "responses", supportsImageInput: true });
  expect(await ask("agent:prompt", sessionId, "Hello", undefined)).toEqual({ ok: true });
  await prepare();
  running.pop();
  // Must finish while the key store still hasn't answered, with a preparation begun just before.
  await stop();
  unlocked.resolve(false);
  expect(await waiting).toEqual({ state: "error", errorCode: "protection_unavailable" });
});

test("without a key store no browser opens, and nothing is kept", async () => {
  const home = await temporaryHome();
  const { ask, status, shell } = await start(home, { keyStore: false });
  // With no file there is nothing to decrypt, so the missing key store isn't noticed until the
  // sign-in below.
  expect(await status()).toEqual({ state: "signed-out" });
  await ask("chatgpt:sign-in");
  await expect.poll(status).toEqual({ state: "error", errorCode: "protection_unavailable" });
  expect(shell.external).toEqual([]);
});

const file = { handle: "h", name: "a.png", kind: "image", mimeType: "image/png", size: 1 } as const;
/**
 * Builds a new response on each call, as the body of a response can be read only once.
 */
const answering = (status: number, body: unknown = {}) => ({ answer: () => Response.json(body, { status }) });
// Each row changes one part of a setup that would otherwise succeed, and names the error that must
// come of it.
test.each([
  [{ provider: "openai" }, "chatgpt_auth_required"],
  [{ key: "no.token" }, "chatgpt_auth_required"],
  [{ isReady: async () => false }, "chatgpt_auth_required"],
  [answering(401), "chatgpt_auth_required"],
  [answering(429), "chatgpt_image_usage_limit"],
  [answering(503), "chatgpt_image_request_failed (HTTP 503)"],
  [answering(200, { data: [] }), "chatgpt_image_invalid_response"],
  [answering(200, { data: [{ b64_json: "AAAA" }, {}] }), "chatgpt_image_invalid_response"],
  [{ answer: () => Promise.reject(new TypeError("fetch failed")) }, "chatgpt_network_failed"],
  [{ references: [{ nodeId: "text" }] }, "This is no picture"],
])("a picture that can't be made says why: %#", async (given, reason) => {
  // Later spreads win: the working defaults come first, then a good answer, then what the row
  // gives.
  const { provider, key, isReady, answer, references } = {
    ...{ provider: "openai-codex", key: chatGptKey("mine"), isReady: async () => true, references: [] },
    ...answering(200, { data: [{ b64_json: "AAAA" }] }),
    ...given,
  };
  // Only the parts the tool needs for its provider and its key; the casts stand in for the rest.
  const session = { model: { provider }, modelRuntime: { getAuth: async () => ({ auth: { apiKey: key } }) } };
  const placed: unknown[] = [];
  const tool = createPictureTool({
    session: () => session as never,
    isReady,
    // Fails for any reference, so it matters just for the row that has one.
    readPicture: async () => ({ ok: false, error: "This is no picture" }),
    send: async () => answer(),
    save: async () => file,
    place: (picture) => placed.push(picture),
  });
  const draw = tool.execute("1", { prompt: "A hill", references }, undefined, undefined, undefined as never);
  await expect(draw).rejects.toThrow(reason);
  // A picture that failed must not reach the canvas.
  expect(placed).toEqual([]);
});

test("the browser is never sent back to another machine", async () => {
  // This setting would have the sign-in listen on all network interfaces, beyond the user's own
  // machine.
  const { ask, told } = await start(await temporaryHome(), {}, { PI_OAUTH_CALLBACK_HOST: "0.0.0.0" });
  await ask("chatgpt:sign-in");
  // Exactly one status: the refusal comes before an attempt begins, so there is no "signing-in"
  // ahead of it.
  expect(told()).toEqual([{ state: "error", errorCode: "unavailable" }]);
});

test("without a network the sign-in says so", async () => {
  const offline = async () => Promise.reject(new TypeError("fetch failed"));
  const { ask, answer, status } = await start(await temporaryHome(), { fetch: offline });
  await ask("chatgpt:sign-in");
  // This way needs the network for its very first step, before any code can be shown.
  await answer("select", "device_code");
  await expect.poll(status).toEqual({ state: "error", errorCode: "network_failed" });
});
