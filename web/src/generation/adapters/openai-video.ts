/*
 * Makes films through the OpenAI format, or hands the whole work to the plan's module when the
 * configuration uses the plan. Validating, submitting and asking each make that choice anew, so a
 * task has to be asked for under the same kind of configuration that ordered it. Asking and
 * recovering share one function and differ only by the `recover` flag in the context.
 */
import { translate } from "../../ui/i18n/runtime.ts";
import { usesPlan } from "../config/model-config.ts";
import { createOpenAIVideo, queryOpenAIVideo } from "../protocols/openai-video.ts";
import { assertVideoConfig } from "../protocols/video-settings.ts";
import { RequestError } from "../shared/errors.ts";
import { textParam } from "./context.ts";
import type { AdapterContext, AdapterQueryContext, RemoteMediaAdapter, RemoteQueryResult } from "./contract.ts";
import { failedForGood } from "./task-request.ts";

/** Films of the user's plan are ordered elsewhere. What that takes comes with the first of them. */
const planFilms = () => import("../managed/film-tasks.ts");

async function validate(context: AdapterContext): Promise<void> {
  const { config } = context;
  // This has to come first: the checks below concern the user's own channel, and a film of the
  // plan never reaches them.
  if (usesPlan(config, "video")) return (await planFilms()).validateFilm(context);
  assertVideoConfig(config);
  if (config.apiFormat === "gemini") throw new RequestError(translate("apiErrors.geminiVideoUnsupported"));
}

async function query(context: AdapterQueryContext): Promise<RemoteQueryResult> {
  const { config, taskId, signal, recover, onPhase } = context;
  if (usesPlan(config, "video")) return (await planFilms()).queryFilm(context);
  const onDownload = async () => onPhase?.("downloading");
  const state = await queryOpenAIVideo(config, taskId, { signal, recover, onDownload });
  if (state.status === "pending") return { status: "pending", phase: "running" };
  // The service has ended the task, so the failure is final. Errors of the request itself are
  // thrown by the call above and never arrive here as a state.
  if (state.status === "failed") return failedForGood(state.error);
  const source = state.film;
  // The film is either a Blob or an address. An address has no type and a Blob's type may be
  // empty; both are then taken for mp4.
  const mimeType = (source instanceof Blob && source.type) || "video/mp4";
  return { status: "succeeded", result: { kind: "video", source, mimeType } };
}

export const openaiVideo: RemoteMediaAdapter = {
  id: "openai.video",
  version: 1,
  modality: "video",
  execution: "remote_task",
  validate,
  async submit(context) {
    if (usesPlan(context.config, "video")) return (await planFilms()).submitFilm(context);
    await validate(context);
    const { config, prompt, images, params, signal } = context;
    // Parameters of this one order override the settings in a copy, so the shared configuration
    // stays as it was.
    const settings = {
      ...config,
      videoSeconds: String(params.seconds ?? config.videoSeconds),
      size: textParam(context, "size", config.size),
      vquality: textParam(context, "resolution", config.vquality),
    };
    return { taskId: await createOpenAIVideo(settings, { prompt, images, signal }) };
  },
  query,
  recover: query,
};
