/*
 * Sends a task to the service and later translates its state into the result the caller
 * understands. Submission yields the task's id, and each query asks about that id once, so
 * repeating is up to the caller. Answers are read defensively, since the useful fields may lie at
 * the top or inside data. A submission that the service is still handling is reported as an error
 * of its own, with the time to wait before the same request is repeated.
 */
import { isAxiosError } from "axios";
import { translate } from "../../../ui/i18n/runtime.ts";
import { minimaxUrl as withoutVersion } from "../../protocols/service-urls.ts";
import { missingIn, RequestError, toldFailure, toRequestError } from "../../shared/errors.ts";
import { bearer, JSON_TYPE, sendRequest } from "../../shared/http.ts";
import { idOf, list, record, textOf } from "../../shared/json.ts";
import type { AdapterContext, PendingSubmissionError, RemoteQueryResult } from "../contract.ts";
import { askService, failed, failedForGood, finishedFilm, pending, type TaskQuestion } from "../task-request.ts";

export interface HiapiTaskBody {
  model: string;
  /** One of several ways in which the service reaches a model. */
  route?: string;
  /**
   * The field names differ between models; the request builders choose them.
   */
  input: Record<string, unknown>;
}

/** The route stands behind the model's name: "nano-banana@beta". */
export function splitModelRef(ref: string): { name: string; route?: string } {
  // "a@b" gives name a and route b, and "a@" gives no route. With nothing before the "@", the
  // whole reference stays as the name.
  const [name, route] = ref.split("@");
  return { name: name || ref, ...(route && { route }) };
}

const SHORTEST_WAIT = 1_000;
const LONGEST_WAIT = 30_000;
const USUAL_WAIT = 2_000;

/**
 * Tells the caller that this key is already being worked on, so the submission should be repeated
 * and not counted as failed.
 */
class StillProcessing extends Error implements PendingSubmissionError {
  readonly idempotencyPending = true;
  readonly retryAfterMs: number;

  constructor(retryAfter: unknown) {
    super("idempotency key still processing");
    // The header counts in seconds: "12" gives 12,000 ms. A missing header or a date becomes NaN,
    // which fails the comparison below and gives the usual wait, as 0 does.
    const wait = Number(retryAfter) * 1_000;
    this.retryAfterMs = wait > 0 ? Math.min(LONGEST_WAIT, Math.max(SHORTEST_WAIT, wait)) : USUAL_WAIT;
  }
}

function messageOf(body: unknown): string {
  // An HTML error page from a gateway yields no message, so the caller falls back to a general
  // one.
  if (typeof body === "string") return /^\s*</.test(body) ? "" : body.trim();
  const { error, message, base_resp, detail } = record(body);
  // The order decides which text the user sees when an answer carries several.
  const found = [record(error).message, message, record(base_resp).status_msg, detail];
  return found.map(textOf).find(Boolean) ?? "";
}

function submissionError(error: unknown, { idempotencyKey, signal }: AdapterContext): unknown {
  const answer = isAxiosError(error) ? error.response : undefined;
  // Comes before the message is read, or a 409 with a text would end the submission instead of
  // delaying it. Without a key there is nothing to repeat under, so it is a plain failure.
  if (answer?.status === 409 && idempotencyKey) return new StillProcessing(answer.headers["retry-after"]);
  const message = messageOf(answer?.data);
  // The original error stays attached as the cause, with its status.
  if (message) return new RequestError(message, { cause: error });
  return toRequestError(error, translate("apiErrors.requestFailed"), signal);
}

export async function submitHiapiTask(context: AdapterContext, data: HiapiTaskBody): Promise<{ taskId: string }> {
  const { config, idempotencyKey, signal } = context;
  const headers = {
    ...bearer(config.apiKey),
    ...JSON_TYPE,
    ...(idempotencyKey && { "Idempotency-Key": idempotencyKey }),
  };
  const url = withoutVersion(config.baseUrl, "/v1/tasks");
  let answer: Record<string, unknown>;
  // Only the sending is covered, so the error for a missing id below isn't rewritten as a failed
  // request.
  try {
    answer = record(await sendRequest({ method: "post", url, headers, data, signal }));
  } catch (error) {
    throw submissionError(error, context);
  }
  const taskId = idOf(record(answer.data).taskId) || idOf(answer.taskId);
  // Without an id the task could never be queried.
  if (!taskId) throw missingIn(answer, translate("apiErrors.hiapiTaskId"));
  return { taskId };
}

export type HiapiResultType = "image" | "video" | "audio";

/**
 * Any other format, mp3 included, is taken as audio/mpeg.
 */
const AUDIO_TYPES: Record<string, string> = { wav: "audio/wav", opus: "audio/ogg", pcm: "audio/pcm" };

function finished(output: unknown, type: HiapiResultType, audioFormat: string): RemoteQueryResult {
  // Takes the first output of the wanted type, so other kinds in the list are skipped and an image
  // task yields one picture.
  const url = textOf(record(list(output).find((one) => record(one).type === type)).url);
  if (!url) return failed(translate("apiErrors.hiapiResultUrl", { type }));
  if (type === "video") return finishedFilm(url);
  if (type === "image") return { status: "succeeded", result: { kind: "image", sources: [url] } };
  const mimeType = AUDIO_TYPES[audioFormat] ?? "audio/mpeg";
  return { status: "succeeded", result: { kind: "audio", source: url, mimeType } };
}

export async function queryHiapiTask(
  { config, taskId, signal }: TaskQuestion,
  type: HiapiResultType,
): Promise<RemoteQueryResult> {
  // Encoding keeps an id with a slash or question mark within one segment of the path.
  const url = withoutVersion(config.baseUrl, `/v1/tasks/${encodeURIComponent(taskId)}`);
  const answer = record(await askService({ url, headers: { ...bearer(config.apiKey), ...JSON_TYPE }, signal }));
  // When data is missing or null, the answer itself is read as the task.
  const task = answer.data instanceof Object ? record(answer.data) : answer;
  const { status, error, message, output } = task;
  // An answer without a status may be an error report, so its own message is preferred.
  if (typeof status !== "string") return failed(toldFailure(answer) || translate("apiErrors.hiapiTaskStatus"));
  switch (status) {
    case "queued":
      return pending("queued");
    case "handling":
    case "archiving":
      return pending("running");
    case "fail": {
      // The error may be plain text or a record with a message; the general text is used when
      // neither says anything.
      const said = textOf(error) || textOf(record(error).message) || textOf(message);
      return failedForGood(said || translate("apiErrors.hiapiTaskFailed", { type }));
    }
    case "success":
      return finished(output, type, config.audioFormat);
    default:
      return failed(translate("apiErrors.hiapiUnsupportedStatus"));
  }
}
