/*
 * Turns one request for a picture, a video or a sound into a finished result within a single
 * awaited call. `generateMedia` picks who serves it: the user's plan, the model's own script, or
 * the adapter that the model's route names. The script and the route share one preparation, with
 * the references compressed first and the context built from them, while the plan builds a config
 * and a context of its own. Adapters that work by remote task are refused on both adapter paths.
 * Errors are thrown on as they come, so a caller adds its own fallback text.
 */
import type { AiConfig, ModelCapability, ModelRef } from "../../types/ai-config.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import type { AdapterContext, GenerationRequest, GenerationResult, MediaModality } from "../adapters/contract.ts";
import { getMediaAdapter } from "../adapters/registry.ts";
import {
  findChannelAndModel,
  getModelScript,
  resolveChannelForModel,
  resolveModelConfig,
  usesPlan,
} from "../config/model-config.ts";
import { type ModelRoute, resolveModelRoute } from "../config/model-routes.ts";
import { compressReferenceImages, hasMaskParam } from "../references/compress-references.ts";
import { withReferenceImageSession } from "../references/session.ts";
import { runGenerateScript } from "../scripts/run-model-script.ts";
import { normalizePluginImages, normalizeScriptVideo } from "../scripts/script-answers.ts";
import { RequestError } from "../shared/errors.ts";
import { resolveAudioBlob } from "../shared/media-answer.ts";
import { assertAiSourceAvailable } from "../sources/ai-source-store.ts";

/**
 * Speech and music share one capability, so both fall back to `audioModel` and to the plan's audio
 * model. Image and video pass through unchanged.
 */
export const capabilityOf = (modality: MediaModality): Exclude<ModelCapability, "text"> =>
  modality === "speech" || modality === "music" ? "audio" : modality;

/**
 * A model set on the request goes before the default of its capability: "music" without
 * `config.model` gives `audioModel`. Trimming comes after the choice, so a name of blanks ends as
 * an empty name and not as the default.
 */
export function resolveRequestModelName({
  config,
  modality,
}: Pick<GenerationRequest, "config" | "modality">): ModelRef {
  const { imageModel: image, videoModel: video, audioModel: audio } = config;
  return (config.model || { image, video, audio }[capabilityOf(modality)]).trim();
}

/** The route of a configured model, with what its owner says that it makes. */
export function routeOfModel(config: AiConfig, ref: ModelRef): ModelRoute {
  const { provider } = resolveChannelForModel(config, ref);
  const { baseUrl, apiFormat, model } = resolveModelConfig(config, ref);
  // A ref without a configured entry leaves this undefined, and the route is then resolved from
  // the provider, address, format and name alone.
  const userCapability = findChannelAndModel(config, ref)?.model.capability;
  return resolveModelRoute({ provider, baseUrl, apiFormat, model, userCapability });
}

/** What an adapter is handed. `config` is the one resolved for the model, `request.config` still knows all channels. */
export function buildAdapterContext(request: GenerationRequest, config: AiConfig): AdapterContext {
  const { prompt, images = [], imageNames, params = {}, signal } = request;
  // The name is resolved again from the request, so `request.config` has to choose the same model
  // that `config` was resolved for.
  const channelId = resolveChannelForModel(request.config, resolveRequestModelName(request)).id;
  return { config, channelId, prompt, images, imageNames, params, signal };
}

async function runScriptAdapter(
  { modality }: GenerationRequest,
  context: AdapterContext,
  script: string,
): Promise<GenerationResult> {
  const { config, prompt, images, params, signal } = context;
  const capability = capabilityOf(modality);
  // A script's answer has no fixed shape, so the capability decides which reader below turns it
  // into a result.
  const answer = await runGenerateScript({ capability, script, config, prompt, images, params, signal });
  if (capability === "image") return { kind: "image", sources: normalizePluginImages(answer) };
  if (capability === "video") {
    const video = normalizeScriptVideo(answer);
    // A script may answer with bytes or with an address. The type is the one it states, then the
    // blob's own, then video/mp4; an address without a stated type is therefore taken as
    // video/mp4.
    const source = "blob" in video ? video.blob : video.url;
    const type = "blob" in video ? video.blob.type : "";
    return { kind: "video", source, mimeType: video.mimeType || type || "video/mp4" };
  }
  // The request's format goes before the configured one, because `requestAudioGeneration` has
  // already normalized it.
  const format = typeof params.format === "string" ? params.format : config.audioFormat;
  const source = await resolveAudioBlob(answer, format, signal);
  return { kind: "audio", source, mimeType: source.type };
}

