/*
 * Holds the large editor, whose text box comes from the caller as children. It is open as long as
 * it is mounted, so the caller must remove it when onClose is called.
 */
import type { ReactNode } from "react";
import { Dialog, DialogContent, DialogTitle } from "../../ui/controls/dialog.tsx";
import { DIALOG_WIDTHS } from "../../ui/controls/layers.ts";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { ReferencesStrip, type ReferencesStripProps } from "./references-strip.tsx";

/** The same prompt with more room. Everything is kept as it is typed. */
export function PromptEditorDialog({
  strip,
  onClose,
  children,
}: {
  strip: ReferencesStripProps;
  onClose: () => void;
  children: ReactNode;
}) {
  const { t } = useTranslation();
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent aria-describedby={undefined} className="sm:max-w-none" style={{ maxWidth: DIALOG_WIDTHS.lg }}>
        <DialogTitle>{t("canvas.promptPanel.editorTitle")}</DialogTitle>
        <ReferencesStrip {...strip} onSelect={onClose} />
        {children}
      </DialogContent>
    </Dialog>
  );
}
