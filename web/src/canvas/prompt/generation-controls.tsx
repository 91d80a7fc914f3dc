import { useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import { getModelName } from "../../generation/config/model-refs.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import type { CanvasNode, GenerationMode } from "../../types/canvas.ts";
import { ModelPicker } from "../models/model-picker.tsx";
import { useCanvas } from "../page/canvas-context.ts";
import { changeSettings } from "./change-settings.ts";

export interface GenerationControlsProps {
  node: CanvasNode;
  mode: GenerationMode;
  /** The settings that hold for the node. */
  config: AiConfig;
  /** Where the settings open. */
  placement: "topLeft" | "topRight";
}

/** The model and the settings that a node generates with. */
export function GenerationControls({ node, mode, config }: GenerationControlsProps) {
  const { document } = useCanvas();
  const openSettings = useAiConfigStore((state) => state.openConfigDialog);
  return (
    <ModelPicker
      config={config}
      capability={mode}
      value={config.model}
      currentLabel={getModelName(config.model)}
      onChange={(model) => changeSettings(document, node.id, { model })}
      onMissingConfig={() => openSettings(true)}
      className="h-9 max-w-48"
    />
  );
}
