/**
 * Declares the shape of the AI settings: which services can be reached, which model serves which
 * purpose, and the defaults for generating. Channels list their models, and the configuration then
 * points at them through ModelRef texts rather than nested objects. Apart from the list of
 * provider ids everything here is types, so stored data isn't checked at run time.
 */
export type ModelCapability = "image" | "video" | "text" | "audio";
export type CredentialMode = "byok" | "lumavane";
export type CredentialCapability = "agent" | ModelCapability;
export type ApiFormat = "openai" | "gemini";

/**
 * Kept as a value with `as const` so that ProviderId is derived from it: an id added here joins
 * the type by itself.
 */
export const PROVIDER_IDS = [
  "fal",
  "openrouter",
  "minimax-cn",
  "minimax-global",
  "deepseek",
  "moonshot",
  "zhipu",
  "hiapi",
  "autodl",
  "custom",
] as const;
export type ProviderId = (typeof PROVIDER_IDS)[number];

/** A channel's id and a model's name joined by "::"; older records hold a bare model name. */
export type ModelRef = string;

export interface RemoteTaskScripts {
  submitScript: string;
  queryScript: string;
  timeoutMinutes: number;
}

export interface ChannelModel {
  name: string;
  capability: ModelCapability;
  supportsImageInput?: boolean;
  supportsReasoning?: boolean;
  script?: string;
  catalog?: Record<string, unknown>;
  executionMode?: string;
  remoteTask?: RemoteTaskScripts;
}

/**
 * The id is the first half of a ModelRef: model "m" of channel "c1" is written "c1::m", so a
 * changed id no longer matches references stored earlier.
 */
export interface Channel {
  id: string;
  name: string;
  provider: ProviderId;
  baseUrl: string;
  apiKey: string;
  apiFormat: ApiFormat;
  models: ChannelModel[];
}

/** The one AI configuration of an installation. Numbers are stored as text. */
export interface AiConfig {
  credentialMode: CredentialMode;
  credentialModes: Record<CredentialCapability, CredentialMode>;
  /**
   * Has no entry for "agent", unlike credentialModes above; the agent's managed model has its own
   * field, managedAgentModel.
   */
  managedModels: Record<ModelCapability, string>;
  channelMode: "local" | "remote";
  baseUrl: string;
  apiKey: string;
  apiFormat: ApiFormat;
  channels: Channel[];
  model: ModelRef;
  imageModel: ModelRef;
  videoModel: ModelRef;
  textModel: ModelRef;
  agentModel: ModelRef;
  managedAgentModel: string;
  agentApiMode: "responses" | "chat_completions";
  audioModel: ModelRef;
  audioVoice: string;
  audioFormat: string;
  audioSpeed: string;
  audioInstructions: string;
  videoSeconds: string;
  vquality: string;
  /**
   * Text, unlike the boolean compressReferenceImages: a bare truth test would take "false" for
   * yes.
   */
  videoGenerateAudio: string;
  videoWatermark: string;
  systemPrompt: string;
  reasoningEffort: string;
  models: ModelRef[];
  quality: string;
  size: string;
  background: string;
  count: string;
  canvasImageCount: string;
  compressReferenceImages: boolean;
  canvasTextCount: string;
  textCount: string;
  chatPanelSide: "left" | "right";
}

export interface WebdavConfig {
  url: string;
  username: string;
  password: string;
  directory: string;
  lastSyncedAt: string;
}
