/*
 * Runs the picture and film adapters, a text request and the model catalogue against a host faked
 * as the global `lumavane`. A request that reaches fetchManaged is noted in `asked` and answered
 * from `answers` by method and path, while readFile serves `file` in pieces. Tests set their
 * answers first, then check both the outcome and what went out. These variables are shared by the
 * whole module, so they are set anew before each test, and the stores and the catalogue are
 * cleared after it.
 */
import { afterEach, beforeEach, expect, inject, test, vi } from "vitest";
import type { AccountSnapshot } from "../../lib/desktop/account.ts";
import type {
  ManagedModelDescriptor,
  ManagedModelRequest,
  ManagedModelResponse,
} from "../../lib/desktop/managed-models.ts";
import { pageStore } from "../../lib/storage/page-database.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import { setUiLanguage } from "../../ui/i18n/runtime.ts";
import type { AdapterContext } from "../adapters/contract.ts";
import { managedImage } from "../adapters/managed.ts";
import { openaiVideo } from "../adapters/openai-video.ts";
import { DEFAULT_AI_CONFIG } from "../config/defaults.ts";
import { requestImageQuestion } from "../entry/request-text.ts";
import { withReferenceImageSession } from "../references/session.ts";
import { NOT_ORDERED } from "../shared/errors.ts";
import { useAccountStore } from "../sources/account-store.ts";
import { useManagedCatalog } from "../sources/managed-catalog.ts";
import { isNetworkFailure } from "../tasks/errors.ts";
import { endOrders, useLastOrders } from "../tasks/last-orders.ts";
import { forgetManagedModels, loadManagedModels } from "./catalog.ts";
import { buildManagedConfig } from "./models.ts";

const seconds = { min: 5, max: 15, default: 6, integer: true };
const slot = (field: string, required = false) => ({ field, kind: "image", required, accept_types: [] });
/**
 * One model for each capability. The film needs a picture for "frame", while "motion" takes a
 * video and may stay empty.
 */
const MODELS: ManagedModelDescriptor[] = [
  { id: "words", name: "Words", capability: "text", execution: "direct", input_modalities: ["text", "image"] },
  {
    ...{ id: "picture", name: "Picture", capability: "image", execution: "remote_task" },
    spec: { resolutions: ["1K", "2K"] },
    input_slots: [slot("first")],
  },
  {
    ...{ id: "film", name: "Film", capability: "video", execution: "remote_task" },
    video_specs: [{ resolution: "768p横", orientation: "landscape", quality: "768p", duration: seconds }],
    input_slots: [slot("frame", true), { ...slot("motion"), kind: "video" }],
  },
];

type Answer = object | Uint8Array | Error | { status: number; body: object };
/** The host with a gateway behind it: what it was asked, and what it answers by method and path. */
let asked: ManagedModelRequest[] = [];
/**
 * A list is used up one answer at a time, and a single value is given again and again. A path
 * without an entry, or with its list used up, answers with an empty object.
 */
let answers: Record<string, Answer | Answer[]> = {};
let file = new Uint8Array();
const listModels = vi.fn(async () => MODELS);
/**
 * Gives at most four bytes a call, and none from the end on, so that even a small file takes
 * several reads.
 */
const readFile = vi.fn(async (_id: string, offset: number) => file.slice(offset, offset + 4));

const respond = (id: string, status: number, body: ManagedModelResponse["body"]): ManagedModelResponse => ({
  ...{ id, status, statusText: "", headers: {}, body },
});
async function fetchManaged(request: ManagedModelRequest): Promise<ManagedModelResponse> {
  // Noted before any failure is thrown, so an order that got lost still shows up among the bodies.
  asked.push(request);
  const known = answers[`${request.method} ${request.path}`] ?? {};
  const answer = Array.isArray(known) ? (known.shift() ?? {}) : known;
  // A thrown error stands for the host failing; a refusal by the gateway is an object with a
  // status instead.
  if (answer instanceof Error) throw answer;
  if (answer instanceof Uint8Array) {
    return respond(request.id, 200, { kind: "bytes", value: answer, contentType: "image/png" });
  }
  // An object with a `kind` is taken as a finished body, which is how a test hands over a
  // temporary file.
  if ("kind" in answer) return respond(request.id, 200, answer as ManagedModelResponse["body"]);
  const { status, body } =
    "status" in answer ? (answer as { status: number; body: object }) : { status: 200, body: answer };
  return respond(request.id, status, { kind: "text", value: JSON.stringify(body) });
}

