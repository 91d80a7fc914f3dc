/*
 * Turns any stored value, however old or damaged, into a complete configuration. Channels are
 * settled first, since each chosen model is then checked against them and the list of all
 * references is drawn from them. Fields of a wrong type fall back to defaults, and choices whose
 * model is gone become empty. The result also depends on the page, because the old credential mode
 * counts only where an account can be reached.
 */
import { isFields } from "../../lib/fields.ts";
import type {
  AiConfig,
  Channel,
  CredentialCapability,
  CredentialMode,
  ModelCapability,
} from "../../types/ai-config.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { defaultBaseUrl, normalizeApiFormat, normalizeChannel } from "./channels.ts";
import { DEFAULT_AI_CONFIG } from "./defaults.ts";
import { inferModelCapability } from "./model-capability.ts";
import { getModelName, listAllModelRefs, parseModelRef, sanitizeModelRef } from "./model-refs.ts";

/**
 * An empty text counts as not given, so the fallback replaces it as it does a value of another
 * type.
 */
const text = (value: unknown, fallback = ""): string => (typeof value === "string" && value ? value : fallback);

export const normalizeChatPanelSide = (side: unknown): "left" | "right" => (side === "left" ? "left" : "right");

/** The product's own models are there only where the page can reach the account. */
export const normalizeCredentialMode = (mode: unknown): CredentialMode => {
  // Read anew at each call, so one record can give different modes on different pages.
  const { lumavane } = globalThis as { lumavane?: { account?: unknown } };
  return mode === "lumavane" && lumavane?.account ? "lumavane" : "byok";
};

/**
 * A mode stored for a capability wins. Otherwise the old single mode applies, and only to
 * capabilities with a managed model: with lumavane and just an image model chosen, image becomes
 * lumavane and the other four byok.
 */
export function normalizeCredentialModes(
  stored: unknown,
  legacyMode: unknown,
  managed: AiConfig["managedModels"],
): AiConfig["credentialModes"] {
  const given = isFields(stored) ? stored : {};
  const legacy = normalizeCredentialMode(legacyMode);
  const mode = (capability: CredentialCapability): CredentialMode => {
    const own = given[capability];
    // Taken as stored, without asking whether the account is there.
    if (own === "lumavane" || own === "byok") return own;
    // The agent has no managed model in this map and goes by the one for text.
    const chosen = managed[capability === "agent" ? "text" : capability].trim();
    return legacy === "lumavane" && chosen ? "lumavane" : "byok";
  };
  return {
    agent: mode("agent"),
    image: mode("image"),
    video: mode("video"),
    text: mode("text"),
    audio: mode("audio"),
  };
}

/**
 * Has all the keys of a configuration but trusts none of the values, so each must be checked
 * before use.
 */
type Merged = Record<keyof AiConfig, unknown>;

const CHOSEN = ["model", "imageModel", "videoModel", "textModel", "agentModel", "audioModel"] as const;

/** A channel without a list of models gets those that are chosen; a list stays as its owner left it. */
function channelModels(channel: Record<string, unknown>, id: string, config: Merged): unknown {
  if (Array.isArray(channel.models)) return channel.models;
  // A plain name tells no channel and adds nothing. One model chosen in two fields comes out twice
  // here.
  return CHOSEN.flatMap((field) => {
    const ref = parseModelRef(text(config[field]));
    return ref?.channelId === id ? [ref.model] : [];
  });
}

function normalizeChannels(config: Merged): Channel[] {
  // Entries that are no objects go first, so the index below counts only the channels that remain.
  const stored = Array.isArray(config.channels) ? (config.channels as unknown[]).filter(isFields) : [];
  const taken = new Set<string>();
  const channels = stored.map((channel, index) => {
    // The position supplies a missing id: default for the first, channel-2 for the second.
    let id = text(channel.id).trim() || (index === 0 ? "default" : `channel-${index + 1}`);
    // Two of one id would be edited and deleted together, and a key lost with them.
    while (taken.has(id)) id = `${id}-${index + 1}`;
    // Three channels called a become a, a-2 and a-3. References to a then mean the first of them.
    taken.add(id);
    const defaultName =
      index === 0
        ? translate("config.channels.defaultName")
        : translate("config.channels.indexedName", { index: index + 1 });
    // The spread comes first so that the settled id, name and models replace the stored ones.
    return normalizeChannel({
      ...channel,
      id,
      name: text(channel.name).trim() || defaultName,
      models: channelModels(channel, id, config),
    });
  });
  // Below this line is the record without any usable channel: its top-level address, key and
  // models make up a single one.
  if (channels.length > 0) return channels;
  const names = [config.model, config.imageModel, config.videoModel, config.textModel, config.audioModel]
    .map((ref) => getModelName(text(ref)).trim())
    .filter(Boolean);
  return [
    normalizeChannel({
      id: "default",
      name: translate("config.channels.defaultName"),
      baseUrl: text(config.baseUrl, defaultBaseUrl("openai")),
      apiKey: config.apiKey,
      apiFormat: config.apiFormat,
      models: names.map((name) => ({ name, capability: inferModelCapability(name) })),
    }),
  ];
}

