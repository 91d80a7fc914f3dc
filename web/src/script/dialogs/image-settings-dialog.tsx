import { useState } from "react";
import { ModelPicker } from "../../canvas/models/model-picker.tsx";
import { modelChangePatch } from "../../canvas/node-settings/model-change.ts";
import { resolveNodeSettingsConfig } from "../../canvas/node-settings/node-config.ts";
import { ImageSettingsPanel } from "../../canvas/settings/image-settings-panel.tsx";
import { useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import { isAiConfigReady } from "../../generation/config/model-config.ts";
import { createCanvasNode } from "../../project/model/node-factory.ts";
import type { NodeMetadata } from "../../types/canvas.ts";
import { Button } from "../../ui/controls/button.tsx";
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogTitle } from "../../ui/controls/dialog.tsx";
import { DIALOG_WIDTHS } from "../../ui/controls/layers.ts";
import { Tag } from "../../ui/controls/tag.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";

export interface ImageSettingsDialogProps {
  title: string;
  hint: string;
  /** What the settings begin with; what is missing is as in the user's settings. */
  settings: NodeMetadata;
  promptPreview?: string;
  /** Makes one picture, whatever the settings say of their number. */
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
  const openSettings = useAiConfigStore((state) => state.openConfigDialog);
  const [settings, setSettings] = useState(props.settings);
  const change = (patch: NodeMetadata) => setSettings((now) => ({ ...now, ...patch }));
  const config = resolveNodeSettingsConfig(general, createCanvasNode("image", { x: 0, y: 0 }, settings), "image");
  const isReady = isAiConfigReady(config, config.model, "image");

  const confirm = () => {
    const { model, size, quality, background } = config;
    onClose();
    onConfirm({ ...settings, model, size, quality, background, count: isSingle ? 1 : Number(config.count) });
  };
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent style={{ maxWidth: DIALOG_WIDTHS.sm }}>
        <DialogTitle>{title}</DialogTitle>
        <DialogDescription>{hint}</DialogDescription>
        {promptPreview && (
          <div className="grid gap-1.5 rounded-xl bg-item-hover p-3 text-xs">
            <Tag className="w-fit">{t("canvas.scriptAssets.promptPreviewBadge")}</Tag>
            <p className="line-clamp-2 whitespace-pre-wrap text-muted-foreground leading-relaxed" title={promptPreview}>
              {promptPreview}
            </p>
          </div>
        )}
        <ModelPicker
          config={config}
          capability="image"
          value={config.model}
          fullWidth
          onChange={(model) => change(modelChangePatch({ mode: "image", config, metadata: settings, model }))}
          onMissingConfig={() => openSettings(false)}
        />
        <ImageSettingsPanel config={config} metadata={settings} onChange={change} isCountLocked={isSingle} />
        <DialogFooter>
          <Button variant="outline" onClick={onClose}>
            {t("common.cancel")}
          </Button>
          <Button disabled={!isReady} onClick={confirm}>
            {t("canvas.scriptCompose.confirmGenerate")}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
