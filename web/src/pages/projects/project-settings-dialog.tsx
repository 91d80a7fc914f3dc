/*
 * Edits one project in a dialog with two tabs: its appearance, kept as a draft until saved, and
 * its memory, which has an editor of its own. The outer component holds a ref to that editor's
 * guard, and both closing the dialog and switching tabs go through it, so the editor can hold them
 * back. When no editor is mounted the ref is null and the action runs at once.
 */
import { type Ref, useRef, useState } from "react";
import { useProjectStore } from "../../project/store/project-store.ts";
import type { Project } from "../../types/canvas.ts";
import { Button } from "../../ui/controls/button.tsx";
import { Dialog, DialogContent, DialogFooter, DialogTitle, focusDialog } from "../../ui/controls/dialog.tsx";
import { DIALOG_WIDTHS } from "../../ui/controls/layers.ts";
import { Tabs, TabsContent, TabsList, TabsTrigger } from "../../ui/controls/tabs.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { MemoryEditor, type MemoryGuard } from "../memory/memory-editor.tsx";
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
  const memory = useRef<MemoryGuard>(null);
  /** Everything that takes the memory out of sight asks for its unsaved text first. */
  const leaveMemory = (go: () => void) => (memory.current ? memory.current.leave(go) : go());
  // Used for the dialog's own dismissal as well as for the buttons inside, so both ways out pass
  // the guard.
  const close = () => leaveMemory(onClose);
  return (
    <Dialog open={open} onOpenChange={(next) => !next && close()}>
      <DialogContent
        className="gap-3 p-5"
        style={{ maxWidth: DIALOG_WIDTHS.sm }}
        aria-describedby={undefined}
        onOpenAutoFocus={focusDialog}
      >
        <DialogTitle>{t("projects.settings")}</DialogTitle>
        <ProjectSettings project={project} memory={memory} leaveMemory={leaveMemory} onClose={close} />
      </DialogContent>
    </Dialog>
  );
};

/**
 * The ref is handed through to the memory editor, which fills it, while the guard function comes
 * from the dialog. `onClose` is the guarded version here, not the one the page passed in.
 */
function ProjectSettings({
  project,
  memory,
  leaveMemory,
  onClose,
}: {
  project: Project;
  memory: Ref<MemoryGuard>;
  leaveMemory: (go: () => void) => void;
  onClose: () => void;
}) {
  const { t } = useTranslation();
  const [tab, setTab] = useState("appearance");
  // A copy taken when this component mounts: edits don't reach the store before `save`, and a
  // later change of the project doesn't overwrite the draft.
  const [appearance, setAppearance] = useState<Appearance>({
    title: project.title,
    icon: project.icon,
    color: project.color,
  });
  // Runs on the save button and when the fields are submitted. The store is written first, so the
  // new look is kept even if the guard holds the dialog open.
  const save = () => {
    useProjectStore.getState().updateProjectAppearance(project.id, appearance);
    onClose();
  };
  // The tab is controlled, so a click doesn't switch it by itself: `setTab` waits inside the
  // callback until the guard lets it run, and until then the old tab stays in view.
  return (
    <Tabs value={tab} onValueChange={(next) => leaveMemory(() => setTab(next))}>
      <TabsList>
        <TabsTrigger value="appearance">{t("projects.settingsTabAppearance")}</TabsTrigger>
        <TabsTrigger value="memory">{t("agent.memory.project")}</TabsTrigger>
      </TabsList>
      <TabsContent value="appearance" className="flex flex-col gap-5">
        <AppearanceFields value={appearance} onChange={setAppearance} onSubmit={save} />
        <DialogFooter>
          <Button variant="outline" onClick={onClose}>
            {t("common.cancel")}
          </Button>
          <Button onClick={save}>{t("common.save")}</Button>
        </DialogFooter>
      </TabsContent>
      <TabsContent value="memory">
        <MemoryEditor project={project} ref={memory} />
      </TabsContent>
    </Tabs>
  );
}
