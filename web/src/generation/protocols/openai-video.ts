/*
 * Starts a film in the OpenAI format and later asks how it is getting on. createOpenAIVideo sends
 * a form and gives back a task id, which the caller passes to queryOpenAIVideo, once or
 * repeatedly, until the state is no longer pending. Both read the answer through readTask, which
 * unwraps it and throws on a told failure. A finished film comes back as an address if the task
 * names one, and otherwise as a downloaded Blob.
 */
import { responseBlob } from "../../lib/response-blob.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { buildV1Url } from "../config/model-config.ts";
import { adapterReference, referenceFile } from "../references/reference-files.ts";
import {
  failedAnswer,
  isGoodCode,
  missingIn,
  normalizeVideoRequestError,
  providerErrorMessage,
  RequestError,
  toldFailure,
  toRequestError,
} from "../shared/errors.ts";
import { bearer, sendRequest } from "../shared/http.ts";
import { idOf, record, textOf } from "../shared/json.ts";
import { assertMedium, whenThere } from "../shared/media-answer.ts";
import { sendAmended } from "../shared/send-amended.ts";
import { clampVideoSeconds, videoResolutionName, videoSizeFromRatio } from "./video-settings.ts";

/**
 * Pictures after the seventh are left out without an error.
 */
const MAX_REFERENCES = 7;

/** Some services wrap the task and tell inside whether it worked. */
function readTask(answer: unknown): Record<string, unknown> {
  const body = record(answer);
  const { code, data } = body;
  // A code of null counts as no code, and the answer is then taken as the task itself.
  const isWrapped = code !== undefined && code !== null;
  if (isWrapped && !isGoodCode(code)) {
    throw new RequestError(providerErrorMessage(body) || textOf(body.message) || translate("apiErrors.requestFailed"));
  }
  // A wrapped answer may have its task under data or beside the code. The second is accepted only
  // if the body has an id; otherwise the task comes out empty and the next line throws.
  const task = record(isWrapped ? (data ?? (body.id && body)) : answer);
  if (Object.keys(task).length === 0) throw new RequestError(translate("apiErrors.noVideoTask"));
  return task;
}

export interface VideoRequest {
  prompt: string;
  images: readonly string[];
  signal?: AbortSignal;
}

async function taskForm(config: AiConfig, { prompt, images, signal }: VideoRequest): Promise<FormData> {
  // "auto" gives undefined here, and then the form has no size field at all.
  const size = videoSizeFromRatio(config.size);
  const fields = {
    model: config.model,
    prompt,
    seconds: clampVideoSeconds(config.videoSeconds),
    ...(size && { size }),
    resolution_name: videoResolutionName(config.vquality),
    preset: "normal",
  };
  const form = new FormData();
  for (const [name, value] of Object.entries(fields)) form.append(name, value);
  // Cut before the files are read, so a surplus picture costs no download and can't make the
  // request fail.
  const references = images.slice(0, MAX_REFERENCES).map(adapterReference);
  const files = await Promise.all(references.map((reference) => referenceFile(reference, signal)));
  for (const file of files) form.append("input_reference[]", file);
  return form;
}

/** Starts a film through the video interface of the common format and answers with the task's id. */
export async function createOpenAIVideo(config: AiConfig, request: VideoRequest): Promise<string> {
  const { signal } = request;
  try {
    const url = buildV1Url(config.baseUrl, "/videos");
    const headers = bearer(config.apiKey);
    // The form is complete before the first sending, so a reference that can't be read fails
    // without a task having been started.
    const answer = await sendAmended(config, await taskForm(config, request), (data) =>
      sendRequest({ method: "post", url, headers, data, signal }),
    );
    const task = readTask(answer);
    // Services differ in the name of the field; id wins when both are there.
    const id = idOf(task.id) || idOf(task.task_id);
    if (!id) throw missingIn(task, translate("apiErrors.noVideoTaskId"));
    return id;
  } catch (error) {
    throw toRequestError(error, translate("apiErrors.videoTaskCreateFailed"), signal, normalizeVideoRequestError);
  }
}

/** Where the film lies, if the answer names a full address. */
function filmAddress(task: Record<string, unknown>): string | undefined {
  const content = record(task.content);
  // The order decides when several fields are filled. A relative path or another scheme is passed
  // over, and the search goes on to the next field.
  return [task.video_url, task.result_url, task.url, content.video_url, content.url]
    .map(textOf)
    .find((address) => /^https?:\/\//i.test(address));
}

/** The services that speak this format have several words for an end; who doesn't know one waits in vain. */
const FAILED = /^(?:failed|failure|error|cancell?ed|expired|rejected)$/i;
const COMPLETED = /^(?:completed|succeeded|success)$/i;

export type OpenAIVideoState =
  { status: "pending" } | { status: "failed"; error: string } | { status: "completed"; film: Blob | string };

export async function queryOpenAIVideo(
  { baseUrl, apiKey }: AiConfig,
  taskId: string,
  { signal, recover, onDownload }: { signal?: AbortSignal; recover?: boolean; onDownload?: () => Promise<void> } = {},
): Promise<OpenAIVideoState> {
  const url = buildV1Url(baseUrl, `/videos/${encodeURIComponent(taskId)}`);
  const headers = bearer(apiKey);
  try {
    const task = readTask(await sendRequest({ url, headers, signal }));
    const address = filmAddress(task);
    // An address settles the matter before the status is read, so services that give one need no
    // known word for success.
    if (address) return { status: "completed", film: address };
    const status = textOf(task.status);
    if (FAILED.test(status)) {
      // The error may be an object with a message or a plain text.
      const said = textOf(record(task.error).message) || textOf(task.error);
      const error = said || translate("apiErrors.videoGenerationFailed");
      return { status: "failed", error };
    }
    // Only a task without a status is searched for a told failure; with a status, the word
    // decides.
    if (!status && toldFailure(task)) throw missingIn(task, "");
    // Any word not listed above, such as "queued", means that the caller should ask again.
    if (!COMPLETED.test(status)) return { status: "pending" };
    // Awaited before the download starts, and not called when the film comes back as an address.
    await onDownload?.();
    // A function rather than a promise, so that each call makes a fresh request.
    const ask = () =>
      responseBlob(async () => {
        const response = await fetch(`${url}/content`, { headers, signal });
        if (!response.ok) throw await failedAnswer(response);
        return response;
      });
    const film = await whenThere(ask, signal, { isLate: recover });
    // Looks at the content before the state says completed, so that an answer which is no film
    // doesn't pass for one.
    await assertMedium(film, translate("apiErrors.videoDownloadFailed"));
    return { status: "completed", film };
  } catch (error) {
    throw toRequestError(error, translate("apiErrors.videoTaskQueryFailed"), signal, normalizeVideoRequestError);
  }
}
