import type { FalCommonSetting, FalField, FalProfile } from "../../../lib/models/fal/profile.ts";
import { getFalProfile } from "../../../lib/models/fal/profiles.ts";
import { readProviderParams } from "../../../lib/models/fal/provider-options.ts";
import type { AiConfig } from "../../../types/ai-config.ts";
import { findChannelAndModel, resolveModelConfig } from "../../config/model-config.ts";
import { parseModelRef } from "../../config/model-refs.ts";
import { compressReferenceImages } from "../../references/compress-references.ts";
import type { AdapterContext, GenerationParams } from "../contract.ts";
import { buildFalInput, fillMediaSlots, formatSeconds, numberOf, sizeName } from "./input.ts";
import { checkFalMediaLimits, type FalReference, readFalReferenceMedia } from "./reference-media.ts";

const SETTINGS = {
  size: "size",
  quality: "quality",
  seconds: "videoSeconds",
  resolution: "vquality",
  generateAudio: "videoGenerateAudio",
} as const satisfies Record<FalCommonSetting, keyof AiConfig>;

const SWITCHES: Record<string, boolean> = { true: true, false: false };
const switchValue = (text: string): string | boolean => SWITCHES[text] ?? text;

/** Stands for a picture that lies in the page's own storage, until the rest is known to be right. */
export const NOT_READ_YET = "https://reference.invalid/image.png";

export interface FalGenerationRequest {
  prompt: string;
  referenceImages?: readonly FalReference[];
  referenceAudios?: readonly { url: string }[];
  referenceVideos?: readonly { url: string }[];
}

/** The settings of a node under their common names. An empty one is left to the endpoint's profile. */
function commonParams(config: AiConfig, fields: readonly FalField[]): GenerationParams {
  const entries = fields.flatMap(({ common }) => {
    const text = common && config[SETTINGS[common]];
    return text ? [[common, common === "generateAudio" ? switchValue(text) : text]] : [];
  });
  return Object.fromEntries(entries);
}

/** What an endpoint is told of a node's settings; the advanced ones are those that the node keeps for its model. */
export const falRequestParams = (
  profile: FalProfile,
  config: AiConfig,
  providerOptions: unknown,
): GenerationParams => ({
  providerParams: readProviderParams(providerOptions, config.model),
  ...commonParams(config, profile.fields),
});

async function readable<T>(work: Promise<T>, signal?: AbortSignal): Promise<T> {
  try {
    return await work;
  } catch (cause) {
    if (signal?.aborted) throw signal.reason;
    if (cause instanceof Error && /^fal_[a-z_]+$/.test(cause.message)) throw cause;
    throw new Error("fal_media_read_failed", { cause });
  }
}

/**
 * Everything that an endpoint will be sent, made ready before a generation is recorded. What the service would refuse
 * fails here, before anything is sent or paid.
 */
export async function prepareFalRequest(
  config: AiConfig,
  request: FalGenerationRequest,
  providerOptions?: unknown,
  signal?: AbortSignal,
): Promise<AdapterContext> {
  signal?.throwIfAborted();
  const found = parseModelRef(config.model) ? findChannelAndModel(config, config.model) : undefined;
  if (found?.channel.provider !== "fal") throw new Error("fal_channel_invalid");
  const profile = getFalProfile(found.model.name);
  if (!profile) throw new Error("fal_model_unsupported");

  const { prompt, referenceImages = [], referenceAudios = [], referenceVideos = [] } = request;
  const params = falRequestParams(profile, config, providerOptions);
  const unread = referenceImages.map(({ storageKey, dataUrl, url }) => {
    const source = dataUrl || url || "";
    return storageKey || source.startsWith("blob:") ? NOT_READ_YET : source;
  });
  const [audios, videos] = [referenceAudios, referenceVideos].map((media) => media.map(({ url }) => url));
  buildFalInput(profile, { prompt, images: unread, audios, videos, params });

  const read = referenceImages.map((reference) => readFalReferenceMedia(reference, signal));
  const originals = await readable(Promise.all(read), signal);
  const images = await compressReferenceImages(config, originals, { signal });
  const channelId = found.channel.id;
  const context = { config: resolveModelConfig(config), channelId, prompt, images, params, signal };
  buildFalInput(profile, context);

  for (const { slot, images: taken } of fillMediaSlots(profile.media, images).filled) {
    const { constraints } = slot;
    if (!constraints) continue;
    const checks = taken.map((image) => checkFalMediaLimits(image, constraints, signal));
    await readable(Promise.all(checks), signal);
  }
  signal?.throwIfAborted();
  return context;
}

/** What a setting of a node will be sent as, for whoever shows it beforehand. */
export function toFalFieldValue(field: FalField, text: string): unknown {
  if (field.common === "size") return sizeName(field, text);
  if (field.common === "generateAudio") return switchValue(text);
  const seconds = field.common === "seconds" ? numberOf(text) : undefined;
  return seconds === undefined ? text : formatSeconds(seconds, field.secondsFormat);
}
