/*
 * Builds, once at load, the table of name, address and starting models for each known service.
 * Most models are given their capability by hand, while those of Moonshot and Zhipu have it
 * inferred from the model's name and the service's address. normalizeChannel reads the table to
 * fill in what a channel lacks, so these values are fallbacks and never replace an address or a
 * model list that the channel already has.
 */
import { AUTODL_WORKFLOWS } from "../../lib/models/autodl/workflows.ts";
import { serviceOrigin } from "../../lib/services.ts";
import type { ChannelModel, ModelCapability, ProviderId } from "../../types/ai-config.ts";
import type { MessageKey } from "../../ui/i18n/runtime.ts";
import { HIAPI_PRESET } from "./hiapi-models.ts";
import { inferModelCapability } from "./model-capability.ts";

/**
 * The name is kept as a message key and translated only when a channel is made, so it follows the
 * language of that moment. An empty model list is valid: fal and openrouter start with none.
 */
export interface ChannelPreset {
  nameKey: MessageKey;
  baseUrl: string;
  models: readonly ChannelModel[];
}

/** Services whose starting models are few and named here alone. */
export const PROVIDER_MODEL_SOURCES = {
  moonshot: ["kimi-k2.5"],
  zhipu: ["glm-5.2", "glm-image", "cogvideox-3"],
} as const;

const models = (capability: ModelCapability, names: readonly string[]): ChannelModel[] =>
  names.map((name) => ({ name, capability }));

/**
 * Both MiniMax entries share this one array, so changing it in place would change both;
 * normalizeChannelModels makes new entries from it.
 */
const MINIMAX: readonly ChannelModel[] = [
  ...models("text", ["MiniMax-M2.7", "MiniMax-M2.7-highspeed"]),
  ...models("image", ["image-01", "image-01-live"]),
  ...models("video", ["MiniMax-Hailuo-2.3", "MiniMax-Hailuo-2.3-Fast", "MiniMax-H3", "MiniMax-H3-Max"]),
  ...models("audio", ["speech-2.8-hd", "speech-2.8-turbo"]),
];

/**
 * The capability is inferred with the provider and address that the preset itself uses, because
 * the model's route is resolved from them as well as from the name.
 */
const sourced = (provider: keyof typeof PROVIDER_MODEL_SOURCES, baseUrl: string): ChannelModel[] =>
  PROVIDER_MODEL_SOURCES[provider].map((name) => ({
    name,
    capability: inferModelCapability(name, { provider, baseUrl, apiFormat: "openai" }),
  }));

/**
 * Named because each address is used twice, as the preset's baseUrl and for the inference, and the
 * two have to agree.
 */
const moonshot = `${serviceOrigin("moonshot")}/v1`;
const zhipu = `${serviceOrigin("zhipu")}/api/paas/v4`;

/** What a new channel of a known service starts with. */
export const CHANNEL_PRESETS: Record<Exclude<ProviderId, "custom">, ChannelPreset> = {
  fal: { nameKey: "config.channels.presets.fal", baseUrl: serviceOrigin("fal"), models: [] },
  openrouter: {
    nameKey: "config.channels.presets.openrouter",
    baseUrl: `${serviceOrigin("openrouter")}/api/v1`,
    models: [],
  },
  autodl: {
    nameKey: "config.channels.presets.autodl",
    baseUrl: serviceOrigin("autodl"),
    models: models(
      "video",
      AUTODL_WORKFLOWS.map(({ id }) => id),
    ),
  },
  "minimax-cn": {
    nameKey: "config.channels.presets.minimaxCn",
    baseUrl: serviceOrigin("minimax-cn"),
    models: MINIMAX,
  },
  "minimax-global": {
    nameKey: "config.channels.presets.minimaxGlobal",
    baseUrl: serviceOrigin("minimax-global"),
    models: MINIMAX,
  },
  deepseek: {
    nameKey: "config.channels.presets.deepseek",
    baseUrl: serviceOrigin("deepseek"),
    models: models("text", ["deepseek-v4-flash", "deepseek-v4-pro", "deepseek-v4-flash-vision-exp"]),
  },
  moonshot: { nameKey: "config.channels.presets.moonshot", baseUrl: moonshot, models: sourced("moonshot", moonshot) },
  zhipu: { nameKey: "config.channels.presets.zhipu", baseUrl: zhipu, models: sourced("zhipu", zhipu) },
  hiapi: {
    nameKey: "config.channels.presets.hiapi",
    baseUrl: serviceOrigin("hiapi"),
    models: [
      ...models("image", HIAPI_PRESET.image),
      ...models("video", HIAPI_PRESET.video),
      ...models("audio", HIAPI_PRESET.audio),
    ],
  },
};
