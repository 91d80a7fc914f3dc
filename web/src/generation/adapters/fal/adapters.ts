/*
 * Runs fal models as queued tasks, with one adapter for images and one for videos built from the
 * same functions. A submission checks the model, the stored channel and the availability, builds
 * the input and posts it; the request id it returns is what later queries need. A query reads the
 * status first and asks for the result once the task is completed. Temporary failures and aborts
 * are thrown to the caller, while other errors become a failed result.
 */
import type { FalModality, FalProfile } from "../../../lib/models/fal/profile.ts";
import { getFalProfile } from "../../../lib/models/fal/profiles.ts";
import { record, textOf } from "../../shared/json.ts";
import { loadFalAssessment } from "../../sources/fal-assessments.ts";
import { assertOrdersOpen, beforeOrder } from "../../tasks/last-orders.ts";
import type { AdapterContext, AdapterQueryContext, RemoteMediaAdapter, RemoteQueryResult } from "../contract.ts";
import { failed, failedForGood, pending } from "../task-request.ts";
import { buildFalInput, type FalInput } from "./input.ts";
import { readFalOutput } from "./output.ts";
import { askFalQueue, toFalError } from "./transport.ts";

function profileOf({ config }: AdapterContext, modality: FalModality): FalProfile {
  const profile = getFalProfile(config.model);
  // An unknown model has no profile and thus no modality, so it is refused like a model of the
  // wrong kind.
  if (profile?.modality !== modality) throw new Error("fal_model_unsupported");
  return profile;
}

/** The stored channel must still be the one that the request was made for. */
async function checkModel({ config, channelId }: AdapterContext): Promise<void> {
  const channel = config.channels.find(({ id }) => id === channelId);
  const model = channel?.models.find(({ name }) => name === config.model);
  // Address and key must both match, since a channel edited under the same id would otherwise
  // receive a request made for the old one.
  const isSame = channel?.baseUrl === config.baseUrl && channel.apiKey === config.apiKey;
  if (channel?.provider !== "fal" || !model || !isSame) throw new Error("fal_channel_invalid");
  const { availability } = await loadFalAssessment(config.model, model.catalog);
  if (availability !== "ready") throw new Error(`fal_model_${availability}`);
}

/**
 * Used by validation and submission alike. Submitting repeats the checks, so a channel changed in
 * between is still noticed.
 */
async function prepare(context: AdapterContext, modality: FalModality): Promise<FalInput> {
  const profile = profileOf(context, modality);
  await checkModel(context);
  return buildFalInput(profile, context);
}

async function submitFalTask(context: AdapterContext, modality: FalModality): Promise<{ taskId: string }> {
  const { config, signal } = context;
  signal?.throwIfAborted();
  const input = await beforeOrder(signal, () => prepare(context, modality));
  // Preparing takes time, so this is asked after it, with nothing awaited between the answer and
  // the start of the request.
  assertOrdersOpen();
  try {
    // Some endpoints are documented under a path of their own, but answer under their id.
    const answer = await askFalQueue(config, { path: `/${config.model}`, input, signal });
    const taskId = textOf(record(answer).request_id);
    // Without an id the task could never be queried, so the submission counts as failed.
    if (!taskId) throw new Error("fal_missing_request_id");
    return { taskId };
  } catch (error) {
    throw signal?.aborted ? signal.reason : toFalError(error);
  }
}

const NO_ANSWER = "ERR_NETWORK";
const TOO_MANY = 429;

/** Nobody answered, or the service is too busy to: the task itself goes on. */
function isTemporary(error: unknown): boolean {
  const { code, status } = record(error);
  // A missing status becomes NaN, which is not at least 500, so an error without code and status
  // is not temporary.
  return code === NO_ANSWER || status === TOO_MANY || Number(status) >= 500;
}

/** The job's own end, and not a refusal to tell about it. */
const isJobFailure = (error: unknown): boolean =>
  error instanceof Error && /^fal_http_4(?:00|22)(?::|$)/.test(error.message) && record(error).status === undefined;

/**
 * Three waits allow four attempts, with 3.5 seconds of waiting in total.
 */
const RESULT_RETRIES_MS = [500, 1_000, 2_000];

/** A failed job counts as completed, and tells its failure where its result is asked for. */
async function readResult({ config, signal }: AdapterQueryContext, path: string): Promise<unknown> {
  for (let attempt = 0; ; attempt += 1) {
    try {
      return await askFalQueue(config, { path, signal });
    } catch (error) {
      const { code, status, message } = record(error);
      // These errors keep their code and status, by which isTemporary recognises them and lets the
      // caller query again later.
      if (signal?.aborted || code === NO_ANSWER || status === TOO_MANY) throw error;
      // After the fourth failure the index is 3, past the end of the list, and the undefined delay
      // ends the loop.
      const delay = RESULT_RETRIES_MS[attempt];
      // Without its status: this is how the job has ended, however the service puts it.
      if (delay === undefined) throw new Error(String(message));
      await new Promise((resolve) => setTimeout(resolve, delay));
    }
  }
}

async function readTask(context: AdapterQueryContext, modality: FalModality): Promise<RemoteQueryResult> {
  const { config, taskId, signal } = context;
  const profile = profileOf(context, modality);
  if (!taskId.trim()) throw new Error("fal_missing_request_id");
  // The queue is addressed by the first two parts of the model's name: "a/b/c/d" is asked about
  // under "/a/b/requests/", although it was submitted to its full path.
  const application = config.model.split("/").slice(0, 2).join("/");
  const path = `/${application}/requests/${encodeURIComponent(taskId)}`;
  const { status } = record(await askFalQueue(config, { path: `${path}/status?logs=0`, signal }));
  if (status === "IN_QUEUE") return pending("queued");
  if (status === "IN_PROGRESS") return pending("running");
  // An unknown status is not taken for a running task; queryFalTask turns this error into a
  // failure that is not final.
  if (status !== "COMPLETED") throw new Error("fal_invalid_queue_status");
  return { status: "succeeded", result: readFalOutput(profile, await readResult(context, path)) };
}

async function queryFalTask(context: AdapterQueryContext, modality: FalModality): Promise<RemoteQueryResult> {
  context.signal?.throwIfAborted();
  try {
    return await readTask(context, modality);
  } catch (error) {
    if (context.signal?.aborted || isTemporary(error)) throw error;
    const text = String(record(toFalError(error)).message);
    // The missing status makes the difference: a 422 rethrown by readResult has none and is final,
    // while one that still carries its status is a refused call and leaves the result open.
    return isJobFailure(error) ? failedForGood(text) : failed(text);
  }
}

const fal = (modality: FalModality): RemoteMediaAdapter => ({
  id: `fal.${modality}`,
  version: 1,
  modality,
  execution: "remote_task",
  // The built input is dropped; only whether preparing it throws matters here.
  validate: async (context) => void (await prepare(context, modality)),
  submit: (context) => submitFalTask(context, modality),
  query: (context) => queryFalTask(context, modality),
});

export const falImage = fal("image");
export const falVideo = fal("video");
