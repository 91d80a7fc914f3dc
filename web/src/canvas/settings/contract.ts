import type { AiConfig } from "../../types/ai-config.ts";
import type { GenerationMode, NodeMetadata } from "../../types/canvas.ts";

/**
 * The button that tells a node's settings for one kind of generation and opens them: `SettingsPill` in
 * `settings-pill.tsx`, which the panel under a node and the configuration node both show.
 */
export interface SettingsPillProps {
  mode: GenerationMode;
  metadata: NodeMetadata;
  /** The settings that hold for the node. */
  config: AiConfig;
  placement: "topLeft" | "topRight";
  /** What changes in the node's own settings; a key without a value takes the general one again. */
  onChange: (patch: NodeMetadata) => void;
  className?: string;
}
