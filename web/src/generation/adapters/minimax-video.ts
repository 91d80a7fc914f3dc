/*
 * Submits MiniMax films and asks after them through two generations of the interface, chosen by
 * the model's name at each call. Submitting yields only a task ID; each later question goes
 * through `read` and is translated into pending, succeeded or failed. The newer interface answers
 * with the film's address, while the older one answers with a file ID that takes a second request.
 * A failure is marked as final only where the service says that the task itself has ended.
 */
import { translate } from "../../ui/i18n/runtime.ts";
import { assertMinimaxAnswer, MINIMAX_PATHS, minimaxFailure, minimaxHeaders } from "../protocols/minimax.ts";
import { minimaxUrl } from "../protocols/service-urls.ts";
import { RequestError } from "../shared/errors.ts";
import { idOf, record, textOf } from "../shared/json.ts";
import type { AdapterContext, RemoteMediaAdapter, RemoteQueryResult } from "./contract.ts";
import { minimaxVideoApiVersion, minimaxVideoBody } from "./minimax-video-body.ts";
import { askService, failed, failedForGood, finishedFilm, pending, type TaskQuestion } from "./task-request.ts";

const NO_ADDRESS = "MiniMax did not return a video download URL";
const FAILED = "MiniMax video generation failed";
/** The task itself has ended so, and not only the question about it. */
const ENDED = /^(?:fail|failed|cancelled)$/i;
const UNSUPPORTED = "MiniMax returned an unsupported video task status";

function validate({ prompt }: AdapterContext): void {
  if (!prompt.trim()) throw new RequestError(translate("apiErrors.minimaxPromptRequired"));
}

/** Its own timeout, too many requests, an error inside, too many tokens: nothing of it is said of the film. */
const BUSY: readonly unknown[] = [1001, 1002, 1013, 1039];

/**
 * Both interfaces ask through here, so a busy service is treated alike. Such an answer is thrown
 * with status 429 instead of being returned as a failed task, because it tells nothing about the
 * film.
 */
async function read({ config, signal }: TaskQuestion, path: string, params?: Record<string, string>) {
  const url = minimaxUrl(config.baseUrl, path);
  const answer = await askService({ url, params, headers: minimaxHeaders(config.apiKey), signal });
  if (!BUSY.includes(record(record(answer).base_resp).status_code)) return answer;
  throw new RequestError(minimaxFailure(answer) ?? FAILED, { status: 429 });
}

async function queryCurrent(question: TaskQuestion): Promise<RemoteQueryResult> {
  // The ID becomes part of the path here, so it is encoded; a slash in it would otherwise address
  // something else.
  const path = `${MINIMAX_PATHS.video.v2.query}/${encodeURIComponent(question.taskId)}`;
  const answer = await read(question, path);
  const task = record(record(answer).task);
  const address = textOf(record(task.content).url);
  switch (textOf(task.status).toLowerCase()) {
    case "queued":
      return pending("queued");
    case "running":
      return pending("running");
    case "succeeded":
      // Success without an address is a plain failure without `hasNoResult`, since the service
      // hasn't said that the film failed.
      return address ? finishedFilm(address) : failed(NO_ADDRESS);
    case "failed":
    case "cancelled":
      return failedForGood(textOf(record(task.error).message) || FAILED);
    default:
      return failed(minimaxFailure(answer) ?? UNSUPPORTED);
  }
}

/** A finished film is a file whose address has to be asked for. */
async function findFile(question: TaskQuestion, fileId: string): Promise<RemoteQueryResult> {
  // Checked before the request, which would otherwise ask for a file with an empty ID.
  if (!fileId) return failed("MiniMax video task succeeded without a file ID");
  const answer = await read(question, MINIMAX_PATHS.file, { file_id: fileId });
  const address = textOf(record(record(answer).file).download_url);
  const failure = minimaxFailure(answer);
  // The service's own complaint goes first; without this order it would be hidden behind the
  // message about a missing address.
  if (failure) return failed(failure);
  return address ? finishedFilm(address) : failed(NO_ADDRESS);
}

async function queryFormer(question: TaskQuestion): Promise<RemoteQueryResult> {
  const answer = record(await read(question, MINIMAX_PATHS.video.v1.query, { task_id: question.taskId }));
  const failure = minimaxFailure(answer);
  const { status = "" } = answer;
  // An error beside status "Fail" ends the task for good, with the error as the reason. The same
  // error beside any other status only says that this question failed.
  if (failure) return (ENDED.test(textOf(status)) ? failedForGood : failed)(failure);
  // The default above replaces only a missing status, so null needs its own test. A blank text
  // counts as missing too, while a number or an object is reported as invalid below.
  if (status === null || (typeof status === "string" && !status.trim())) {
    return failed("MiniMax did not return a video task status");
  }
  if (typeof status !== "string") return failed("MiniMax returned an invalid video task status");
  switch (status.trim().toLowerCase()) {
    case "queueing":
    case "preparing":
      return pending("queued");
    case "processing":
      return pending("running");
    case "success":
      return findFile(question, idOf(answer.file_id));
    case "fail":
    case "failed":
    case "cancelled":
      // What the service says beside it is that the question was answered with success.
      return failedForGood(textOf(answer.error_message) || FAILED);
    default:
      return failed(UNSUPPORTED);
  }
}

export const minimaxVideo: RemoteMediaAdapter = {
  id: "minimax.video",
  version: 1,
  modality: "video",
  execution: "remote_task",
  takesOneImage: true,
  validate,
  async submit(context) {
    // Repeated here so that a blank prompt is stopped before the order goes out, even when the
    // caller hasn't validated.
    validate(context);
    const { config, signal } = context;
    const { submit } = MINIMAX_PATHS.video[minimaxVideoApiVersion(config.model)];
    const url = minimaxUrl(config.baseUrl, submit);
    const headers = minimaxHeaders(config.apiKey);
    const answer = await askService({ method: "post", url, headers, data: minimaxVideoBody(context), signal });
    const taskId = idOf(assertMinimaxAnswer(answer).task_id);
    // Without an ID nobody could ask for the film later, so an answer without one counts as a
    // failed order.
    if (!taskId) throw new RequestError("MiniMax did not return a video task ID");
    return { taskId };
  },
  // The task ID doesn't tell which interface made it. The configuration must therefore still name
  // a model of the same generation as when the film was ordered.
  query: (context) =>
    minimaxVideoApiVersion(context.config.model) === "v2" ? queryCurrent(context) : queryFormer(context),
};
