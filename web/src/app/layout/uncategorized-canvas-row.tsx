/*
 * Draws the sidebar row of a canvas that belongs to the home project: a link, a busy mark and a
 * menu to move or delete it. Both menu actions change the project store first and then put right
 * what depended on the old place, namely the address and the sidebar's idea of an open menu. The
 * canvas path holds the project id, so a move gives the canvas a new address.
 */
import { Ellipsis, Frame, Trash2 } from "lucide-react";
import { Link, useNavigate } from "react-router";
import { isAgentBusyOn, useAgentSessionsStore } from "../../agent/state/sessions-store.ts";
import { useAssetLibraryStore } from "../../generation/library/asset-library-store.ts";
import { HOME_PROJECT_ID } from "../../project/store/project-records.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import { cn } from "../../ui/controls/cn.ts";
import { confirm } from "../../ui/controls/confirm.tsx";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
  DropdownMenuTrigger,
} from "../../ui/controls/dropdown-menu.tsx";
import { IconButton } from "../../ui/controls/icon-button.tsx";
import { LoadingSpinner } from "../../ui/controls/loading-spinner.tsx";
import { notify } from "../../ui/controls/notify.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import type { TreeCanvas, TreeProject } from "./project-tree.ts";
import { canvasPath } from "./project-tree-row.tsx";
import { SIDEBAR_ROW } from "./sidebar-link.tsx";

export function UncategorizedCanvasRow({
  canvas,
  activePath,
  projects,
  onMenuOpenChange,
}: {
  canvas: TreeCanvas;
  activePath: string;
  /**
   * The possible targets of a move; with none, the submenu and its separator are left out.
   */
  projects: readonly TreeProject[];
  /**
   * The sidebar stays wide from a true until the matching false, so each opening has to be
   * followed by a report of closing.
   */
  onMenuOpenChange: (open: boolean) => void;
}) {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const isBusy = useAgentSessionsStore((state) => isAgentBusyOn(state, canvas.id));
  const path = canvasPath(HOME_PROJECT_ID, canvas.id);
  // The whole path is compared, project id included. The result marks the link, decides whether
  // navigation replaces the history entry, and tells a deletion whether the user has to be led
  // away.
  const current = activePath === path;
  // The page of an open canvas that is taken away goes there by itself: one step back is enough.
  const leave = (to: string) => void navigate(to, { replace: current });

  // The store is changed before the navigation, so that the canvas is already in its new project
  // when the page at that address looks for it. A move from home to project p1 turns
  // /canvas/<home>/c into /canvas/p1/c.
  const moveTo = (projectId: string) => {
    useProjectStore.getState().moveCanvasToProject(HOME_PROJECT_ID, canvas.id, projectId);
    // The menu goes with its row, and can't tell any more.
    onMenuOpenChange(false);
    // Runs for a canvas that is not on screen too, so a move always opens the canvas in its
    // project. If it was on screen, the entry with the old address is replaced, and Back does not
    // return to it.
    leave(canvasPath(projectId, canvas.id));
  };
  // Nothing is touched until the question is answered with yes. The images are cleaned up after
  // the deletion, when the canvas no longer refers to its pictures.
  const remove = async () => {
    const confirmed = await confirm({
      title: t("canvas.canvas.deleteConfirmTitle", { title: canvas.title }),
      description: t("canvas.canvas.deleteConfirmDescription"),
      confirmText: t("common.delete"),
      danger: true,
    });
    if (!confirmed) return;
    // Home may end up without canvases, hence allowLast.
    useProjectStore.getState().deleteCanvas(HOME_PROJECT_ID, canvas.id, { allowLast: true });
    useAssetLibraryStore.getState().cleanupImages();
    notify("success", t("canvas.canvas.deleted"));
    // Deleting a canvas that is not on screen leaves the user where they are.
    if (current) leave("/");
  };

  return (
    <li className="group relative">
      <Link
        to={path}
        aria-current={current ? "page" : undefined}
        className={cn(SIDEBAR_ROW, "group-focus-within:pr-8 group-hover:pr-8")}
      >
        {isBusy ? <LoadingSpinner /> : <Frame className="size-4 shrink-0 text-muted-foreground" aria-hidden />}
        <span className="truncate">{canvas.title || canvas.id}</span>
      </Link>
      <DropdownMenu modal={false} onOpenChange={onMenuOpenChange}>
        <DropdownMenuTrigger asChild>
          <IconButton
            icon={Ellipsis}
            size="sm"
            label={t("sidebar.rowActions")}
            className="absolute top-1 right-1 opacity-0 focus-visible:opacity-100 group-hover:opacity-100 data-[state=open]:opacity-100"
          />
        </DropdownMenuTrigger>
        <DropdownMenuContent className="w-44">
          {projects.length > 0 && (
            <>
              <DropdownMenuSub>
                <DropdownMenuSubTrigger>{t("sidebar.moveToProject")}</DropdownMenuSubTrigger>
                <DropdownMenuSubContent>
                  {projects.map((project) => (
                    <DropdownMenuItem key={project.id} onSelect={() => moveTo(project.id)}>
                      <span className="truncate">{project.title}</span>
                    </DropdownMenuItem>
                  ))}
                </DropdownMenuSubContent>
              </DropdownMenuSub>
              <DropdownMenuSeparator />
            </>
          )}
          <DropdownMenuItem variant="destructive" onSelect={() => void remove()}>
            <Trash2 aria-hidden />
            {t("common.delete")}
          </DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
    </li>
  );
}
