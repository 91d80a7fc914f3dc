import { toFalFieldValue } from "../../generation/adapters/fal/prepare.ts";
import { getCredentialMode, getModelCapability } from "../../generation/config/model-config.ts";
import { parseModelRef } from "../../generation/config/model-refs.ts";
import type { FalCommonSetting, FalField, FalProfile } from "../../lib/models/fal/profile.ts";
import { getFalProfile } from "../../lib/models/fal/profiles.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import type { NodeField, NodeMetadata } from "../../types/canvas.ts";

/** Where a setting that many endpoints share is kept: in the configuration, and on a node. */
export const FAL_COMMON_FIELD_KEYS = {
  size: "size",
  quality: "quality",
  seconds: "videoSeconds",
  resolution: "vquality",
  generateAudio: "videoGenerateAudio",
} as const satisfies Record<FalCommonSetting, keyof AiConfig>;
export const FAL_COMMON_METADATA_KEYS = {
  size: "size",
  quality: "quality",
  seconds: "seconds",
  resolution: "vquality",
  generateAudio: "generateAudio",
} as const satisfies Record<FalCommonSetting, NodeField>;

/** Whether pictures or films of this configuration come from a fal endpoint with the user's own key. */
export function isFalMediaConfig(config: AiConfig): boolean {
  const channelId = parseModelRef(config.model)?.channelId;
  const capability = getModelCapability(config, config.model);
  return (
    config.channels.some(({ id, provider }) => id === channelId && provider === "fal") &&
    (capability === "image" || capability === "video") &&
    getCredentialMode(config, capability) !== "lumavane"
  );
}

export function getFalProfileForConfig(config: AiConfig): FalProfile | undefined {
  const name = parseModelRef(config.model)?.model;
  return name && isFalMediaConfig(config) ? getFalProfile(name, 1) : undefined;
}

/** The value as settings keep it: as text, and seconds without their unit. */
export function falDefaultValueText({ common, secondsFormat }: FalField, value: unknown): string {
  const text = value === undefined || value === null ? "" : String(value);
  return common === "seconds" && secondsFormat === "seconds-suffix" ? text.replace(/s$/, "") : text;
}

/** Whether a size is told in numbers, as all services know them, and not by a name that only its endpoint has. */
export const isSharedSize = (size: string): boolean => /^\s*(auto|\d+x\d+|[\d.]+:[\d.]+)\s*$/i.test(size);

/** Whether an endpoint takes a value in the form in which settings keep it. */
export const takesValue = (field: FalField, text: string): boolean =>
  !field.options || field.options.some((one) => one === toFalFieldValue(field, text));

/**
 * What a fal node runs with where other models would take the user's general settings. A configuration node keeps the
 * settings of its other modes too: a film can't have the shape of a picture.
 */
export function falCommonConfigFromMetadata(config: AiConfig, metadata: NodeMetadata): Partial<AiConfig> {
  const profile = getFalProfileForConfig(config);
  const settings = (profile?.fields ?? []).flatMap((field) => {
    if (!field.common) return [];
    const own = metadata[FAL_COMMON_METADATA_KEYS[field.common]];
    const isTaken = own === "" || (own !== undefined && takesValue(field, String(own)));
    const value = isTaken ? String(own) : falDefaultValueText(field, profile?.defaults[field.name]);
    return [[FAL_COMMON_FIELD_KEYS[field.common], value]];
  });
  return Object.fromEntries(settings);
}

/**
 * A configuration node keeps a picture's resolution where films have theirs. As a film, "2K" would be the dearest one
 * that its model makes.
 */
export function withoutPictureResolution(config: AiConfig, metadata: NodeMetadata): NodeMetadata {
  const { model, vquality } = metadata;
  if (!model || !vquality || getModelCapability(config, model) !== "image") return metadata;
  const field = getFalProfileForConfig({ ...config, model })?.fields.find(({ common }) => common === "resolution");
  return field && takesValue(field, vquality) ? { ...metadata, vquality: undefined } : metadata;
}
