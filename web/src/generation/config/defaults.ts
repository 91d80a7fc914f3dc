/*
 * Supplies the settings that hold until the user changes them, and the models to fall back on when
 * a configured one doesn't fit. A model reference joins a channel's id and a model's name, as in
 * "default::gpt-5.5", so the channel's id, its model list, the chosen models and the list of
 * references have to be changed together. The provider's name is translated once at load; the
 * store renames it when the language changes.
 */
import type { AiConfig, WebdavConfig } from "../../types/ai-config.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { defaultBaseUrl } from "./channels.ts";

/** The configuration of a fresh installation. */
export const DEFAULT_AI_CONFIG: AiConfig = {
  credentialMode: "byok",
  credentialModes: { agent: "byok", image: "byok", video: "byok", text: "byok", audio: "byok" },
  managedModels: { text: "", image: "", video: "", audio: "" },
  channelMode: "local",
  baseUrl: defaultBaseUrl("openai"),
  apiKey: "",
  apiFormat: "openai",
  channels: [
    {
      id: "default",
      name: translate("config.channels.defaultName"),
      provider: "custom",
      baseUrl: defaultBaseUrl("openai"),
      apiKey: "",
      apiFormat: "openai",
      models: [
        { name: "gpt-image-2", capability: "image" },
        { name: "grok-imagine-video", capability: "video" },
        { name: "gpt-5.5", capability: "text", supportsImageInput: true },
        { name: "gpt-4o-mini-tts", capability: "audio" },
      ],
    },
  ],
  model: "default::gpt-image-2",
  imageModel: "default::gpt-image-2",
  videoModel: "default::grok-imagine-video",
  textModel: "default::gpt-5.5",
  agentModel: "default::gpt-5.5",
  managedAgentModel: "",
  agentApiMode: "responses",
  audioModel: "default::gpt-4o-mini-tts",
  audioVoice: "alloy",
  audioFormat: "mp3",
  audioSpeed: "1",
  audioInstructions: "",
  videoSeconds: "6",
  vquality: "720",
  videoGenerateAudio: "true",
  videoWatermark: "false",
  systemPrompt: "",
  reasoningEffort: "auto",
  models: ["default::gpt-image-2", "default::grok-imagine-video", "default::gpt-5.5", "default::gpt-4o-mini-tts"],
  quality: "auto",
  size: "1:1",
  background: "",
  count: "1",
  canvasImageCount: "3",
  compressReferenceImages: true,
  canvasTextCount: "1",
  textCount: "1",
  chatPanelSide: "right",
};

/**
 * The store spreads saved fields over these, so a field added here also reaches settings that were
 * saved without it.
 */
export const DEFAULT_WEBDAV_CONFIG: WebdavConfig = {
  url: "",
  username: "",
  password: "",
  directory: "lumavane",
  lastSyncedAt: "",
};
