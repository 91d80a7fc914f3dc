import { resolveCapabilityModel, usesPlan } from "../../generation/config/model-config.ts";
import { resolveAutodlWorkflow } from "../../generation/tasks/autodl-workflow.ts";
import type { AutodlWorkflow } from "../../lib/models/autodl/workflows.ts";
import type { FalField, FalProfile } from "../../lib/models/fal/profile.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import type { NodeMetadata } from "../../types/canvas.ts";
import type { ModelChange } from "./contract.ts";
import {
  FAL_COMMON_FIELD_KEYS,
  FAL_COMMON_METADATA_KEYS,
  falDefaultValueText,
  getFalProfileForConfig,
  isSharedSize,
  takesValue,
  withoutPictureResolution,
} from "./fal-config.ts";
import { planModelPatch } from "./plan-settings.ts";
import { fitWorkflowSettings } from "./workflow-settings.ts";

/** The settings of an endpoint that other models know too: those that it takes, and its own values for the rest. */
function endpointSettings(profile: FalProfile, wanted: (field: FalField) => string | undefined): NodeMetadata {
  const settings = profile.fields.flatMap((field) => {
    if (!field.common) return [];
    const text = wanted(field);
    const isTaken = text && takesValue(field, text);
    const initial = falDefaultValueText(field, profile.defaults[field.name]);
    return [[FAL_COMMON_METADATA_KEYS[field.common], isTaken ? text : initial]];
  });
  return Object.fromEntries(settings);
}

function workflowSettings(workflow: AutodlWorkflow, config: AiConfig): NodeMetadata {
  const { vquality, videoSeconds } = fitWorkflowSettings(workflow, config);
  return { vquality, ...(workflow.duration && { seconds: videoSeconds }) };
}

/** Takes away what only the model before understood: no other service knows its names for shapes and qualities. */
function withoutForeignWords({ mode, config, metadata }: ModelChange): NodeMetadata {
  const { size, vquality } = metadata;
  if (mode === "video" && resolveAutodlWorkflow(config) && vquality) return { vquality: undefined };
  const field = getFalProfileForConfig(config)?.fields.find(({ common }) => common === "size");
  if (mode !== "image" || !size || !field || isSharedSize(size)) return {};
  return { size: Object.entries(field.valueMap ?? {}).find(([, name]) => name === size)?.[0] };
}

/** What a node keeps of its settings with another model is what that model takes. */
export function modelChangePatch(change: ModelChange): NodeMetadata {
  const { mode, config, metadata: all, model } = change;
  if (usesPlan(config, mode)) return planModelPatch(config, all, mode, model);
  const others = withoutPictureResolution(config, all);
  const metadata = mode === "video" ? others : all;
  const chosen = { model, ...(others !== all && { vquality: undefined }) };
  const next = { ...config, model };
  const profile = getFalProfileForConfig(next);
  if (profile) {
    const before = getFalProfileForConfig(config)?.fields.map(({ common }) => common) ?? [];
    const wanted = ({ common }: FalField) => {
      if (!common) return undefined;
      const own = metadata[FAL_COMMON_METADATA_KEYS[common]];
      return own ?? (before.includes(common) ? config[FAL_COMMON_FIELD_KEYS[common]] : undefined);
    };
    return { ...chosen, ...endpointSettings(profile, wanted) };
  }
  const workflow = mode === "video" ? resolveAutodlWorkflow(next) : undefined;
  return { ...chosen, ...(workflow ? workflowSettings(workflow, config) : withoutForeignWords(change)) };
}

/** What a node starts with at an endpoint that has settings of its own, whatever the user's general ones are. */
export function endpointDefaults(config: AiConfig, model: string): NodeMetadata {
  const profile = getFalProfileForConfig({ ...config, model });
  return profile ? { model, ...endpointSettings(profile, () => undefined) } : {};
}

export function newNodeSettings(config: AiConfig, type: string): NodeMetadata {
  if (type !== "config" && type !== "image" && type !== "video") return {};
  return endpointDefaults(config, resolveCapabilityModel(config, undefined, type === "video" ? "video" : "image"));
}
