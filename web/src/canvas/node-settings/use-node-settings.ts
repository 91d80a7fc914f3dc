import { useMemo } from "react";
import { usesPlan } from "../../generation/config/model-config.ts";
import { useManagedModels } from "../../generation/sources/managed-models.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import type { CanvasNode, GenerationMode } from "../../types/canvas.ts";
import { resolveNodeSettingsConfig } from "./node-config.ts";

/** The settings that hold for a node, put together anew when the models of the user's plan arrive. */
export function useNodeSettings(general: AiConfig, node: CanvasNode | undefined, mode: GenerationMode): AiConfig {
  const models = useManagedModels(usesPlan(general, mode));
  // biome-ignore lint/correctness/useExhaustiveDependencies: the plan's models are read while they are put together.
  return useMemo(() => resolveNodeSettingsConfig(general, node, mode), [general, node, mode, models]);
}
