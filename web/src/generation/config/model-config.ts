import { getAutodlWorkflow } from "../../lib/models/autodl/workflows.ts";
import { compatibleRoot } from "../../lib/service-urls.ts";
import type {
  AiConfig,
  Channel,
  ChannelModel,
  CredentialCapability,
  CredentialMode,
  ModelCapability,
  ModelRef,
  ProviderId,
} from "../../types/ai-config.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { normalizeChannel } from "./channels.ts";
import { DEFAULT_AI_CONFIG } from "./defaults.ts";
import { inferModelCapability } from "./model-capability.ts";
import { formatModelRef, getModelName, parseModelRef } from "./model-refs.ts";
import { isAutodlChannel } from "./model-routes.ts";

const channelOf = (config: AiConfig, ref: ModelRef): Channel | undefined => {
  const parsed = parseModelRef(ref);
  return config.channels.find((channel) =>
    parsed ? channel.id === parsed.channelId : channel.models.some((model) => model.name === ref),
  );
};

export function findChannelAndModel(
  config: AiConfig,
  ref: ModelRef,
): { channel: Channel; model: ChannelModel } | undefined {
  const channel = channelOf(config, ref);
  const name = getModelName(ref);
  const model = channel?.models.find((candidate) => candidate.name === name);
  return channel && model && { channel, model };
}

export const getChannelModel = (config: AiConfig, ref: ModelRef): ChannelModel | undefined =>
  findChannelAndModel(config, ref)?.model;
export const getModelCapability = (config: AiConfig, ref: ModelRef): ModelCapability | undefined =>
  getChannelModel(config, ref)?.capability;
export const getModelProvider = (config: AiConfig, ref: ModelRef): ProviderId | undefined =>
  findChannelAndModel(config, ref)?.channel.provider;
export const getModelScript = (config: AiConfig, ref: ModelRef): string =>
  getChannelModel(config, ref)?.script?.trim() ?? "";

/** The channel that a model is asked through; a reference whose channel is gone falls back to the first one. */
export const resolveChannelForModel = (config: AiConfig, ref: ModelRef): Channel =>
  channelOf(config, ref) ??
  config.channels[0] ??
  normalizeChannel({
    id: "default",
    name: translate("config.channels.defaultName"),
    baseUrl: config.baseUrl,
    apiKey: config.apiKey,
    apiFormat: config.apiFormat,
    models: config.models.map((model) => {
      const name = getModelName(model);
      return { name, capability: inferModelCapability(name) };
    }),
  });

/** The configuration that every request is sent with: the model's name, and its channel's address, key and format. */
export function resolveModelConfig(config: AiConfig, ref?: ModelRef): AiConfig {
  const model = ref || config.model;
  const { baseUrl, apiKey, apiFormat } = resolveChannelForModel(config, model);
  return { ...config, model: getModelName(model), baseUrl, apiKey, apiFormat };
}

const configuredRef = (config: AiConfig, capability: ModelCapability): ModelRef =>
  ({ image: config.imageModel, video: config.videoModel, audio: config.audioModel, text: config.textModel })[
    capability
  ];

/** The given model when it makes what is asked for, else the configured one, else the one of a fresh installation. */
export function resolveCapabilityModel(
  config: AiConfig,
  ref: ModelRef | undefined,
  capability?: ModelCapability,
): ModelRef {
  if (ref && (!capability || getModelCapability(config, ref) === capability)) return ref;
  const wanted = capability ?? "text";
  const configured = configuredRef(config, wanted);
  const fits = configured && (!capability || getModelCapability(config, configured) === capability);
  return fits ? configured : configuredRef(DEFAULT_AI_CONFIG, wanted);
}

export const listModelRefs = (config: AiConfig, capability?: ModelCapability): ModelRef[] =>
  capability
    ? config.channels.flatMap((channel) =>
        channel.models
          .filter((model) => model.capability === capability)
          .map((model) => formatModelRef(channel.id, model.name)),
      )
    : config.models;

export function formatModelRefLabel(config: AiConfig, ref: ModelRef): string {
  const parsed = parseModelRef(ref);
  if (!parsed) return ref;
  const channel = config.channels.find(({ id }) => id === parsed.channelId);
  if (!channel) return parsed.model;
  const workflow = isAutodlChannel(channel) ? getAutodlWorkflow(parsed.model) : undefined;
  const name = workflow ? `${translate(workflow.labelKey)} · ${parsed.model}` : parsed.model;
  return `${name}（${channel.name}）`;
}

/** The product's own models are there only where the page can reach them: elsewhere the user's own keys hold. */
export const getCredentialMode = (config: AiConfig, capability: CredentialCapability): CredentialMode =>
  globalThis.window?.lumavane?.managedModels ? (config.credentialModes[capability] ?? config.credentialMode) : "byok";
/** Whether the user's plan pays for it. */
export const usesPlan = (config: AiConfig, capability: CredentialCapability): boolean =>
  getCredentialMode(config, capability) === "lumavane";

/** Whether a request with this model could be sent; the product's own models need no key. */
export function isAiConfigReady(config: AiConfig, ref: ModelRef, capability: CredentialCapability): boolean {
  if (getCredentialMode(config, capability) === "lumavane") return true;
  const { baseUrl, apiKey } = resolveChannelForModel(config, ref);
  return [ref, baseUrl, apiKey].every((value) => value.trim());
}

export const buildV1Url = (baseUrl: string, path: string): string => `${compatibleRoot("custom", baseUrl)}${path}`;

/** Reads a switch that is kept as text. */
export const parseBooleanText = (value: string | undefined, fallback: boolean): boolean =>
  value ? value === "true" : fallback;
