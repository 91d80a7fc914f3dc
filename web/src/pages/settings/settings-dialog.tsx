import { useRef } from "react";
import { useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import { Dialog, DialogContent, DialogDescription, DialogTitle, focusDialog } from "../../ui/controls/dialog.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { lazyPart } from "../../ui/shared/lazy-part.tsx";
import type { MemoryGuard } from "../memory/memory-editor.tsx";

/** The panels and what they know of models are loaded with the first opening. */
const SettingsBody = lazyPart(() => import("./settings-body.tsx"));

/** The one dialog for the settings of the installation, opened from anywhere with `openConfigDialog`. */
export function SettingsDialog() {
  const { t } = useTranslation();
  const open = useAiConfigStore((state) => state.isConfigOpen);
  const setOpen = useAiConfigStore((state) => state.setConfigDialogOpen);
  const memory = useRef<MemoryGuard>(null);
  const close = () => {
    // Fields put right what was typed when they are left; one that vanishes with the dialog isn't.
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
    setOpen(false);
  };
  const change = (next: boolean) => {
    if (next) setOpen(true);
    else if (memory.current) memory.current.leave(close);
    else close();
  };
  return (
    <Dialog open={open} onOpenChange={change}>
      <DialogContent
        showCloseButton={false}
        data-canvas-shortcuts-ignore
        className="block h-[min(640px,80vh)] w-[min(980px,calc(100vw-2rem))] overflow-hidden p-0 sm:max-w-none"
        onOpenAutoFocus={focusDialog}
      >
        <DialogTitle className="sr-only">{t("config.title")}</DialogTitle>
        <DialogDescription className="sr-only">{t("config.modalDescription")}</DialogDescription>
        <SettingsBody memory={memory} />
      </DialogContent>
    </Dialog>
  );
}
