/*
 * Holds the tables behind the settings: the tabs, the default model of each capability, and the
 * areas that WebDAV synchronizes. The types of tabs and areas are derived from the lists, so a new
 * entry begins there. Labels are message keys where they need translation, and tabLabel resolves
 * both kinds for the tabs.
 */
import type { AiConfig, ModelCapability } from "../../types/ai-config.ts";
import { type MessageKey, translate } from "../i18n/runtime.ts";

/**
 * The rows keep their literal types through "as const", while "satisfies" still checks each
 * labelKey against the known messages. WebDAV is a name that needs no translation, hence its plain
 * label.
 */
export const SETTINGS_TABS = [
  { key: "account", labelKey: "aiSources.account" },
  { key: "channels", labelKey: "aiSources.services" },
  { key: "preferences", labelKey: "config.tabs.preferences" },
  { key: "webdav", label: "WebDAV" },
  { key: "local-storage", labelKey: "config.tabs.localStorage" },
  { key: "memory", labelKey: "settings.memory.nav" },
] as const satisfies readonly ({ key: string; labelKey: MessageKey } | { key: string; label: string })[];
export type SettingsTab = (typeof SETTINGS_TABS)[number];

export const tabLabel = (tab: SettingsTab): string => ("label" in tab ? tab.label : translate(tab.labelKey));

interface DefaultModelRow {
  capability: ModelCapability;
  /**
   * Allows only fields that AiConfig has, such as imageModel. It doesn't tie the field to the
   * capability in the same row.
   */
  modelKey: keyof AiConfig & `${ModelCapability}Model`;
  labelKey: MessageKey;
}
export const DEFAULT_MODEL_PREFERENCES: readonly DefaultModelRow[] = [
  { capability: "image", modelKey: "imageModel", labelKey: "config.preferences.defaultImageModel" },
  { capability: "video", modelKey: "videoModel", labelKey: "config.preferences.defaultVideoModel" },
  { capability: "text", modelKey: "textModel", labelKey: "config.preferences.defaultTextModel" },
  { capability: "audio", modelKey: "audioModel", labelKey: "config.preferences.defaultAudioModel" },
];

export const WEBDAV_DOMAINS = ["canvas", "assets", "image-workbench", "video-workbench"] as const;
export type WebdavDomain = (typeof WEBDAV_DOMAINS)[number];

/**
 * Makes new objects at each call, so callers don't share progress. The return type demands an
 * entry for each domain.
 */
export const initialWebdavProgress = (): Record<WebdavDomain, { stage: string }> => ({
  canvas: { stage: "等待同步" },
  assets: { stage: "等待同步" },
  "image-workbench": { stage: "等待同步" },
  "video-workbench": { stage: "等待同步" },
});

/** The last part of the key that names the domain. */
export const webdavDomainLabelKey = (domain: WebdavDomain) =>
  domain === "image-workbench" ? "imageWorkbench" : domain === "video-workbench" ? "videoWorkbench" : domain;

export const apiFormatLabel = (format: AiConfig["apiFormat"]) => (format === "gemini" ? "Gemini" : "OpenAI");
