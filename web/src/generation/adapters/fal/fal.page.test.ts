/*
 * Runs the fal adapter from a node's settings to the outcome of its task, against a service that
 * records what it is asked. A test prepares a context with prepareFalRequest, hands it to the task
 * user for submission, then queries by task id and compares the recorded requests. Preparation and
 * submission are separate steps, so the tests can show that a refused request leaves the record
 * empty. Replies queued with answerNext are meant for the requests that come next, so they have to
 * be set before the query that should meet them.
 */
import { afterEach, expect, inject, test, vi } from "vitest";
import type { FetchProxyReply, FetchProxyRequest } from "../../../lib/desktop/network.ts";
import { getFalProfile } from "../../../lib/models/fal/profiles.ts";
import { uploadImage } from "../../../project/media/image-store.ts";
import type { AiConfig } from "../../../types/ai-config.ts";
import { readFileAsDataUrl } from "../../shared/files.ts";
import { FRAME, outcome, taskUser } from "../task-user.ts";
import { prepareFalRequest, toFalFieldValue } from "./prepare.ts";

const VEO = "fal-ai/veo3.1";
const KLING = "fal-ai/kling-video/v3/pro/image-to-video";
const UNSET = { size: "", quality: "", vquality: "", videoSeconds: "", videoGenerateAudio: "" };

const falUser = (key: string, model: string, more = {}) => {
  const user = taskUser(key, model, { provider: "fal", capability: "video", ...more });
  // Settings passed here replace UNSET as a whole instead of being merged with it, so a test that
  // changes one setting has to spread UNSET itself.
  const configOf = (settings: Partial<AiConfig> = UNSET): AiConfig =>
    user.config({ name: model, capability: "video" }, { compressReferenceImages: false, ...settings });
  return { ...user, configOf };
};

// The desktop test puts a host on the global object; left there, it would carry the requests of
// later tests too, because the transport looks for it on each request.
afterEach(() => vi.unstubAllGlobals());

test("an untouched node is sent with its endpoint's defaults, and followed under the application's path", async () => {
  const user = falUser("fal-1", VEO);
  const context = await prepareFalRequest(user.configOf(), { prompt: "a cat" });
  const { taskId } = await user.submitContext(context);
  const answers = await outcome(user, taskId);
  const source = expect.stringContaining(`${user.url}/media/film.mp4`);
  expect(answers).toMatchObject([{ phase: "queued" }, { phase: "running" }, { result: { kind: "video", source } }]);

  const requests = await user.requests();
  expect(requests[0]).toMatchObject({ method: "POST", path: `/${VEO}`, headers: { authorization: "Key fal-1" } });
  expect(requests[0]?.body).toEqual({
    prompt: "a cat",
    duration: "8s",
    aspect_ratio: "16:9",
    resolution: "720p",
    generate_audio: false,
  });
  const asked = `/${VEO}/requests/${taskId}`;
  // Three answers take four reads: the third status read finds the job completed, and the same
  // query then fetches the result from the path without "/status".
  expect(requests.slice(1).map(({ path }) => path)).toEqual([...Array(3).fill(`${asked}/status`), asked]);
  expect(requests[1]?.query).toEqual({ logs: "0" });
});

test("on the desktop the host asks, since the service lets no page read its answers", async () => {
  const user = falUser("fal-2", VEO, { baseUrl: `${inject("standIns")}/closed/` });
  const context = await prepareFalRequest(user.configOf({ ...UNSET, videoSeconds: "6" }), { prompt: "a cat" });
  // There is no host yet, so the page asks by itself. It gets no HTTP status to report, and the
  // transport turns that into a network error instead of a fal_http_ code.
  await expect(user.submitContext(context)).rejects.toMatchObject({
    message: "fal_network_error",
    code: "ERR_NETWORK",
  });

  const aborted: string[] = [];
  const host = {
    async fetch({ id, url: address, ...request }: FetchProxyRequest): Promise<FetchProxyReply> {
      // The list of aborted ids also serves as the switch: as soon as it holds an entry, the host
      // stops answering, and only an abort can end the request.
      if (aborted.length > 0) return new Promise(() => {});
      // The host reaches the same service by the address without "/closed", so the context
      // prepared above can be submitted again unchanged.
      const response = await fetch(address.replace("/closed", ""), request as RequestInit);
      return { id, status: response.status, statusText: "", headers: {}, body: await response.text() };
    },
    abortFetch: async (id: string) => void aborted.push(id),
  };
  vi.stubGlobal("lumavane", { agent: host });
  expect((await user.submitContext(context)).taskId).toMatch(/./);
  expect((await user.sent()).at(-1)).toMatchObject({ duration: "6s" });

  aborted.push("from now on it hangs");
  const stop = new AbortController();
  const hanging = user.submitContext({ ...context, signal: stop.signal });
  // The delay lets the request reach the host first. A signal aborted beforehand would be thrown
  // by the transport before the host was asked, and abortFetch would not be tested.
  setTimeout(() => stop.abort(new Error("stopped")), 50);
  await expect(hanging).rejects.toThrow("stopped");
  // One entry is the text pushed above, the other the id of the request that the host was told to
  // abort.
  expect(aborted).toHaveLength(2);
});

