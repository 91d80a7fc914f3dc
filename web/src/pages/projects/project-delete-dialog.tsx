/*
 * Draws the confirmation for deleting projects, driven by a list of ids in a shared store: it is
 * open as long as that list isn't empty. Confirming deletes the projects, cleans up images, tells
 * the page that mounted it and empties the list; cancelling only empties the list. A filled list
 * shows nothing unless this component is mounted somewhere on the page.
 */
import { useAssetLibraryStore } from "../../generation/library/asset-library-store.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import { Button } from "../../ui/controls/button.tsx";
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogTitle } from "../../ui/controls/dialog.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { useProjectListUiStore } from "../../ui/shared/project-list-store.ts";

/** Asks before the projects named in the shared list state are deleted. */
export function ProjectDeleteDialog({ onDeleted }: { onDeleted?: (ids: readonly string[]) => void }) {
  const { t } = useTranslation();
  const { deleteProjectIds: ids, setDeleteProjectIds } = useProjectListUiStore();
  // An empty list is the closed state, so no separate open flag can disagree with it.
  const close = () => setDeleteProjectIds([]);
  const remove = () => {
    useProjectStore.getState().deleteProjects(ids);
    // Comes after the deletion, so the cleanup starts once the projects have been taken out of
    // their store.
    useAssetLibraryStore.getState().cleanupImages();
    // `ids` is the array of this render, so the receiver can still check which projects went
    // although the shared list is emptied next.
    onDeleted?.(ids);
    close();
  };
  return (
    <Dialog open={ids.length > 0} onOpenChange={(open) => !open && close()}>
      <DialogContent role="alertdialog" showCloseButton={false} className="gap-2 p-5 sm:max-w-[420px]">
        <DialogTitle>{t("canvas.project.deleteTitle", { count: ids.length })}</DialogTitle>
        <DialogDescription>{t("canvas.project.deleteDescription", { count: ids.length })}</DialogDescription>
        <DialogFooter className="mt-3">
          <Button variant="outline" onClick={close}>
            {t("common.cancel")}
          </Button>
          <Button variant="destructive" onClick={remove}>
            {t("common.delete")}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
