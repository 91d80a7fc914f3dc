/*
 * Turns a request into a recorded task and sends it. The plan and the context are settled first,
 * then the record is flushed and shown by its node, and only then is a send function built and
 * handed to submitTask. One context object goes through all these steps and is changed on the way:
 * the idempotency key, the compressed images and the signal are written into it. Errors up to the
 * keeping of the record reach the caller, while an error in preparing the sending ends the task as
 * failed.
 */
import { FILM_SETTINGS, SPEECH_SETTINGS, settingsInRequest } from "../../lib/generation-settings.ts";
import { randomUuid } from "../../lib/ids.ts";
import { messageOf } from "../../lib/message-of.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import type { ReferenceImage, ReferenceMedia } from "../../types/media.ts";
import type { RemoteMediaTask, RemoteMediaTaskTarget, ScriptSource } from "../../types/remote-task.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { prepareAutodlMedia } from "../adapters/autodl/references.ts";
import type { AdapterContext, GenerationParams, RemoteMediaAdapter } from "../adapters/contract.ts";
import { parseBooleanText, resolveChannelForModel, resolveModelConfig, usesPlan } from "../config/model-config.ts";
import { resolveRequestModelName } from "../entry/generate-media.ts";
import { compressReferenceImages, hasMaskParam } from "../references/compress-references.ts";
import { readReferenceImage } from "../references/reference-files.ts";
import { withReferenceImageSession } from "../references/session.ts";
import { RequestError } from "../shared/errors.ts";
import { currentAccountId } from "../sources/account-store.ts";
import { assertAiSourceAvailable } from "../sources/ai-source-store.ts";
import { MANAGED_CHANNEL } from "../sources/managed-catalog.ts";
import { commitTaskState } from "./canvas-delivery.ts";
import { formatGenerationError } from "./errors.ts";
import { assertOrdersOpen } from "./last-orders.ts";
import { type ExecutionPlan, resolveExecutionMode } from "./plan.ts";
import { submitWithScript } from "./script-tasks.ts";
import { submitTask } from "./submit-task.ts";
import type { SendAgain, TaskDesk } from "./task-desk.ts";

/** What was prepared for a service in advance goes to it as it is. */
export type PreparedRequest = Partial<Pick<AdapterContext, "prompt" | "images" | "audios" | "videos" | "params">>;

/**
 * All that a caller gives for one task. References are read or turned into addresses here, except
 * where prepared values take their place.
 */
export interface RemoteGenerationRequest {
  config: AiConfig;
  capability: RemoteMediaTask["capability"];
  target: RemoteMediaTaskTarget;
  prompt: string;
  references?: readonly ReferenceImage[];
  audioReferences?: readonly ReferenceMedia[];
  videoReferences?: readonly ReferenceMedia[];
  preparedMedia?: PreparedRequest;
  /**
   * Takes the place of preparedMedia as a whole when both are given; the two aren't merged.
   */
  preparedGeneration?: PreparedRequest;
  scriptSource?: ScriptSource;
  /** Aborted before the task is recorded, it keeps anything from being sent. Later the task is stopped by itself. */
  signal?: AbortSignal;
  /** Told once the task is kept and its node shows it, before anything is sent. */
  onRecorded?(task: RemoteMediaTask): void;
}

/**
 * The plans that lead to a recorded task, either through the user's scripts (remote is set) or
 * through a built-in adapter. A direct plan is refused at the start.
 */
type RemotePlan = Extract<ExecutionPlan, { mode: "remote_task" }>;

function defaultParams(config: AiConfig, capability: RemoteMediaTask["capability"]): GenerationParams {
  const { size, quality, background } = config;
  switch (capability) {
    case "image":
      // One image per task, as sourceOf in store-result.ts reads only the first source. An empty
      // background is left out of the request.
      return { count: 1, size, quality, ...(background && { background }) };
    case "video":
      return {
        ...settingsInRequest(config, FILM_SETTINGS),
        generateAudio: parseBooleanText(config.videoGenerateAudio, true),
        watermark: parseBooleanText(config.videoWatermark, false),
      };
    case "audio":
      return { ...settingsInRequest(config, SPEECH_SETTINGS), instructions: config.audioInstructions.trim() };
  }
}

const urlsOf = (references: readonly ReferenceMedia[] | undefined) => references?.map(({ url }) => url);

/**
 * The resolved model name replaces the one in the config, so the media are prepared for the model
 * that will be asked.
 */