/** Every configuration that comes from storage or from outside passes here before it is used. */
export function normalizeAiConfig(stored: unknown): AiConfig {
  const given = isFields(stored) ? stored : {};
  const defaults = DEFAULT_AI_CONFIG;
  // Missing channels become an empty list, not the default channels. Otherwise a record from
  // before channels would get those, and its own address and key would never reach a channel.
  const merged: Merged = { ...defaults, ...given, channels: given.channels ?? [] };
  const channels = normalizeChannels(merged);
  const ids = isFields(merged.managedModels) ? merged.managedModels : {};
  const managed = (capability: ModelCapability) => text(ids[capability]);
  const managedModels = {
    text: managed("text"),
    image: managed("image"),
    video: managed("video"),
    audio: managed("audio"),
  };
  // The first text that isn't empty is the only one checked. If its model is gone the choice
  // becomes empty, and the later candidates are not tried.
  const chosen = (...refs: unknown[]) => sanitizeModelRef(refs.map((ref) => text(ref)).find(Boolean) ?? "", channels);
  /** Where no text model is left none is chosen: the general one may make pictures. */
  const chosenText = (own: unknown, ...others: unknown[]) => {
    const ref = chosen(own, ...others);
    const { channelId, model } = parseModelRef(ref) ?? {};
    // A plain name has no channel, so nothing is found and the name passes as it is.
    const found = channels.find(({ id }) => id === channelId)?.models.find(({ name }) => name === model);
    // The user's own choice stands whatever its capability. A borrowed one must make text: with no
    // text model and a general model of capability image, the result is empty.
    return text(own) || !found || found.capability === "text" ? ref : "";
  };
  // Keeps an empty text, for fields where empty is a valid setting such as the system prompt; the
  // next one replaces it with the default, as for the voice.
  const kept = (field: keyof AiConfig) =>
    typeof merged[field] === "string" ? merged[field] : (defaults[field] as string);
  const filled = (field: keyof AiConfig) => text(merged[field], defaults[field] as string);

  // Unknown fields pass through from the spread, and the checked ones after it replace the rest.
  // The list of models is always drawn from the channels, never from the record. The agent's
  // choice is read from the record before defaults are merged in, so that a default agent model
  // can't hide the user's text model.
  return {
    ...merged,
    credentialMode: normalizeCredentialMode(merged.credentialMode),
    credentialModes: normalizeCredentialModes(given.credentialModes, merged.credentialMode, managedModels),
    managedModels,
    channelMode: merged.channelMode === "remote" ? "remote" : "local",
    baseUrl: kept("baseUrl"),
    apiKey: kept("apiKey"),
    apiFormat: normalizeApiFormat(merged.apiFormat),
    channels,
    models: listAllModelRefs(channels),
    model: kept("model"),
    imageModel: chosen(merged.imageModel, merged.model),
    videoModel: chosen(merged.videoModel),
    textModel: chosenText(merged.textModel, merged.model),
    agentModel: chosenText(given.agentModel, merged.textModel, merged.model),
    managedAgentModel: kept("managedAgentModel"),
    agentApiMode: merged.agentApiMode === "chat_completions" ? "chat_completions" : "responses",
    audioModel: chosen(merged.audioModel, defaults.audioModel),
    audioVoice: filled("audioVoice"),
    audioFormat: filled("audioFormat"),
    audioSpeed: filled("audioSpeed"),
    audioInstructions: kept("audioInstructions"),
    reasoningEffort: filled("reasoningEffort"),
    videoSeconds: filled("videoSeconds"),
    vquality: filled("vquality"),
    videoGenerateAudio: filled("videoGenerateAudio"),
    videoWatermark: filled("videoWatermark"),
    systemPrompt: kept("systemPrompt"),
    quality: kept("quality"),
    size: kept("size"),
    background: kept("background"),
    count: kept("count"),
    canvasImageCount: filled("canvasImageCount"),
    canvasTextCount: filled("canvasTextCount"),
    textCount: filled("textCount"),
    compressReferenceImages: merged.compressReferenceImages !== false,
    chatPanelSide: normalizeChatPanelSide(merged.chatPanelSide),
  };
}
