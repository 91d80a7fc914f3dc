/*
 * Makes films through Gemini's long-running operations. Submitting posts the prompt, with an
 * optional first frame and ratio, and returns the operation's name as the task id. Each query
 * reads that operation again and turns the answer into pending, failed or a finished film. Both
 * steps build the operation's address by the same function, so a name accepted at submission can
 * also be asked for later.
 */
import { translate } from "../../ui/i18n/runtime.ts";
import { parsePixelSize } from "../protocols/image-sizes.ts";
import { geminiApiBase, geminiHeaders, geminiModelUrl } from "../protocols/service-urls.ts";
import { missingIn, RequestError } from "../shared/errors.ts";
import { list, record, textOf } from "../shared/json.ts";
import { noteKey } from "../shared/sent-keys.ts";
import { textParam } from "./context.ts";
import type { AdapterContext, RemoteMediaAdapter, RemoteQueryResult } from "./contract.ts";
import { askService, failed, failedForGood, finishedFilm, pending } from "./task-request.ts";

function firstFrame(image: string | undefined): Record<string, unknown> {
  // The head is everything up to and including the first comma, such as "data:image/png;base64,",
  // and the rest is the payload. Without a comma the head is empty, so a plain address doesn't
  // match and no frame is sent.
  const head = image?.slice(0, image.indexOf(",") + 1) ?? "";
  const mimeType = /^data:([^;,]+);base64,$/i.exec(head)?.[1];
  return mimeType ? { image: { bytesBase64Encoded: image?.slice(head.length), mimeType } } : {};
}

/** Films are chosen by their size here, and by one of two ratios there. */
function ratioOf(size: string): string {
  const pixels = parsePixelSize(size);
  if (!pixels) return size;
  // 720 by 1280 gives "9:16"; a square counts as "16:9". A size that isn't in pixels was returned
  // above as it stands, so a ratio passes through.
  return pixels.height > pixels.width ? "9:16" : "16:9";
}

function requestBody(context: AdapterContext): Record<string, unknown> {
  const aspectRatio = ratioOf(textParam(context, "ratio", context.config.size).trim());
  // The service refuses a word in place of a ratio, and chooses one itself when there is none.
  const parameters = aspectRatio && aspectRatio !== "auto" ? { aspectRatio } : {};
  return { instances: [{ prompt: context.prompt, ...firstFrame(context.images[0]) }], parameters };
}

/** The name of an operation is a path. */
function operationUrl(baseUrl: string, operation: string): string {
  const path = operation.trim().replace(/^\/+/, "");
  // The name comes from the service and becomes part of an address that is asked with the key.
  // Without "?", "#", ":" or "..", it can't add a query or climb out of the path under v1beta.
  if (!/^[\w./~-]+$/.test(path) || path.includes("..")) {
    throw new RequestError(translate("apiErrors.geminiInvalidVideoOperation"));
  }
  return `${geminiApiBase(baseUrl)}/v1beta/${path}`;
}

/** Films are downloaded with the key in their address: it goes to whoever fetches the film, and nowhere else. */
function withKey(address: string, apiKey: string): string {
  // An address that already has a key parameter is kept, since a second one would make it
  // ambiguous.
  if (/[?&]key=/i.test(address)) return address;
  return `${address}${address.includes("?") ? "&" : "?"}key=${encodeURIComponent(apiKey.trim())}`;
}

function readOperation(answer: unknown, apiKey: string): RemoteQueryResult {
  const { error, done, response } = record(answer);
  if (error) return failedForGood(textOf(record(error).message) || translate("apiErrors.geminiVideoGenerationFailed"));
  // An error counts even if the operation isn't marked as done; without one, anything but a
  // literal true means that it still runs.
  if (done !== true) return pending("running");
  const { generatedSamples, raiMediaFilteredReasons } = record(record(response).generateVideoResponse);
  // Only the first sample is used. The readers are nested so that a missing level ends in an empty
  // address instead of an exception.
  const address = textOf(record(record(list(generatedSamples)[0]).video).uri);
  if (address) return finishedFilm(noteKey(withKey(address, apiKey)));
  // What the service's filter has taken away never comes.
  const refusal = list(raiMediaFilteredReasons).map(textOf).filter(Boolean).join(" ");
  // A filter's reasons end the task for good, while an answer with neither film nor reason is an
  // ordinary failure.
  return refusal ? failedForGood(refusal) : failed(translate("modelPlugin.templates.geminiNoVideoUri"));
}

export const geminiVideo: RemoteMediaAdapter = {
  id: "gemini.video",
  version: 1,
  modality: "video",
  execution: "remote_task",
  takesOneImage: true,
  async submit(context) {
    const { baseUrl, apiKey, model } = context.config;
    const answer = await askService({
      method: "post",
      url: geminiModelUrl(baseUrl, model, "predictLongRunning"),
      headers: geminiHeaders(apiKey),
      data: requestBody(context),
      signal: context.signal,
    });
    const taskId = textOf(record(answer).name);
    if (!taskId) throw missingIn(answer, translate("apiErrors.geminiNoVideoOperation"));
    // Called only for its check: an unusable name fails at submission instead of at the first
    // query.
    operationUrl(baseUrl, taskId);
    return { taskId };
  },
  async query({ config: { baseUrl, apiKey }, taskId, signal }) {
    const answer = await askService({ url: operationUrl(baseUrl, taskId), headers: geminiHeaders(apiKey), signal });
    return readOperation(answer, apiKey);
  },
};