const signIn = (subjectId: string) =>
  useAccountStore.setState({
    account: { state: "ready", snapshot: { account: { subjectId } } as AccountSnapshot },
    initialized: true,
  });
const bodies = (path: string) =>
  asked.flatMap((request) =>
    request.path === path && request.body?.kind === "json" ? [JSON.parse(request.body.value)] : [],
  );

beforeEach(() => {
  setUiLanguage("en-US");
  asked = [];
  answers = { "POST /v1/assets/upload": { asset_id: "a1" }, "POST /v1/media/tasks": { id: "t1" } };
  // Clears the recorded calls, while listModels and readFile keep what they do.
  vi.clearAllMocks();
  vi.stubGlobal("lumavane", { managedModels: { listModels, readFile, fetch: fetchManaged, abort: async () => {} } });
  signIn("mia");
});
afterEach(async () => {
  // The models outlast a single call. Left in place, they would spare the next test its read of
  // the list and upset the counts of listModels.
  await forgetManagedModels();
  vi.unstubAllGlobals();
  useAccountStore.setState({ account: { state: "signed-out" }, initialized: false });
  // A test below ends all orders; without this reset the orders of later tests would be refused
  // too.
  useLastOrders.setState({ areOver: false });
  setUiLanguage("zh-CN");
});

const PNG = "data:image/png;base64,iVBORw0KGgo=";
/**
 * The settings lie over the built configuration. Contexts copied from one order share its config
 * object, and with it the session of its reference images.
 */
const order = (
  capability: "image" | "video",
  settings: Partial<AiConfig> = {},
  images: string[] = [],
): AdapterContext => ({
  config: withReferenceImageSession({ ...buildManagedConfig(DEFAULT_AI_CONFIG, capability, ""), ...settings }),
  ...{ channelId: "", prompt: "a cat", images, params: {}, idempotencyKey: "key" },
});
const query = (taskId: string) => ({ ...order("image"), taskId });

test("a picture is ordered in the words of its model, with each reference sent once", async () => {
  const context = order("image", { size: "16:9", quality: "auto", count: "1" }, [PNG]);
  // A context of its own, so it doesn't meet the remembered body of the first, but with the same
  // config. That is why two orders lead to a single upload.
  const other = { ...context, idempotencyKey: "other" };
  expect(await Promise.all([managedImage.submit(context), managedImage.submit(other)])).toHaveLength(2);
  // "auto" is not among the tiers 1K and 2K, so the first one is taken and the size becomes
  // "16:9|1K".
  expect(bodies("/v1/media/tasks")).toContainEqual({
    ...{ model: "picture", prompt: "a cat", resolution: "16:9|1K", count: 1, assets: { first: "a1" } },
    idempotency_key: "key",
  });
  const uploads = asked.filter(({ path }) => path.startsWith("/v1/assets"));
  expect(uploads.map(({ path }) => path)).toEqual([
    "/v1/assets/upload",
    "/v1/assets/a1/content",
    "/v1/assets/a1/complete",
  ]);
  expect(uploads[1]?.body).toMatchObject({ kind: "bytes", contentType: "image/png" });
  expect(JSON.stringify(asked)).not.toMatch(/authorization|apiKey/i);
  // The model names no ratios of its own, so the general list holds, and 5:4 is not in it.
  await expect(managedImage.validate?.(order("image", { size: "5:4" }))).rejects.toThrow("does not support the ratio");
});

