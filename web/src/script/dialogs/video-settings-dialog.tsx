import { useState } from "react";
import { modelChangePatch } from "../../canvas/node-settings/model-change.ts";
import { resolveNodeGenerationConfig } from "../../canvas/node-settings/node-config.ts";
import { useNodeSettings } from "../../canvas/node-settings/use-node-settings.ts";
import { VideoSettingsPanel } from "../../canvas/settings/video-settings-panel.tsx";
import { useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import { FILM_SETTINGS, settingsOnNode } from "../../lib/generation-settings.ts";
import { createCanvasNode } from "../../project/model/node-factory.ts";
import type { NodeMetadata } from "../../types/canvas.ts";
import { SettingsDialog } from "./settings-dialog.tsx";

export interface VideoSettingsDialogProps {
  title: string;
  hint: string;
  confirmText: string;
  /** What the settings begin with; what is missing is as in the user's settings. */
  settings: NodeMetadata;
  /** Gets all settings that were shown. */
  onConfirm(settings: NodeMetadata): void;
  onClose(): void;
}

/** How a film is to be made, asked before it is paid for. */
export function VideoSettingsDialog({ settings: first, onConfirm, ...dialog }: VideoSettingsDialogProps) {
  const general = useAiConfigStore((state) => state.config);
  const [settings, setSettings] = useState(first);
  const change = (patch: NodeMetadata) => setSettings((now) => ({ ...now, ...patch }));
  const film = createCanvasNode("video", { x: 0, y: 0 }, settings);
  const config = useNodeSettings(general, film, "video");

  const confirm = () => {
    // The general size may be one for pictures, and the film's node takes its shape from here.
    const { size } = resolveNodeGenerationConfig(general, film, "video");
    onConfirm({ ...settings, model: config.model, ...settingsOnNode(config, FILM_SETTINGS), size });
  };
  return (
    <SettingsDialog
      {...dialog}
      capability="video"
      config={config}
      onModel={(model) => change(modelChangePatch({ mode: "video", config, metadata: settings, model }))}
      onConfirm={confirm}
    >
      <VideoSettingsPanel config={config} metadata={settings} onChange={change} />
    </SettingsDialog>
  );
}