const refuse = (key: "apiErrors.noAutomaticAdapter" | "apiErrors.modelRequiresRemoteTask", model: string) =>
  new RequestError(translate(key, { model }));

function directAdapter(route: ModelRoute, modality: MediaModality) {
  // A route that makes something else counts as having no adapter: "speech" asked of a model
  // routed to "music" ends in `noAutomaticAdapter`.
  const adapter = route.modality === modality ? getMediaAdapter(route.adapterId) : undefined;
  if (!adapter || adapter.execution !== route.execution || adapter.version !== route.adapterVersion) {
    throw refuse("apiErrors.noAutomaticAdapter", route.model);
  }
  // Comes after the comparison with the route, so a mismatch is reported first. It also narrows
  // the adapter to the kind that has `generate`.
  if (adapter.execution !== "direct") throw refuse("apiErrors.modelRequiresRemoteTask", route.model);
  return adapter;
}

/** What the user's plan makes goes through the same interfaces, without anything of his own channels. */
async function generateOnPlan(request: GenerationRequest): Promise<GenerationResult> {
  const capability = capabilityOf(request.modality);
  const { buildManagedConfig, pickManagedModel } = await import("../managed/models.ts");
  const { id, name, execution } = await pickManagedModel(request.config, capability);
  // Only pictures have a second adapter for remote tasks. Video and audio keep one id each, and
  // the comparison below refuses them when their execution differs from the picked model's.
  const ofPictures = execution === "remote_task" ? "lumavane.managed-image" : "openai.image";
  const adapter = getMediaAdapter({ image: ofPictures, video: "openai.video", audio: "openai.speech" }[capability]);
  if (adapter?.execution !== execution) throw refuse("apiErrors.noAutomaticAdapter", name);
  if (adapter.execution !== "direct") throw refuse("apiErrors.modelRequiresRemoteTask", name);
  const config = withReferenceImageSession(buildManagedConfig(request.config, capability, id));
  // The managed config replaces `request.config` too. Otherwise the channel id would be looked up
  // among the user's own channels.
  return adapter.generate(buildAdapterContext({ ...request, config }, config));
}

/** Makes a medium at once: through the model's own script, or the adapter that its route names. */
export async function generateMedia(request: GenerationRequest): Promise<GenerationResult> {
  const { modality, signal, params = {} } = request;
  const capability = capabilityOf(modality);
  // The plan is settled first, so the source check and the preparation below concern the user's
  // own channels only.
  if (usesPlan(request.config, capability)) return generateOnPlan(request);
  await assertAiSourceAvailable(capability);

  // The wrapped config is used from here on, by the compression as well as by the script or
  // adapter, so that they share one reference session.
  const config = withReferenceImageSession(request.config);
  // A mask refers to areas of the first reference. A reference made smaller would no longer match
  // it, so with a mask the pictures go out as they are.
  const preserveOriginal = hasMaskParam(params);
  const images = await compressReferenceImages(config, request.images ?? [], { signal, preserveOriginal });
  const prepared = { ...request, config, images };
  const ref = resolveRequestModelName(prepared);
  const context = buildAdapterContext(prepared, resolveModelConfig(config, ref));
  const script = getModelScript(config, ref);
  // A script goes before the route, which isn't resolved at all when there is one. A scripted
  // model thus needs no matching adapter.
  if (script) return runScriptAdapter(prepared, context, script);
  return directAdapter(routeOfModel(config, ref), modality).generate(context);
}
