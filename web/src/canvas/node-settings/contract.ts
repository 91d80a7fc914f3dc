import type { AiConfig, ModelRef } from "../../types/ai-config.ts";
import type { CanvasNode, GenerationMode, NodeMetadata } from "../../types/canvas.ts";

/**
 * The button that tells a node's settings for one kind of generation and opens them: `SettingsPill` in
 * `settings-pill.tsx`, which the panel under a node and the configuration node both show.
 */
export interface SettingsPillProps {
  mode: GenerationMode;
  metadata: NodeMetadata;
  /** The settings that hold for the node. */
  config: AiConfig;
  /** There is room for one picture only. */
  isSingle?: boolean;
  /** The size that pictures have here by default, in place of the general one. */
  ownSize?: string;
  placement: "topLeft" | "topRight";
  /** What changes in the node's own settings; a key without a value takes the general one again. */
  onChange: (patch: NodeMetadata) => void;
  onOpenChange?: (open: boolean) => void;
  className?: string;
}

/**
 * What will be sent to a model whose service refuses anything that is missing: `RequestPreview` in
 * `request-preview.tsx`, under the prompt. It draws nothing for other models.
 */
export interface RequestPreviewProps {
  node: CanvasNode;
  mode: GenerationMode;
  /** The settings that hold for the node. */
  config: AiConfig;
  /** The prompt as it stands in the box. */
  prompt: string;
}

/** What a node is told when another model is chosen for it: `modelChangePatch` in `model-change.ts`. */
export interface ModelChange {
  mode: GenerationMode;
  /** The settings that hold for the node until now. */
  config: AiConfig;
  metadata: NodeMetadata;
  model: ModelRef;
}
