/*
 * Tests the managed models from the page's side: requests go through the host's channels to a
 * played cloud, which records what reaches it and can be told how to reply next. `start` builds a
 * signed-in host with one page, and the tests then change the cloud's state or its next reply and
 * look at the answer, the recorded traffic and the stored key. Two tests skip the host and drive
 * the credentials and the media files directly.
 */
import { mkdtempSync, readdirSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import {
  MANAGED_MODELS,
  type ManagedModelDescriptor,
  type ManagedModelRequest,
  type ManagedModelResponse,
} from "#lib/desktop/managed-models.ts";
import type { StandInReply } from "../../tests/stand-ins/contract.ts";
import { startPlayedCloud } from "../cloud/played-cloud.ts";
import { createHostContext } from "../context.ts";
import { createFakeShell } from "../shell/fake.ts";
import { createGatewayCredentials } from "./credentials.ts";
import { createMediaFiles } from "./media-files.ts";
import { startManagedModels } from "./start.ts";

const ROTATE = "POST /v1/gateway/devices/device/rotate";
const TASKS = "POST /v1/media/tasks";
const MIB = 2 ** 20;

/**
 * Signs in before the host is made. The shell gets the cloud's own `fetch`, so `seen` and `count`
 * cover the gateway's traffic too. No key exists yet: the first order brings one, which is why
 * many tests begin with an order.
 */
async function start() {
  const cloud = startPlayedCloud();
  await cloud.signedIn();
  const shell = createFakeShell({ fetch: cloud.fetch, userDataDir: cloud.folder });
  const address = "https://cloud.test";
  const env = { LUMAVANE_CLOUD_URL: address, LUMAVANE_WEB_URL: address, LUMAVANE_GATEWAY_URL: address };
  const host = createHostContext(shell, { env, platform: "linux" }, cloud.folder);
  const account = cloud.createClient();
  const room = await startManagedModels(host, account);
  // Each call adds a window and returns its page, for tests that need a second page.
  const openPage = () => {
    host.windows.createWindow();
    const page = shell.windows.at(-1)?.page;
    if (!page) throw new Error("no window");
    return page;
  };
  const page = openPage();
  let last = 0;
  // Ids count up from "1" for each `start`. `more` is spread last, so it can replace the method,
  // the body, the class or even the id.
  const request = (
    path: string,
    json?: object,
    more: Partial<ManagedModelRequest> = {},
    from = page,
  ): Promise<ManagedModelResponse> => {
    last += 1;
    return from.invoke(MANAGED_MODELS.fetch.channel, {
      id: `${last}`,
      method: json ? "POST" : "GET",
      path,
      headers: {},
      timeoutClass: "image",
      ...(json ? { body: { kind: "json", value: JSON.stringify(json) } } : {}),
      ...more,
    }) as Promise<ManagedModelResponse>;
  };
  const order = (prompt: string, model = "plan-image") => request("/v1/media/tasks", { model, prompt });
  return { ...cloud, account, room, page, openPage, request, order };
}

const json = ({ body }: ManagedModelResponse) => (body.kind === "text" ? JSON.parse(body.value) : undefined);

test("four pictures whose stored key is refused share one renewal", async () => {
  const { order, play, count, store, seen } = await start();
  await order("first");
  expect(count("POST /v1/gateway/devices")).toBe(1);
  // Changes what the cloud accepts, not what the host holds, so the next request with the held key
  // gets a 401.
  play.gatewaySecret = "revoked";
  const answers = await Promise.all(["a", "b", "c", "d"].map((prompt) => order(prompt)));
  expect(answers.map((answer) => json(answer).state)).toEqual(Array(4).fill("submitted"));
  // The first refusal starts the renewal; the others join it, or find a held key with another
  // secret. The catalogue is younger than ten minutes, so the models were read once.
  expect([count(ROTATE), count("GET /v1/models"), (await store.load())?.gateway?.secret]).toEqual([
    1,
    1,
    play.gatewaySecret,
  ]);
  const sent = seen.filter(({ route }) => route === TASKS).at(-1);
  expect(sent?.headers.get("authorization")).toBe(`Bearer ${play.gatewaySecret}`);
});

// All four `get` calls wait for the stored key. The first to resume holds its copy and the others
// take that one. Then the first `replace` starts the renewal and the other three get the same
// promise.
test("four who begin at once with a refused key of an earlier start share one renewal, too", async () => {
  const models = [{ id: "plan-image" }] as ManagedModelDescriptor[];
  const key = (secret: string) => ({ tokenId: "t", secret, expiresAt: "2999-01-01", modelIds: ["plan-image"] });
  const rotateGateway = vi.fn(async () => key("new"));
  // One mock serves for issuing and rotating, so a call by either way counts towards the single
  // one allowed.
  const cloud = { getStoredGateway: async () => key("refused"), issueGateway: rotateGateway, rotateGateway };
  const credentials = createGatewayCredentials(cloud, Date.now);
  const refused = await Promise.all([1, 2, 3, 4].map(() => credentials.get(models)));
  const renewed = await Promise.all(refused.map((one) => credentials.replace(one, models)));
  expect(renewed.map(({ secret }) => secret)).toEqual(Array(4).fill("new"));
  expect(rotateGateway).toHaveBeenCalledOnce();
});

test("what was ordered is fetched when the plan is over, or its models can't be read", async () => {
  const { order, request, play, page, store, count } = await start();
  const { id } = json(await order("a"));
  const look = () => request(`/v1/media/tasks/${id}`);
  play.models = [];
  // Reads the list anew. Otherwise the old catalogue would still count as fresh, and order "b"
  // would pass the check of its model.
  await page.invoke(MANAGED_MODELS.listModels.channel);
  expect(await look()).toMatchObject({ status: 200 });
  await expect(order("b")).rejects.toThrow("managed_invalid_request");
  play.gatewaySecret = "revoked";
  expect(await look()).toMatchObject({ status: 200 });
  // With no models left, the renewal asks for the ids of the old key. An empty list would give a
  // key that no longer covers the picture.
  expect([count(ROTATE), (await store.load())?.gateway?.modelIds.includes("plan-image")]).toEqual([1, true]);

  const later = await start();
  const gateway = { tokenId: "t", secret: "kept", expiresAt: "2999-01-01", modelIds: ["plan-image"] };
  await later.store.change((current) => current && { ...current, gateway });
  later.play.gatewaySecret = "kept";
  // A list that can't be read counts as empty when nothing is ordered. With no models to compare,
  // the stored key is good as it is.
  later.next.set("GET /v1/models", { body: { subject_id: "mia", models: [{ id: "unheard-of" }] } });
  expect(await later.request("/v1/media/tasks/t")).toMatchObject({ id: "1" });
});

test("a page can ask only for what is allowed, and a wrong field refuses the request", async () => {
  const { request, count, seen } = await start();
  const chat = "/v1/chat/completions";
  const said = { model: "plan-text", messages: [] };
  // The stored length is compared after the loop: these requests are refused before anything is
  // sent, not even for the models.
  const before = seen.length;
  for (const [wrong, code] of [
    [request(chat, said, { headers: { Authorization: "x" } }), "managed_invalid_request"],
    [request(chat, said, { headers: { accept: "a\r\nb" } }), "managed_invalid_request"],
    [request("/v1/media/tasks/../models"), "managed_invalid_request"],
    [request("/v1/videos/a?b"), "managed_invalid_request"],
    [request("/v1/models"), "managed_invalid_request"],
    [request("/v1/videos/a", said, { method: "GET" }), "managed_invalid_request"],
    [request(chat, { ...said, fill: "x".repeat(2 * MIB) }, { timeoutClass: "text" }), "managed_request_too_large"],
  ] as const)
    await expect(wrong).rejects.toThrow(code);
  expect(seen).toHaveLength(before);
  // Well formed, so it gets as far as the catalogue, and fails there because the model isn't
  // listed.
  await expect(request(chat, { model: "unheard-of" })).rejects.toThrow("managed_invalid_request");
  expect(count("POST /v1/chat/completions")).toBe(0);
  // The same header as above with a plain value passes, so it was the line break that was refused.
  expect(await request(chat, said, { headers: { Accept: "text/plain" } })).toMatchObject({ status: 200 });
});

test("refusals are told apart: no credits, an answer with its status, and a gateway that can't be reached", async () => {
  const { request, order, next } = await start();
  await expect(order("[credits]")).rejects.toThrow("managed_quota_exhausted");
  next.set(TASKS, { status: 403, body: { error: "not for you" } });
  // This 403 mentions neither quota nor credit, so it reaches the page as an answer with its
  // status.
  expect(await order("a")).toMatchObject({ status: 403, body: { kind: "text" } });
  next.set(TASKS, { lost: "cut" });
  // A broken connection is neither a `ManagedFailure` nor a `CloudFailure`, so `request` gives it
  // this code.
  await expect(order("a")).rejects.toThrow("managed_gateway_unavailable");
  const upload = () => request("/v1/assets/upload", { byte_size: 3 });
  expect(json(await upload())).toHaveProperty("asset_id");
  next.set("POST /v1/assets/upload", { status: 413, body: { error: "too_large" } });
  expect(await upload()).toMatchObject({ status: 413, body: { value: '{"error":"too_large"}' } });
  next.set("POST /v1/assets/upload", { status: 413, body: { error: "Too large!" } });
  // "Too large!" isn't taken for a code of the service, so the failure's own code stands in;
  // "too_large" above was passed on.
  expect(json(await upload())).toEqual({ error: "cloud_request_failed" });
});

test("media go to the cloud with the session, never with the gateway's key", async () => {
  const { request, seen } = await start();
  const body = { kind: "bytes", value: new Uint8Array([1, 2]), contentType: "image/png" } as const;
  await request("/v1/assets/a1/content", undefined, { method: "POST", body });
  const { headers, body: sent } = seen.at(-1) ?? {};
  // The first 13 characters are "Bearer access", which tells the session's token from the
  // gateway's key. The content type comes from the body, as the request has no headers.
  expect([headers?.get("authorization")?.slice(0, 13), headers?.get("content-type")]).toEqual([
    "Bearer access",
    "image/png",
  ]);
  expect(sent).toEqual(new Uint8Array([1, 2]));
});

test("a long film comes piece by piece, to its own page alone, and is gone with it", async () => {
  const { order, request, page, openPage, folder } = await start();
  const { id } = json(await order("[long]", "plan-film"));
  const { body } = await request(`/v1/media/tasks/${id}/content`, undefined, { timeoutClass: "video" });
  if (body.kind !== "temporary-file") throw new Error(body.kind);
  // 100 MiB is above the 64 MiB kept in memory, so the film went to a file.
  expect(body).toMatchObject({ size: 100 * MIB, contentType: "video/mp4" });
  const read = (offset: number, from = page) =>
    from.invoke(MANAGED_MODELS.readFile.channel, body.id, offset) as Promise<Uint8Array>;
  await expect(read(0, openPage())).rejects.toThrow("managed_file_unavailable");
  // A piece has at most 16 MiB. From 96 MiB on, only 100 - 96 = 4 are left.
  expect([(await read(0)).length, (await read(96 * MIB)).length]).toEqual([16 * MIB, 4 * MIB]);
  page.reload();
  // The reload doesn't wait for the removal, so the folder is polled.
  await vi.waitFor(() => expect(readdirSync(join(folder, "managed-media"))).toEqual([]));
  await expect(read(0)).rejects.toThrow("managed_file_unavailable");
});

test("a film's file is removed when all of it was read, or it didn't come whole; what a killed program left, too", async () => {
  const folder = mkdtempSync(join(tmpdir(), "media-"));
  // Stands for a file of an earlier run; it must be gone by the time the first film is kept.
  writeFileSync(join(folder, "left.media"), "");
  const files = createMediaFiles(folder);
  const { id, size } = await files.keep([new Uint8Array([1, 2]), new Uint8Array([3])]);
  expect(readdirSync(folder)).toEqual([`${id}.media`]);
  // Offset 1 reads across the two parts that were written. Offset 3 is the end: the empty piece
  // says so, and the file goes with it.
  expect([await files.read(id, 1), await files.read(id, size)]).toEqual([new Uint8Array([2, 3]), new Uint8Array()]);
  async function* broken() {
    yield new Uint8Array(9);
    throw new Error("terminated");
  }
  await expect(files.keep(broken())).rejects.toThrow("terminated");
  // Covers both: the film read to its end and the one that broke off after 9 bytes.
  expect(readdirSync(folder)).toEqual([]);
});

test("a request ends when its page gives it up, is reloaded, or the user signs out", async () => {
  const { order, page, request, next, account, seen } = await start();
  // Brings the models and the key, so each `wait` below sends just one request.
  await order("a");
  const wait = (id: string) => {
    next.set("GET /v1/media/tasks/t", { lost: "silent" });
    return request("/v1/media/tasks/t", undefined, { id });
  };
  const first = wait("one");
  await expect(request("/v1/media/tasks/t", undefined, { id: "one" })).rejects.toThrow("duplicate_managed_request_id");
  await page.invoke(MANAGED_MODELS.abort.channel, "one");
  await expect(first).rejects.toThrow("managed_request_aborted");
  // The id is free again once the first request has ended; while that ran, it was a duplicate.
  const second = wait("one");
  page.reload();
  await expect(second).rejects.toThrow("managed_request_aborted");

  const asked = seen.length;
  const third = wait("one").catch((failure: Error) => failure.message);
  // Signing out must find the request at the gateway already. Before that it would end with
  // `signed_out`, as nothing had been sent.
  await vi.waitFor(() => expect(seen).toHaveLength(asked + 1));
  await account.logout();
  expect(await third).toBe("managed_request_aborted");
  const before = seen.length;
  await expect(order("b")).rejects.toThrow("signed_out");
  expect(seen.slice(before).map(({ route }) => route)).toEqual([]);
});

// The 401 takes the request off the list of those the gateway may have. The failed renewal then
// ends the session, and the reset reports `signed_out` instead of `managed_request_aborted`.
test("an order that is refused because the session is over counts as never taken", async () => {
  const { order, play, next } = await start();
  await order("a");
  play.gatewaySecret = "revoked";
  next.set(ROTATE, { status: 401 });
  next.set("POST /v1/auth/desktop/refresh", { status: 401 });
  await expect(order("b")).rejects.toThrow("signed_out");
});

test("a gateway that doesn't answer is given up at the limit of its class", async () => {
  const { order, next } = await start();
  await order("a");
  // Faked only after the first order, and only the timeouts: the clock that judges the key's age
  // stays real.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const reply = Promise.withResolvers<StandInReply>();
  next.set(TASKS, reply.promise);
  const waiting = order("b").catch((failure: Error) => failure.message);
  // The reply is a promise that nobody settles, so only the timer of the `image` class can end the
  // wait.
  await vi.advanceTimersByTimeAsync(300_000);
  expect(await waiting).toBe("managed_request_timeout");
  vi.useRealTimers();
});
