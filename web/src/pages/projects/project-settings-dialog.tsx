import { useState } from "react";
import { useProjectStore } from "../../project/store/project-store.ts";
import type { Project } from "../../types/canvas.ts";
import { Button } from "../../ui/controls/button.tsx";
import { Dialog, DialogContent, DialogFooter, DialogTitle } from "../../ui/controls/dialog.tsx";
import { DIALOG_WIDTHS } from "../../ui/controls/layers.ts";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { type Appearance, AppearanceFields } from "./appearance-fields.tsx";

export const ProjectSettingsDialog = ({
  project,
  open,
  onClose,
}: {
  project: Project;
  open: boolean;
  onClose: () => void;
}) => {
  const { t } = useTranslation();
  return (
    <Dialog open={open} onOpenChange={(next) => !next && onClose()}>
      <DialogContent className="gap-5 p-5" style={{ maxWidth: DIALOG_WIDTHS.sm }} aria-describedby={undefined}>
        <DialogTitle>{t("projects.settings")}</DialogTitle>
        <AppearanceForm project={project} onClose={onClose} />
      </DialogContent>
    </Dialog>
  );
};

function AppearanceForm({ project, onClose }: { project: Project; onClose: () => void }) {
  const { t } = useTranslation();
  const [appearance, setAppearance] = useState<Appearance>({
    title: project.title,
    icon: project.icon,
    color: project.color,
  });
  const save = () => {
    useProjectStore.getState().updateProjectAppearance(project.id, appearance);
    onClose();
  };
  return (
    <>
      <AppearanceFields value={appearance} onChange={setAppearance} onSubmit={save} />
      <DialogFooter>
        <Button variant="outline" onClick={onClose}>
          {t("common.cancel")}
        </Button>
        <Button onClick={save}>{t("common.save")}</Button>
      </DialogFooter>
    </>
  );
}
