/*
 * Draws the model select and the settings pill of a node and writes what is chosen in them into
 * that node on the board. Both use the same change function. A new model first becomes a patch,
 * worked out from the mode, config and metadata of the last render, and only after the write is
 * the caller told of it.
 */
import { useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import { isAiConfigReady } from "../../generation/config/model-config.ts";
import { getModelName } from "../../generation/config/model-refs.ts";
import { applyNodeConfigPatch } from "../../project/model/node-factory.ts";
import { writesBackToSelf } from "../../project/model/node-registry.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import type { CanvasNode, GenerationMode, NodeMetadata } from "../../types/canvas.ts";
import { ModelSelect } from "../models/model-select.tsx";
import type { SettingsPillProps } from "../node-settings/contract.ts";
import { modelChangePatch } from "../node-settings/model-change.ts";
import { ownPictureSize } from "../node-settings/node-config.ts";
import { changeNode } from "../open/actions/change-node.ts";
import { useCanvas } from "../open/canvas-context.ts";
import { SettingsPill } from "../settings/settings-pill.tsx";
import { writeOnAfterPress } from "./open-prompt.ts";

export interface GenerationControlsProps extends Pick<SettingsPillProps, "placement"> {
  node: CanvasNode;
  /**
   * Goes to the model select as its capability and to the pill as its mode, so that both work for
   * the same kind of result.
   */
  mode: GenerationMode;
  /** The settings that hold for the node. */
  config: AiConfig;
  /** Told once the node is drawn with another model. */
  onModelChange?: () => void;
}

/** The model and the settings that a node generates with. */
export function GenerationControls({ node, mode, config, placement, onModelChange }: GenerationControlsProps) {
  const canvas = useCanvas();
  const { board } = canvas;
  const openSettings = useAiConfigStore((state) => state.openConfigDialog);
  // The patch is applied to the node that changeNode hands over, not to the one from the last
  // render, so that a change made in between isn't overwritten.
  const change = (patch: NodeMetadata) => changeNode(board, node.id, (now) => applyNodeConfigPatch(now, patch));
  const { metadata } = node;
  return (
    <>
      <ModelSelect
        config={config}
        capability={mode}
        value={config.model}
        currentLabel={getModelName(config.model)}
        onChange={(model) => {
          change(modelChangePatch({ mode, config, metadata, model }));
          // The change above isn't drawn yet while this handler runs. Called at once, the listener
          // would still meet the panel with the old model.
          if (onModelChange) requestAnimationFrame(onModelChange);
          writeOnAfterPress(canvas, node.id);
        }}
        onMissingConfig={() => openSettings(!isAiConfigReady(config, config.model, mode))}
        className="h-9 max-w-48"
      />
      <SettingsPill
        mode={mode}
        metadata={metadata}
        config={config}
        isSingle={writesBackToSelf(node.type)}
        ownSize={ownPictureSize(config, node.type)}
        placement={placement}
        onChange={change}
        // The node's toolbar makes room for what opens there.
        onOpenChange={(imageSettingsOpen) => board.set({ imageSettingsOpen })}
      />
    </>
  );
}