function prepareMedia(request: RemoteGenerationRequest, ref: string): Promise<PreparedRequest> {
  const { config, prompt, references, audioReferences, videoReferences, signal } = request;
  const media = { referenceImages: references, referenceAudios: audioReferences, referenceVideos: videoReferences };
  return prepareAutodlMedia({ ...config, model: ref }, { prompt, ...media }, signal);
}

/** Who is asked, and with what. */
async function findChannel({ config, capability }: RemoteGenerationRequest, ref: string) {
  if (!usesPlan(config, capability)) {
    return { config: resolveModelConfig(config, ref), channelId: resolveChannelForModel(config, ref).id };
  }
  // Loaded only when a plan is used. The model then comes from pickManagedModel, and the ref
  // passed in has no say.
  const { buildManagedConfig, pickManagedModel } = await import("../managed/models.ts");
  const { id } = await pickManagedModel(config, capability);
  return { config: buildManagedConfig(config, capability, id), channelId: MANAGED_CHANNEL };
}

/**
 * Gathers what the adapter or script will receive. Prepared values replace the request's own field
 * by field: a preparation with nothing but a prompt still has its images read from the references.
 */
async function buildContext(
  request: RemoteGenerationRequest,
  ref: string,
  adapter: RemoteMediaAdapter | undefined,
): Promise<AdapterContext> {
  const { capability, audioReferences, videoReferences, signal } = request;
  // slice(0, undefined) keeps the whole list, so of three references an adapter that takes one
  // image gets the first, and others get all three.
  const references = request.references?.slice(0, adapter?.takesOneImage ? 1 : undefined) ?? [];
  const channel = await findChannel(request, ref);
  const config = withReferenceImageSession(channel.config);
  const given = request.preparedGeneration ?? request.preparedMedia;
  // The adapter's own preparation runs only when the caller brought none.
  const prepared = given ?? (adapter?.id === "autodl.video" ? await prepareMedia(request, ref) : undefined);
  return {
    config,
    channelId: channel.channelId,
    prompt: prepared?.prompt ?? request.prompt,
    images:
      prepared?.images ?? (await Promise.all(references.map((reference) => readReferenceImage(reference, signal)))),
    audios: prepared?.audios ?? urlsOf(audioReferences),
    videos: prepared?.videos ?? urlsOf(videoReferences),
    params: prepared?.params ?? defaultParams(config, capability),
  };
}

/**
 * Undefined is no error here, because a plan with scripts needs no adapter. Where one is needed,
 * its absence is reported on sending.
 */
function adapterOf({ services }: TaskDesk, plan: RemotePlan): RemoteMediaAdapter | undefined {
  const adapter = services.getAdapter(plan.adapterId);
  return adapter?.execution === "remote_task" ? adapter : undefined;
}

function createTask(
  { services }: TaskDesk,
  request: RemoteGenerationRequest,
  plan: RemotePlan,
  { config, channelId }: AdapterContext,
  isIdempotent: boolean,
): RemoteMediaTask {
  const { capability, target, scriptSource } = request;
  // A video has no format to record, so the field is left out of its task.
  const outputFormat = { image: "png", video: undefined, audio: config.audioFormat }[capability];
  // The record carries what is needed after the config has changed: address, model, time limit,
  // and either the query script or the adapter's id and version. The idempotency key is there only
  // for adapters that accept one, and without it retrySubmission in runner.ts refuses to send
  // again.
  return services.records.getState().createTask({
    capability,
    target,
    channelId,
    ...(channelId === MANAGED_CHANNEL && { accountId: currentAccountId() }),
    modelName: config.model,
    baseUrlSnapshot: config.baseUrl,
    ...(outputFormat && { outputFormat }),
    ...(isIdempotent && { idempotencyKey: randomUuid() }),
    ...(scriptSource && { scriptSource }),
    now: services.clock.now(),
    ...(plan.remote
      ? { timeoutMinutes: plan.remote.timeoutMinutes, queryScriptSnapshot: plan.remote.queryScript }
      : {
          timeoutMinutes: plan.timeoutMinutes,
          adapterId: plan.adapterId,
          adapterVersion: plan.adapterVersion,
        }),
  });
}