test("a failed job tells its failure where its result is asked for; a busy service only makes it wait", async () => {
  const user = falUser("fal-3", VEO);
  const { taskId } = await user.submitContext(await prepareFalRequest(user.configOf(), { prompt: "a cat" }));
  await user.answerNext({ status: 503 });
  // A refused status read rejects and leaves the task open, while the unknown status below is an
  // answer and ends it as failed.
  await expect(user.query(taskId)).rejects.toMatchObject({ message: "fal_http_503", status: 503 });
  await user.answerNext({ body: { status: "LOST" } });
  expect(await user.query(taskId)).toEqual({ status: "failed", error: "fal_invalid_queue_status" });

  await user.setTasks("failed");
  const before = (await user.requests()).length;
  await user.answerNext({ body: { status: "COMPLETED" } });
  // The 500 meets the read of the result, not of the status. It isn't taken as the verdict: the
  // same query goes on until the 422 arrives, whose text becomes the error.
  await user.answerNext({ status: 500 });
  expect(await user.query(taskId)).toEqual({
    status: "failed",
    error: "fal_http_422: the task failed",
    hasNoResult: true,
  });
  expect(await user.requests()).toHaveLength(before + 5);

  await user.answerNext({ body: { status: "COMPLETED" } });
  // The address carries a name and password, which isPlainAddress refuses, so a completed job
  // still ends as failed.
  await user.answerNext({ body: { video: { url: "https://a:b@films.invalid/1", content_type: "video/mp4" } } });
  expect(await user.query(taskId)).toEqual({ status: "failed", error: "fal_output_invalid" });
});

/**
 * The padding follows the end of the PNG, so the blob grows in bytes while its width and height
 * stay as they were.
 */
async function picture(width: number, height: number, padding = 0): Promise<Blob> {
  const canvas = new OffscreenCanvas(width, height);
  canvas.getContext("2d")?.fillRect(0, 0, 1, 1);
  return new Blob([await canvas.convertToBlob(), new Uint8Array(padding)], { type: "image/png" });
}

test("references that the endpoint would refuse are found before anything is sent", async () => {
  const user = falUser("fal-4", KLING);
  const prepare = async (...blobs: Blob[]) => {
    const referenceImages = await Promise.all(blobs.map(async (blob) => ({ dataUrl: await readFileAsDataUrl(blob) })));
    return prepareFalRequest(user.configOf(), { prompt: "run", referenceImages });
  };
  // Each picture breaks one limit: 400 by 400 is a fine shape with too many bytes, 250 is too
  // short a side, and 1200 / 400 gives a ratio of 3, which is too wide.
  await expect(prepare(await picture(400, 400, 12_000_000))).rejects.toThrow("fal_media_bytes");
  await expect(prepare(await picture(250, 400))).rejects.toThrow("fal_media_dimensions");
  await expect(prepare(await picture(1_200, 400))).rejects.toThrow("fal_media_ratio");
  await expect(prepare()).rejects.toThrow("fal_missing_reference:start_image_url");
  const fine = await picture(400, 400);
  // Three pictures are more than the slots of this endpoint hold, and the count is checked before
  // any of them is read.
  await expect(prepare(fine, fine, fine)).rejects.toThrow("fal_extra_references");

  const { storageKey } = await uploadImage(fine);
  // A picture known only by its storage key passes the first check as NOT_READ_YET; its bytes are
  // read afterwards and take that place, as the data URL below shows.
  const context = await prepareFalRequest(user.configOf(), { prompt: "run", referenceImages: [{ storageKey }] });
  expect(await user.requests()).toEqual([]);
  await user.submitContext(context);
  const start_image_url = await readFileAsDataUrl(fine);
  expect(await user.sent()).toEqual([{ prompt: "run", duration: "5", generate_audio: false, start_image_url }]);
});

// The rows also fix the order of the checks: with both an audio and bad seconds, the audio is
// reported. "abc" fails the conversion to seconds, while "5" becomes "5s" and is refused by the
// schema. A duration among providerParams is refused because that field already belongs to a
// common setting.
test.each([
  [{ params: { seconds: "abc" } }, "fal_input_invalid: /duration: expected finite seconds"],
  [{ params: { seconds: "5" } }, "fal_input_invalid: /duration: must be"],
  [{ params: { ratio: "16:9" } }, "fal_unsupported_parameter"],
  [{ params: { providerParams: { duration: "8s" } } }, "fal_unsupported_parameter"],
  [{ audios: ["data:audio/mpeg;base64,"], params: { seconds: "abc" } }, "fal_unsupported_media"],
  [{ images: [FRAME] }, "fal_extra_references"],
  [{ params: { resolution: "720" } }, "fal_input_invalid: /resolution: "],
  [{ channelId: "b" }, "fal_channel_invalid"],
])("%j is refused as %s", async (given, message) => {
  const user = falUser(`fal-${message}`, VEO);
  await expect(user.submit(given)).rejects.toThrow(message);
  expect(await user.requests()).toEqual([]);
});

test("seconds are shown as they will be sent", () => {
  const shown = (model: string, text: string) => {
    const field = getFalProfile(model)?.fields.find(({ common }) => common === "seconds");
    return field && toFalFieldValue(field, text);
  };
  expect([shown(VEO, "6"), shown(KLING, "6"), shown("fal-ai/ltx-2.3/text-to-video", "6")]).toEqual(["6s", "6", 6]);
  // What can't be read as a number is shown as typed, whereas buildFalInput throws for the same
  // "abc".
  expect([shown(VEO, "auto"), shown(VEO, "abc")]).toEqual(["auto", "abc"]);
});
