import { isFields } from "../../lib/fields.ts";
import { randomId } from "../../lib/ids.ts";
import { serviceOrigin } from "../../lib/services.ts";
import {
  type ApiFormat,
  type Channel,
  type ChannelModel,
  type ModelCapability,
  PROVIDER_IDS,
  type ProviderId,
} from "../../types/ai-config.ts";
import { isTextOf, translate } from "../../ui/i18n/runtime.ts";
import { textOf } from "../shared/json.ts";
import { CHANNEL_PRESETS } from "./channel-presets.ts";
import { guessSupportsImageInput, inferModelCapability, type ModelContext } from "./model-capability.ts";

export const normalizeApiFormat = (format: unknown): ApiFormat => (format === "gemini" ? "gemini" : "openai");

export const normalizeProviderId = (provider: unknown): ProviderId =>
  PROVIDER_IDS.find((known) => known === provider) ?? "custom";

export const defaultBaseUrl = (apiFormat: ApiFormat): string =>
  serviceOrigin(apiFormat === "gemini" ? "gemini" : "openai");

/**
 * An address as people type it, made whole. Without its scheme the page would take it for a path of its own server,
 * and send the key there.
 */
export function completeBaseUrl(typed: string): string {
  const address = typed.trim();
  if (!address || address.startsWith("/") || address.includes("://")) return address;
  return `${/^(localhost|127\.|\[::1\])/i.test(address) ? "http" : "https"}://${address}`;
}

const CAPABILITIES: readonly unknown[] = ["image", "video", "text", "audio"] satisfies ModelCapability[];
const isCapability = (value: unknown): value is ModelCapability => CAPABILITIES.includes(value);

/** Cleans a list of model names or entries; fields that nobody here knows are kept. */
export function normalizeChannelModels(list: unknown, context: ModelContext): ChannelModel[] {
  const models = new Map<string, ChannelModel>();
  for (const item of Array.isArray(list) ? (list as unknown[]) : []) {
    const entry = isFields(item) ? item : { name: item };
    const name = typeof entry.name === "string" ? entry.name.trim() : "";
    if (!name || models.has(name)) continue;
    const { supportsImageInput: given, ...rest } = entry;
    const supportsImageInput = typeof given === "boolean" ? given : guessSupportsImageInput(name, context);
    models.set(name, {
      ...rest,
      name,
      capability: isCapability(entry.capability) ? entry.capability : inferModelCapability(name, context),
      ...(supportsImageInput === undefined ? {} : { supportsImageInput }),
    });
  }
  return [...models.values()];
}

/** A channel as it may come from storage, a settings file or a link. */
export type ChannelInput = { [K in keyof Channel]?: unknown };

/** The provider that nobody has named yet is called so in the user's language. */
export const spokenChannelName = (name: string): string =>
  isTextOf("config.channels.defaultName", name) ? translate("config.channels.defaultName") : name;

export function normalizeChannel(partial: ChannelInput): Channel {
  const apiFormat = normalizeApiFormat(partial.apiFormat);
  const provider = normalizeProviderId(partial.provider);
  const preset = provider === "custom" ? undefined : CHANNEL_PRESETS[provider];
  const baseUrl = textOf(partial.baseUrl) || preset?.baseUrl || defaultBaseUrl(apiFormat);
  return {
    id: textOf(partial.id) || randomId(),
    name: spokenChannelName(textOf(partial.name)) || translate(preset?.nameKey ?? "config.channels.newName"),
    provider,
    baseUrl,
    apiKey: typeof partial.apiKey === "string" ? partial.apiKey : "",
    apiFormat,
    models: normalizeChannelModels(partial.models ?? preset?.models, { provider, baseUrl, apiFormat }),
  };
}
