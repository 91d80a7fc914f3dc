/*
 * Shows a modal form that lets the user pick a model, adjust whatever settings the caller passes
 * as children, and then start or cancel. It keeps no state of its own: the model shown comes from
 * the config given, a choice goes out through onModel, and it is displayed once the caller passes
 * a changed config back. Starting reports no values either, so the caller has to hold the settings
 * it will use.
 */
import type { ReactNode } from "react";
import { ModelSelect } from "../../canvas/models/model-select.tsx";
import { useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import type { AiConfig, ModelRef } from "../../types/ai-config.ts";
import { Button } from "../../ui/controls/button.tsx";
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogTitle } from "../../ui/controls/dialog.tsx";
import { DIALOG_WIDTHS } from "../../ui/controls/layers.ts";
import { useTranslation } from "../../ui/i18n/runtime.ts";

interface SettingsDialogProps {
  title: string;
  hint: string;
  capability: "image" | "video";
  /** As it would be generated with now. */
  config: AiConfig;
  confirmText?: string;
  /**
   * Must lead to a new config from the caller, since the select below shows config.model and not
   * the last pick.
   */
  onModel(model: ModelRef): void;
  onConfirm(): void;
  onClose(): void;
  children: ReactNode;
}

/** Asks how something is to be made before it is paid for. */
export function SettingsDialog(props: SettingsDialogProps) {
  const { title, hint, capability, config, confirmText, onModel, onConfirm, onClose, children } = props;
  const { t } = useTranslation();
  const openSettings = useAiConfigStore((state) => state.openConfigDialog);
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent style={{ maxWidth: DIALOG_WIDTHS.sm }}>
        <DialogTitle>{title}</DialogTitle>
        <DialogDescription>{hint}</DialogDescription>
        <ModelSelect
          config={config}
          capability={capability}
          value={config.model}
          fullWidth
          onChange={onModel}
          onMissingConfig={() => openSettings(false)}
        />
        {children}
        <DialogFooter className="-mx-4 -mb-4 sticky -bottom-4 border-border border-t bg-popover px-4 py-3">
          <Button variant="outline" onClick={onClose}>
            {t("common.cancel")}
          </Button>
          <Button
            // Without a key, what is started leads to the place where it is entered.
            disabled={!config.model}
            onClick={() => {
              // Closing goes first, so that whatever onConfirm opens or sets is not undone by an
              // onClose that runs after it.
              onClose();
              onConfirm();
            }}
          >
            {confirmText ?? t("canvas.scriptCompose.confirmGenerate")}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