/** Nothing is sent before the task is kept and its node shows it. */
async function keepFirst(desk: TaskDesk, task: RemoteMediaTask): Promise<boolean> {
  try {
    // The record goes first: a node must not show a task that could still be lost.
    await desk.services.records.getState().flush();
    if ((await commitTaskState(desk.services, task)) !== "missing_target")
      return desk.findActive(task.id) !== undefined;
  } catch (cause) {
    const text = translate("canvas.remoteTask.initialPersistFailed", { message: messageOf(cause) });
    // Where nothing can be kept this end can't either, for now. The caller hears of it at once.
    void desk.end(task.id, { status: "failed", error: text, wasNeverTaken: true });
    throw new RequestError(text, { cause });
  }
  // The node is gone, so there is nowhere to deliver to. The task ends here without a request, and
  // false tells the caller not to send.
  await desk.end(task.id, { status: "interrupted" });
  return false;
}

/** The request as it will be sent, each time alike. */
async function prepareSending(
  { capability }: RemoteGenerationRequest,
  context: AdapterContext,
  plan: RemotePlan,
  adapter: RemoteMediaAdapter | undefined,
): Promise<SendAgain> {
  if (!usesPlan(context.config, capability)) await assertAiSourceAvailable(capability);
  // Remembered now and not on sending, since the function below may be called again much later,
  // under another account.
  const payer = currentAccountId();
  const preserveOriginal = hasMaskParam(context.params);
  // Done once, outside the returned function, so a repeated request carries the same images as the
  // first.
  context.images = await compressReferenceImages(context.config, context.images, { preserveOriginal });
  return (signal) => {
    // Each sending has its own signal; the one from an earlier attempt may already be aborted.
    context.signal = signal;
    // Matters only for the managed channel. If account A prepared the request, A may send it, and
    // so may a page where no account is known at the moment; account B is refused.
    const isPayer = context.channelId !== MANAGED_CHANNEL || (currentAccountId() ?? payer) === payer;
    // Another account would order, and pay, once more.
    if (!isPayer) throw new RequestError(translate("config.credentialMode.accountRequired"), { code: "signed_out" });
    if (plan.remote) return submitWithScript(capability, plan.remote.submitScript, context);
    if (!adapter) throw new Error(`Remote media task adapter ${plan.adapterId} is unavailable`);
    return adapter.submit(context);
  };
}

/**
 * Starts a long generation: its record is kept, its node shows it, then it is sent. What happens from there on is
 * told by the record; only a request that could not be sent at all fails here.
 */
export async function startGeneration(desk: TaskDesk, request: RemoteGenerationRequest): Promise<RemoteMediaTask> {
  const { capability, config } = request;
  const plan = resolveExecutionMode({ config, capability, phase: "first" }, desk.services.getAdapter);
  // Only tasks that can be followed by id are started here, so a direct plan stops before anything
  // is built.
  if (plan.mode === "direct") throw new RequestError(translate("canvas.remoteTask.invalidScripts"));
  // The model settings call this modality speech, while tasks call it audio.
  const ref = resolveRequestModelName({ config, modality: capability === "audio" ? "speech" : capability });
  const adapter = adapterOf(desk, plan);
  const context = await buildContext(request, ref, adapter);
  // Validated before the record is created, so a request the adapter rejects leaves no task
  // behind.
  await adapter?.validate?.(context);
  // Preparing the media can take a while. This is the last look at the caller's signal here; from
  // the record on, stop takes its place.
  request.signal?.throwIfAborted();
  assertOrdersOpen();

  const task = createTask(desk, request, plan, context, adapter?.idempotentSubmit === true);
  const { id } = task;
  // The record and the request must carry the same key, or a repeated request couldn't be
  // recognised as the first one.
  if (task.idempotencyKey) context.idempotencyKey = task.idempotencyKey;
  // From here on the task is this page's own: nobody takes it for one that an earlier page left behind.
  const stop = desk.openSubmission(id);
  try {
    if (await keepFirst(desk, task)) {
      request.onRecorded?.(task);
      // The handler returns nothing, so send stays undefined and the submission is skipped. The
      // caller then gets the failed task back and no exception.
      const send = await prepareSending(request, context, plan, adapter).catch(async (error: unknown) => {
        await desk.end(id, { status: "failed", error: formatGenerationError(error), wasNeverTaken: true });
      });
      // Preparing is asynchronous and the task may have been ended meanwhile, so it is looked up
      // again just before sending.
      if (send && desk.findActive(id)) await submitTask(desk, task, send, stop);
    }
  } finally {
    // Reached on each way out, also when keepFirst throws, so the submission doesn't stay open.
    desk.closeSubmission(id, stop);
  }
  // Read again, because the steps above have changed the record. The task as created is returned
  // only if its record can't be found any more.
  return desk.find(id) ?? task;
}