test("a picture that stands still is set going again only when the user asks for it", async () => {
  const unknown = { state: "submission_unknown", recovery_action: "confirm_submission" };
  const blocked = { state: "delivery_blocked", recovery_action: "retry_delivery", error_code: "full" };
  answers["GET /v1/media/tasks/t1"] = unknown;
  // The first call confirms the order and finds the delivery blocked; the second sends the result
  // again.
  answers["POST /v1/media/tasks/t1/recover"] = [blocked, { state: "succeeded" }];
  // The 503 is tried again after a second, which this test really waits for.
  answers["GET /v1/media/tasks/t1/content"] = [{ status: 503, body: {} }, new Uint8Array([1])];
  expect(await managedImage.query(query("t1"))).toMatchObject({ status: "submission_unknown" });
  expect(asked).toHaveLength(1);
  const answer = await managedImage.recover?.(query("t1"));
  expect(answer).toMatchObject({ status: "succeeded", result: { sources: ["data:image/png;base64,AQ=="] } });
  expect(asked.filter(({ path }) => path.endsWith("/recover"))).toHaveLength(2);

  answers["GET /v1/media/tasks/t2"] = blocked;
  // A blocked delivery may still have a result, so unlike the failed task below it isn't marked as
  // having none.
  expect(await managedImage.query(query("t2"))).not.toHaveProperty("hasNoResult");
  answers["GET /v1/media/tasks/t3"] = { state: "failed", error_code: "upstream_failed" };
  expect(await managedImage.query(query("t3"))).toMatchObject({ error: "upstream_failed", hasNoResult: true });
});

test("a film counts as ordered only once its order went out", async () => {
  const film = order("video", { vquality: "768p横", videoSeconds: "7" }, [PNG]);
  const lost = new Error("managed_gateway_unavailable");
  answers["POST /v1/assets/upload"] = lost;
  const upload = await openaiVideo.submit(film).catch((error: unknown) => error);
  const gone = await openaiVideo.submit({ ...film, images: ["blob:gone"] }).catch((error: unknown) => error);
  // The upload fails with the very error that counts as a network failure further down. What
  // matters is that no order had gone out yet.
  expect([upload, gone].map(isNetworkFailure)).toEqual([false, false]);
  answers["POST /v1/assets/upload"] = { asset_id: "a1" };
  const outdated = { ...film, videos: [`${inject("standIns")}/gone.mp4`] };
  await expect(openaiVideo.submit(outdated)).rejects.toThrow("A reference video must be a public URL");
  expect(bodies("/v1/media/tasks")).toEqual([]);
  answers["POST /v1/media/tasks"] = lost;
  const ordering = await openaiVideo.submit(film).catch((error: unknown) => error);
  expect(isNetworkFailure(ordering)).toBe(true);
  // Exactly one body: the attempts before stopped at their references, and this one was noted
  // before its answer got lost.
  expect(bodies("/v1/media/tasks")).toMatchObject([
    { duration_milliseconds: 7000, resolution: "768p横", assets: { frame: "a1" } },
  ]);
  answers["POST /v1/media/tasks"] = new Error("managed_quota_exhausted");
  await expect(openaiVideo.submit(film)).rejects.toThrow("Not enough credits on your plan");
  await expect(openaiVideo.submit({ ...film, images: [] })).rejects.toThrow("requires reference frame");
  // 7.5 lies between 5 and 15, but the film takes whole seconds.
  await expect(openaiVideo.submit({ ...film, params: { seconds: "7.5" } })).rejects.toThrow("5–15 seconds");
});

test("who quits while references are on their way waits for none of them, and orders nothing any more", async () => {
  const arrive: (() => void)[] = [];
  // Holds each request back until the test lets it go, so both uploads are still under way when
  // the orders end.
  const fetch = vi.fn(async (request: ManagedModelRequest) => {
    await new Promise<void>((resolve) => arrive.push(resolve));
    return fetchManaged(request);
  });
  vi.stubGlobal("lumavane", { managedModels: { listModels, readFile, fetch, abort: async () => {} } });
  const film = order("video", { vquality: "768p横", videoSeconds: "7" }, [PNG]);
  const orders = Promise.allSettled([managedImage.submit(order("image", {}, [PNG])), openaiVideo.submit(film)]);
  await vi.waitFor(() => expect(fetch).toHaveBeenCalledTimes(2));
  endOrders();
  const refused = { reason: { code: NOT_ORDERED, message: "Generation interrupted" } };
  // Settles while both uploads still hang, which shows that the orders don't wait for them.
  expect(await orders).toMatchObject([refused, refused]);
  for (const one of arrive) one();
  // Leaves time for a late upload to lead to another request; the count of two shows that none
  // follows.
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(fetch).toHaveBeenCalledTimes(2);
});

