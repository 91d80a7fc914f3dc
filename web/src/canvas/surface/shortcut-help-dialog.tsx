/*
 * Lists the canvas's shortcuts in a dialog whose open state belongs to the caller. The rows are
 * plain text and bind no keys, so a shortcut that changes elsewhere has to be changed here too.
 */
import { Dialog, DialogContent, DialogTitle } from "../../ui/controls/dialog.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";

export function ShortcutHelpDialog({ open, onOpenChange }: { open: boolean; onOpenChange: (open: boolean) => void }) {
  const { t } = useTranslation();
  const drag = t("canvas.shortcut.drag");
  // Each row holds the keys first and their meaning second. The meaning is also the React key, so
  // no two rows may share one; the keys may be alike. The rows are built on each render, so they
  // follow the current language.
  const rows = [
    [`Ctrl / Space + ${drag}`, t("canvas.shortcut.toggleTool")],
    [t("canvas.shortcut.twoFingerPan"), t("canvas.shortcut.pan")],
    [t("canvas.shortcut.pinch"), t("canvas.shortcut.zoom")],
    [drag, t("canvas.shortcut.boxSelect")],
    [`Shift / Cmd + ${t("canvas.shortcut.click")}`, t("canvas.shortcut.addSelection")],
    ["Ctrl / Cmd + C / V", t("canvas.shortcut.copyPasteNodes")],
    ["Delete / Backspace", t("canvas.shortcut.delete")],
    ["Ctrl / Cmd + Z", t("canvas.undo")],
    ["Ctrl / Cmd + Shift + Z", t("canvas.redo")],
  ];
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent aria-describedby={undefined}>
        <DialogTitle>{t("canvas.shortcuts")}</DialogTitle>
        <dl className="grid gap-0.5 text-[13px]">
          {rows.map(([keys, meaning]) => (
            <div key={meaning} className="flex items-center justify-between gap-6 py-1.5">
              <dt className="text-muted-foreground">{keys}</dt>
              <dd className="text-right">{meaning}</dd>
            </div>
          ))}
        </dl>
      </DialogContent>
    </Dialog>
  );
}
