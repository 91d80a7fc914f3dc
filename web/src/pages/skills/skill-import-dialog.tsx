/*
 * Lets the user pick a folder through the desktop host and imports a skill from it. Picking only
 * fills the field; the import starts with the second button, which needs a folder. A failure stays
 * in the dialog as an error, so another folder can be tried, while success scans the skills again,
 * tells it and closes the dialog.
 */
import { FolderOpen } from "lucide-react";
import { useState } from "react";
import { skillFailure } from "../../agent/skills/skill-words.ts";
import { useSkillsStore } from "../../agent/skills/skills-store.ts";
import { messageOf } from "../../lib/message-of.ts";
import { Button } from "../../ui/controls/button.tsx";
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogTitle } from "../../ui/controls/dialog.tsx";
import { InlineNotice } from "../../ui/controls/inline-notice.tsx";
import { Input } from "../../ui/controls/input.tsx";
import { DIALOG_WIDTHS } from "../../ui/controls/layers.ts";
import { notify } from "../../ui/controls/notify.tsx";
import { translate, useTranslation } from "../../ui/i18n/runtime.ts";

/** Takes a skill over from a folder of the user. */
export function SkillImportDialog({ onClose }: { onClose: () => void }) {
  const { t } = useTranslation();
  const [folder, setFolder] = useState("");
  const [error, setError] = useState("");
  const [isImporting, setIsImporting] = useState(false);

  const pick = async () => {
    // A cancelled, failed or impossible choice gives nothing, and the folder picked before stays.
    const picked = await window.lumavane?.skills.pickFolder().catch(() => null);
    if (!picked) return;
    setFolder(picked);
    // The error was about the former folder.
    setError("");
  };

  // Returns early with an error set, or goes through to the closing. What it throws is left to
  // submit.
  async function importFolder(): Promise<void> {
    const reply = await window.lumavane?.skills.importSkill(folder);
    if (!reply) return setError(translate("skills.list.noSkillFile"));
    if (reply.error) return setError(skillFailure(reply.error));
    // Awaited before the dialog closes, so the success is told only when the scan is through.
    await useSkillsStore.getState().scanSkills();
    notify("success", translate("agent.skillManager.created"));
    onClose();
  }
  const submit = async () => {
    setError("");
    setIsImporting(true);
    // The failure is caught here so that the next line is reached in any case. Otherwise the
    // dialog would stay locked as importing.
    await importFolder().catch((failure) => setError(messageOf(failure)));
    setIsImporting(false);
  };

  // While an import runs, Escape or a click outside does nothing, just as the cancel button is
  // disabled.
  return (
    <Dialog open onOpenChange={() => !isImporting && onClose()}>
      <DialogContent className="gap-4 p-5" style={{ maxWidth: DIALOG_WIDTHS.sm }}>
        <DialogTitle>{t("skills.list.import")}</DialogTitle>
        <DialogDescription>{t("skills.list.emptyHint")}</DialogDescription>
        <div className="flex gap-2">
          <Input
            readOnly
            // The first key press is for the button beside it.
            tabIndex={-1}
            value={folder}
            title={folder}
            placeholder={t("skills.list.import")}
            aria-label={t("skills.list.import")}
          />
          <Button variant="outline" disabled={isImporting} onClick={() => void pick()}>
            <FolderOpen aria-hidden />
            {t("agent.skills.selectLocal")}
          </Button>
        </div>
        {error && <InlineNotice kind="error">{error}</InlineNotice>}
        <DialogFooter>
          <Button variant="outline" disabled={isImporting} onClick={onClose}>
            {t("common.cancel")}
          </Button>
          <Button disabled={!folder} loading={isImporting} onClick={() => void submit()}>
            {t("skills.list.import")}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
