/*
 * Asks for a new project's name, icon and colour and passes them to the caller, without creating
 * anything itself. The form inside the dialog holds the draft, and both Enter in the name field
 * and the confirm button go through `submit`.
 */
import { useState } from "react";
import { DEFAULT_PROJECT_COLOR, DEFAULT_PROJECT_ICON } from "../../project/store/project-records.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import { Button } from "../../ui/controls/button.tsx";
import { Dialog, DialogContent, DialogFooter, DialogTitle } from "../../ui/controls/dialog.tsx";
import { DIALOG_WIDTHS } from "../../ui/controls/layers.ts";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { type Appearance, AppearanceFields } from "./appearance-fields.tsx";

interface CreateProjectDialogProps {
  open: boolean;
  onClose: () => void;
  /** The caller closes the dialog or leaves the page. */
  onCreate: (title: string, icon: string, color: string) => void;
}

export const CreateProjectDialog = ({ open, onClose, onCreate }: CreateProjectDialogProps) => {
  const { t } = useTranslation();
  return (
    <Dialog open={open} onOpenChange={(next) => !next && onClose()}>
      <DialogContent className="gap-5 p-5" style={{ maxWidth: DIALOG_WIDTHS.sm }} aria-describedby={undefined}>
        <DialogTitle>{t("projects.create")}</DialogTitle>
        {/* Mounted with each opening, so that it always starts afresh. */}
        <CreateProjectForm onClose={onClose} onCreate={onCreate} />
      </DialogContent>
    </Dialog>
  );
};

/**
 * Separate from the dialog so that its state lives only as long as the dialog's content.
 */
function CreateProjectForm({ onClose, onCreate }: Omit<CreateProjectDialogProps, "open">) {
  const { t } = useTranslation();
  // The number for the suggested name: with three projects in the store it is 4.
  const count = useProjectStore((state) => state.projects.length) + 1;
  // Fixed at mount, so the suggestion stays the same if the number of projects changes while the
  // form is open.
  const [defaultTitle] = useState(() => t("canvas.defaultTitle", { count }));
  const [appearance, setAppearance] = useState<Appearance>({
    title: defaultTitle,
    icon: DEFAULT_PROJECT_ICON,
    color: DEFAULT_PROJECT_COLOR,
  });
  // A title of nothing but spaces trims to an empty string and falls back to the suggested name,
  // so `onCreate` doesn't get a blank one from an emptied field.
  const submit = () => onCreate(appearance.title.trim() || defaultTitle, appearance.icon, appearance.color);
  return (
    <>
      <AppearanceFields value={appearance} onChange={setAppearance} onSubmit={submit} />
      <DialogFooter>
        <Button variant="outline" onClick={onClose}>
          {t("common.cancel")}
        </Button>
        <Button onClick={submit}>{t("projects.confirm")}</Button>
      </DialogFooter>
    </>
  );
}
