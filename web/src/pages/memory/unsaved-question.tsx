/*
 * Asks whether to save, discard or keep editing, and leaves the outcome entirely to its caller. It
 * holds no state: it shows while `open` is true, and each button just calls its handler, so the
 * caller has to change `open` itself.
 */
import { Button } from "../../ui/controls/button.tsx";
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogTitle } from "../../ui/controls/dialog.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";

/** What becomes of unsaved text when its editor is about to go. */
export function UnsavedQuestion({
  open,
  isSaving,
  onSave,
  onDiscard,
  onCancel,
}: {
  open: boolean;
  /**
   * While a save runs, Discard is disabled and the save button shows as loading. Cancel stays
   * available.
   */
  isSaving: boolean;
  onSave: () => void;
  onDiscard: () => void;
  /**
   * Also called when the dialog is dismissed in another way, such as with Escape, so dismissing
   * never discards text.
   */
  onCancel: () => void;
}) {
  const { t } = useTranslation();
  return (
    <Dialog open={open} onOpenChange={(next) => !next && onCancel()}>
      <DialogContent showCloseButton={false} className="gap-2 p-5" style={{ maxWidth: 380 }}>
        <DialogTitle>{t("agent.memory.closeConfirmTitle")}</DialogTitle>
        <DialogDescription className="leading-relaxed">{t("agent.memory.closeConfirmBody")}</DialogDescription>
        <DialogFooter className="mt-2">
          <Button variant="outline" onClick={onCancel}>
            {t("common.cancel")}
          </Button>
          <Button variant="outline" className="text-danger" disabled={isSaving} onClick={onDiscard}>
            {t("agent.memory.closeDiscard")}
          </Button>
          <Button loading={isSaving} onClick={onSave}>
            {t("agent.memory.closeSave")}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
