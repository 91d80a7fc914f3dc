import { DEFAULT_AI_CONFIG } from "../../generation/config/defaults.ts";
import { resolveCapabilityModel, usesPlan } from "../../generation/config/model-config.ts";
import { videoSizeFromRatio } from "../../generation/protocols/video-settings.ts";
import { resolveAutodlWorkflow } from "../../generation/tasks/autodl-workflow.ts";
import { FILM_SETTINGS, SPEECH_SETTINGS } from "../../lib/generation-settings.ts";
import { getNodeTypeDefinition, writesBackToSelf } from "../../project/model/node-registry.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import type { CanvasNode, GenerationMode, NodeField, NodeMetadata } from "../../types/canvas.ts";
import {
  falCommonConfigFromMetadata,
  getFalProfileForConfig,
  isSharedSize,
  withoutPictureResolution,
} from "./fal-config.ts";
import { planConfigFromMetadata, planShapeOf } from "./plan-settings.ts";
import { workflowConfigFromMetadata } from "./workflow-settings.ts";

const MOST = 15;
/** How many results a generation makes: a whole number from 1 to 15, whatever was stored. */
export function clampGenerationCount(value: unknown): number {
  const count = Math.floor(Math.abs(Number(value)));
  return Math.min(MOST, count || 1);
}

/** The settings that a node may have of its own. */
const OWN_SETTINGS = {
  reasoningEffort: { inConfig: "reasoningEffort" },
  quality: { inConfig: "quality" },
  ...FILM_SETTINGS,
  ...SPEECH_SETTINGS,
} as const satisfies Partial<Record<NodeField, { inConfig: keyof AiConfig }>>;

/** Sizes such as "768p竖", which only workflows and the plan's models know. */
const NAMED_SIZE = /[竖横(]/;

/** Without what says something to one endpoint alone, such as a shape of "landscape_4_3" or a length of "auto". */
function sharedSettings(config: AiConfig, metadata: NodeMetadata, mode: GenerationMode): NodeMetadata {
  const { size, seconds, ...rest } = mode === "video" ? withoutPictureResolution(config, metadata) : metadata;
  return {
    ...rest,
    ...(size && isSharedSize(size) && { size }),
    ...(!Number.isNaN(Number(seconds)) && { seconds }),
  };
}

/** The size that a type's pictures have in place of the general one, in the words of the model that makes them. */
export function ownPictureSize(config: AiConfig, type: string): string | undefined {
  const { pictureSize } = getNodeTypeDefinition(type)?.useBuiltinPanel ?? {};
  if (!pictureSize) return undefined;
  return usesPlan(config, "image") ? planShapeOf(config, pictureSize) : `${pictureSize.width}x${pictureSize.height}`;
}

/** The user's configuration with the settings of one node over it, each key by itself. */
export function resolveNodeSettingsConfig(
  general: AiConfig,
  node: CanvasNode | undefined,
  mode: GenerationMode,
): AiConfig {
  const { type = "" } = node ?? {};
  const config = { ...general, size: ownPictureSize(general, type) ?? general.size };
  const all = node?.metadata ?? {};
  const metadata = sharedSettings(config, all, mode);
  const settings = Object.entries(OWN_SETTINGS).map(([own, { inConfig }]) => [
    inConfig,
    String(metadata[own] || config[inConfig] || DEFAULT_AI_CONFIG[inConfig]),
  ]);
  const count = mode === "image" ? config.canvasImageCount || config.count : config.count;
  const resolved: AiConfig = {
    ...config,
    ...Object.fromEntries(settings),
    model: resolveCapabilityModel(config, metadata.model, mode),
    // A node may have no background on purpose.
    background: metadata.background ?? config.background ?? DEFAULT_AI_CONFIG.background,
    count: writesBackToSelf(type) ? "1" : String(metadata.count || count || DEFAULT_AI_CONFIG.count),
    textCount: String(metadata.textCount || clampGenerationCount(config.canvasTextCount)),
  };
  if (usesPlan(config, mode)) {
    const planned = { ...resolved, ...planConfigFromMetadata(resolved, metadata, mode) };
    return metadata.size ? planned : { ...planned, size: ownPictureSize(planned, type) ?? planned.size };
  }
  const hasForeignSize =
    mode === "video" && NAMED_SIZE.test(resolved.vquality) && resolveAutodlWorkflow(resolved) === undefined;
  return {
    ...resolved,
    ...(hasForeignSize && { vquality: DEFAULT_AI_CONFIG.vquality }),
    ...(mode === "video" && workflowConfigFromMetadata(resolved, metadata)),
    ...falCommonConfigFromMetadata(resolved, all),
  };
}

/** What a node generates with. Its panels show its settings, this is what goes out. */
export function resolveNodeGenerationConfig(
  config: AiConfig,
  node: CanvasNode | undefined,
  mode: GenerationMode,
): AiConfig {
  const resolved = resolveNodeSettingsConfig(config, node, mode);
  if (mode !== "video" || usesPlan(config, mode) || getFalProfileForConfig(resolved)) return resolved;
  // The size may be one for pictures: a film gets the shape that its panel shows for it.
  return { ...resolved, size: videoSizeFromRatio(resolved.size) ?? "auto" };
}
