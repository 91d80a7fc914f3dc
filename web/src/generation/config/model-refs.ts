import type { Channel, ModelRef } from "../../types/ai-config.ts";

export const CHANNEL_MODEL_SEPARATOR = "::";

export const formatModelRef = (channelId: string, model: string): ModelRef =>
  `${channelId}${CHANNEL_MODEL_SEPARATOR}${model.trim()}`;

/** Splits at the first separator, since a model's name may hold another one; a plain name gives nothing. */
export function parseModelRef(ref: ModelRef): { channelId: string; model: string } | undefined {
  const at = ref.indexOf(CHANNEL_MODEL_SEPARATOR);
  if (at < 0) return undefined;
  return { channelId: ref.slice(0, at), model: ref.slice(at + CHANNEL_MODEL_SEPARATOR.length) };
}

export const getModelName = (ref: ModelRef): string => parseModelRef(ref)?.model ?? ref;

export function listAllModelRefs(channels: readonly Channel[]): ModelRef[] {
  const refs = channels.flatMap((channel) =>
    channel.models.filter((model) => model.name.trim()).map((model) => formatModelRef(channel.id, model.name)),
  );
  return [...new Set(refs)];
}

/** The reference when its model is still there, else an empty text; plain names gain the channel that holds them. */
export function sanitizeModelRef(ref: ModelRef, channels: readonly Channel[]): ModelRef {
  if (!ref) return "";
  const parsed = parseModelRef(ref);
  if (parsed) {
    const channel = channels.find((candidate) => candidate.id === parsed.channelId);
    return channel?.models.some((model) => model.name === parsed.model) ? ref : "";
  }
  const holder = channels.find((channel) => channel.models.some((model) => model.name === ref));
  return holder ? formatModelRef(holder.id, ref) : ref;
}
