import { useState } from "react";
import { modelChangePatch } from "../../canvas/node-settings/model-change.ts";
import { useNodeSettings } from "../../canvas/node-settings/use-node-settings.ts";
import { ImageSettingsPanel } from "../../canvas/settings/image-settings-panel.tsx";
import { useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import { usesPlan } from "../../generation/config/model-config.ts";
import { managedModelsOf } from "../../generation/sources/managed-catalog.ts";
import { useManagedModels } from "../../generation/sources/managed-models.ts";
import { createCanvasNode } from "../../project/model/node-factory.ts";
import type { NodeMetadata } from "../../types/canvas.ts";
import { Tag } from "../../ui/controls/tag.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { planPictureModel } from "./plan-picture-model.ts";
import { SettingsDialog } from "./settings-dialog.tsx";

export interface ImageSettingsDialogProps {
  title: string;
  hint: string;
  /** What the settings begin with; what is missing is as in the user's settings. */
  settings: NodeMetadata;
  promptPreview?: string;
  /** Makes one picture from text alone, whatever the settings say of their number. Others are made after pictures. */
  isSingle?: boolean;
  /** Gets all settings that were shown. */
  onConfirm(settings: NodeMetadata): void;
  onClose(): void;
}

/** How pictures are to be made, asked before they are paid for. */
export function ImageSettingsDialog(props: ImageSettingsDialogProps) {
  const { title, hint, promptPreview, isSingle = false, onConfirm, onClose } = props;
  const { t } = useTranslation();
  const general = useAiConfigStore((state) => state.config);
  const isPlanned = usesPlan(general, "image");
  const models = managedModelsOf(useManagedModels(isPlanned), "image");
  const wanted = [props.settings.model, general.managedModels.image];
  // On the plan a model is among the settings only once it was chosen here.
  const [settings, setSettings] = useState({ ...props.settings, ...(isPlanned && { model: undefined }) });
  const change = (patch: NodeMetadata) => setSettings((now) => ({ ...now, ...patch }));
  const managedModels = { ...general.managedModels, image: planPictureModel(models, wanted, isSingle) };
  const picture = createCanvasNode("image", { x: 0, y: 0 }, settings);
  const config = useNodeSettings({ ...general, managedModels }, picture, "image");

  const confirm = () => {
    const { model, size, quality, background } = config;
    if (isPlanned && settings.model) {
      useAiConfigStore.getState().updateConfig("managedModels", { ...general.managedModels, image: model });
    }
    onConfirm({ ...settings, model, size, quality, background, count: isSingle ? 1 : Number(config.count) });
  };
  return (
    <SettingsDialog
      title={title}
      hint={hint}
      capability="image"
      config={config}
      onModel={(model) => change(modelChangePatch({ mode: "image", config, metadata: settings, model }))}
      onConfirm={confirm}
      onClose={onClose}
    >
      {promptPreview && (
        <div className="grid gap-1.5 rounded-xl bg-item-hover p-3 text-xs">
          <Tag className="w-fit">{t("canvas.scriptAssets.promptPreviewBadge")}</Tag>
          <p className="line-clamp-2 whitespace-pre-wrap text-muted-foreground leading-relaxed" title={promptPreview}>
            {promptPreview}
          </p>
        </div>
      )}
      <ImageSettingsPanel config={config} metadata={settings} onChange={change} isCountLocked={isSingle} />
    </SettingsDialog>
  );
}
