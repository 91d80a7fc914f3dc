/*
 * Asks before a link is opened: it shows the full address, lets the user copy it, and opens it
 * only on the confirming button. The dialog is open for as long as it is mounted, so the parent
 * must remove it when `onClose` is called. Dismissing and confirming both end there, while copying
 * leaves it open.
 */
import { CONFIRMED_LINK } from "../../lib/confirmed-link.ts";
import { Button } from "../../ui/controls/button.tsx";
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogTitle } from "../../ui/controls/dialog.tsx";
import { DIALOG_WIDTHS } from "../../ui/controls/layers.ts";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { copyText } from "../../ui/shared/copy-text.ts";

/** Shows where a link of an answer really leads, before the system's browser goes there. */
export function LinkDialog({ url, onClose }: { url: string; onClose: () => void }) {
  const { t } = useTranslation();
  const open = () => {
    // The constant goes in the place of the window's name, which sets this call apart from an
    // `open` without it.
    window.open(url, CONFIRMED_LINK);
    onClose();
  };
  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && onClose()}>
      <DialogContent style={{ maxWidth: DIALOG_WIDTHS.sm }}>
        <DialogTitle>{t("agent.message.openExternal")}</DialogTitle>
        <DialogDescription>{t("agent.message.externalDescription")}</DialogDescription>
        <p className="max-h-40 select-text overflow-y-auto break-all rounded-lg bg-item-hover px-3 py-2 font-mono text-xs leading-relaxed">
          {url}
        </p>
        <DialogFooter>
          <Button variant="ghost" onClick={() => void copyText(url, t("agent.message.linkCopied"))}>
            {t("agent.message.copyLink")}
          </Button>
          <Button onClick={open}>{t("agent.message.continueOpen")}</Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