test("a film too long for one answer comes piece by piece, and its file goes", async () => {
  file = Uint8Array.from({ length: 10 }, (_, index) => index);
  answers["GET /v1/media/tasks/t1"] = { state: "succeeded" };
  const kept = { kind: "temporary-file", id: "f", size: 10, contentType: "video/mp4" };
  answers["GET /v1/media/tasks/t1/content"] = kept;
  const film = { ...order("video"), taskId: "t1" };
  const answer = await openaiVideo.query(film);
  const { source } = (answer as { result: { source: Blob } }).result;
  expect([source.type, new Uint8Array(await source.arrayBuffer())]).toEqual(["video/mp4", file]);
  // Four, four and two bytes make up the ten; the read at 10 comes back empty.
  expect(readFile.mock.calls.map(([, offset]) => offset)).toEqual([0, 4, 8, 10]);
  readFile.mockRejectedValueOnce(new Error("managed_file_unavailable"));
  await expect(openaiVideo.query(film)).rejects.toMatchObject({ code: "managed_file_unavailable" });
  // After a failed read the last call still goes to offset 10, the full size, just as after a
  // complete one.
  expect(readFile).toHaveBeenLastCalledWith("f", 10);
});

test("a text with pictures has the room of a picture", async () => {
  answers["POST /v1/chat/completions"] = { choices: [{ message: { content: "A cat." } }] };
  const config = buildManagedConfig(DEFAULT_AI_CONFIG, "text", "words");
  const content = [{ type: "image_url" as const, image_url: { url: PNG } }];
  const heard: string[] = [];
  expect(await requestImageQuestion(config, [{ role: "user", content }], (text) => heard.push(text))).toBe("A cat.");
  await requestImageQuestion(config, [{ role: "user", content: "hi" }], () => {});
  expect(heard).toEqual(["A cat."]);
  // The model is the same both times; the picture in the message alone changes the class.
  expect(asked.map(({ timeoutClass }) => timeoutClass)).toEqual(["image", "text"]);
});

test("the plan's models are read once a minute, outlast a lost network, and go with their account", async () => {
  const shown = () => useManagedCatalog.getState().snapshot;
  // Two calls at once and one right after them share a single read of the list.
  await Promise.all([loadManagedModels(), loadManagedModels()]);
  await loadManagedModels();
  expect(listModels).toHaveBeenCalledOnce();
  const stored = pageStore<object>("managed_catalog");
  await expect.poll(() => stored.get("lumavane:managed-catalog")).toMatchObject({ subjectId: "mia" });
  // A time of 1 makes the record long out of date, so the next load has to ask the host.
  const record = { ...(await stored.get("lumavane:managed-catalog")), fetchedAt: 1 };

  await forgetManagedModels();
  expect([shown(), await stored.keys()]).toEqual([null, []]);
  // Put back after the clearing, as if left from an earlier start: nothing in memory, an old list
  // in the store.
  await stored.set("lumavane:managed-catalog", record);
  listModels.mockRejectedValueOnce(new Error("cloud_request_failed"));
  await expect(loadManagedModels()).rejects.toMatchObject({ code: "cloud_request_failed" });
  expect(shown()).toMatchObject({ status: "stale", models: MODELS });

  await forgetManagedModels();
  await stored.set("lumavane:managed-catalog", record);
  // The stored record belongs to "mia", so "tom" gets an error and no models instead of a stale
  // list.
  signIn("tom");
  listModels.mockRejectedValueOnce(new Error("cloud_request_failed"));
  await expect(loadManagedModels()).rejects.toThrow();
  expect(shown()).toMatchObject({ status: "error", models: [] });

  // What was on its way to the account before comes to nothing.
  let answer = (_models: ManagedModelDescriptor[]) => {};
  listModels.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)));
  const late = loadManagedModels();
  // The fourth call: one for the first load, two that were rejected, and this one, which stays
  // open until it is answered below.
  await expect.poll(() => listModels.mock.calls.length).toBe(4);
  await forgetManagedModels();
  answer(MODELS);
  // The late load ends without an error, yet its models aren't shown.
  await late;
  expect(shown()).toBeNull();
});
