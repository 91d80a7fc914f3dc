import { DEFAULT_AI_CONFIG } from "../../../generation/config/defaults.ts";
import { findChannelAndModel, isAiConfigReady, listModelRefs } from "../../../generation/config/model-config.ts";
import { listAllModelRefs, sanitizeModelRef } from "../../../generation/config/model-refs.ts";
import { resolveModelRoute } from "../../../generation/config/model-routes.ts";
import type { AiConfig, Channel, ModelCapability, ModelRef } from "../../../types/ai-config.ts";

/** Speech is also guessed from names for which there is no adapter: the others come first. */
function choicesFor(config: AiConfig, capability: ModelCapability): ModelRef[] {
  const refs = listModelRefs(config, capability);
  if (capability !== "audio") return refs;
  const runs = (ref: ModelRef) => {
    const found = findChannelAndModel(config, ref);
    if (!found || found.model.script) return true;
    const { name: model, capability: userCapability } = found.model;
    return resolveModelRoute({ ...found.channel, model, userCapability }).adapterId !== null;
  };
  return refs.toSorted((a, b) => Number(runs(b)) - Number(runs(a)));
}

/** The old choice while its model is there, else the first one that makes the same. */
export function pickChannelModel(config: AiConfig, capability: ModelCapability, old: ModelRef): ModelRef {
  const refs = choicesFor(config, capability);
  const kept = sanitizeModelRef(old, config.channels);
  return refs.includes(kept) ? kept : (refs[0] ?? "");
}

/** The film model that nobody has chosen: the service for which a fresh installation names it doesn't know it. */
function isPlaceholder(config: AiConfig, ref: ModelRef): boolean {
  const found = ref === DEFAULT_AI_CONFIG.videoModel && findChannelAndModel(config, ref);
  if (!found) return false;
  const { channel, model } = found;
  return resolveModelRoute({ ...channel, model: model.name, userCapability: "video" }).confidence === "unknown";
}

/**
 * The configuration with another list of channels. A default model that can't be asked moves to a provider that gets
 * its first key or its first models; a provider whose key is taken away, for a moment perhaps, keeps its own.
 */
export function applyChannelList(config: AiConfig, channels: Channel[]): AiConfig {
  const [first] = channels;
  const next: AiConfig = {
    ...config,
    channels,
    models: listAllModelRefs(channels),
    baseUrl: first?.baseUrl || config.baseUrl,
    // A key that was taken away must not stay here, nor go out with an export.
    apiKey: first?.apiKey ?? "",
    apiFormat: first?.apiFormat || config.apiFormat,
  };
  const pick = (capability: ModelCapability, old: ModelRef) => {
    const model = pickChannelModel(next, capability, old);
    const isReadyIn = (one: AiConfig, ref: ModelRef) =>
      listModelRefs(one, capability).includes(ref) && isAiConfigReady(one, ref, capability) && !isPlaceholder(one, ref);
    if (isReadyIn(next, model)) return model;
    const isGone = model !== sanitizeModelRef(old, channels);
    const moved = choicesFor(next, capability).find(
      (ref) => isReadyIn(next, ref) && (isGone || !isReadyIn(config, ref)),
    );
    return moved ?? model;
  };
  return {
    ...next,
    imageModel: pick("image", config.imageModel),
    videoModel: pick("video", config.videoModel),
    textModel: pick("text", config.textModel),
    agentModel: pick("text", config.agentModel),
    audioModel: pick("audio", config.audioModel),
  };
}
