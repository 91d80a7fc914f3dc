import { isAiConfigReady, listModelRefs } from "../../../generation/config/model-config.ts";
import { listAllModelRefs, sanitizeModelRef } from "../../../generation/config/model-refs.ts";
import type { AiConfig, Channel, ModelCapability, ModelRef } from "../../../types/ai-config.ts";

/** The old choice while its model is there, else the first one that makes the same. */
export function pickChannelModel(config: AiConfig, capability: ModelCapability, old: ModelRef): ModelRef {
  const refs = listModelRefs(config, capability);
  const kept = sanitizeModelRef(old, config.channels);
  return refs.includes(kept) ? kept : (refs[0] ?? "");
}

/** The configuration with another list of channels: default models point to what is there and has a key. */
export function applyChannelList(config: AiConfig, channels: Channel[]): AiConfig {
  const [first] = channels;
  const next: AiConfig = {
    ...config,
    channels,
    models: listAllModelRefs(channels),
    baseUrl: first?.baseUrl || config.baseUrl,
    apiKey: first?.apiKey || config.apiKey,
    apiFormat: first?.apiFormat || config.apiFormat,
  };
  const pick = (capability: ModelCapability, old: ModelRef) => {
    const model = pickChannelModel(next, capability, old);
    const isReady = (ref: ModelRef) => isAiConfigReady(next, ref, capability);
    return isReady(model) ? model : (listModelRefs(next, capability).find(isReady) ?? model);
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
