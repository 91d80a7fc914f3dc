/*
 * Shows the folder of the project to which a canvas belongs, and lets the user copy its path or
 * choose another. A change goes from the folder picker to the host, which does the moving, and
 * only then into the project store, from which the menu reads the path again.
 */
import { ChevronDown, Copy, FolderInput, FolderOpen } from "lucide-react";
import { useState } from "react";
import { recordedWorkspace } from "../../project/media/project-folders.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import { buttonClass } from "../../ui/controls/button.tsx";
import { cn } from "../../ui/controls/cn.ts";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from "../../ui/controls/dropdown-menu.tsx";
import { notify } from "../../ui/controls/notify.tsx";
import { translate, useTranslation } from "../../ui/i18n/runtime.ts";
import { copyText } from "../../ui/shared/copy-text.ts";

/**
 * Shared by the loading, success and failure notices of a move.
 */
const NOTICE = { key: "workspace-relocate" };

/** Moves the files of a project into a folder that the user chooses. One without a folder just takes it. */
async function changeFolder(projectId: string): Promise<void> {
  const bridge = window.lumavane;
  const targetPath = await bridge?.skills.pickFolder();
  // It may have got its first folder, and files in it, while the user was choosing.
  const sourcePath = recordedWorkspace(projectId);
  // Nothing happens without the desktop bridge, when no folder was chosen, or when the choice is
  // the folder already recorded.
  if (!bridge || !targetPath || targetPath === sourcePath) return;
  const { setProjectWorkspacePath } = useProjectStore.getState();
  // An empty error gives way to the general message. relocate returns an empty one when it was
  // rejected with something that isn't an Error.
  const tellFailure = (error: string) =>
    notify("error", error || translate("agent.workspace.relocateFailed"), { ...NOTICE, duration: 6 });
  // Turns a rejection into a reply with ok false, so that both uses below have one kind of failure
  // to handle.
  const relocate = (from: string) =>
    bridge.projectAssets
      .relocateWorkspace({ projectId, sourcePath: from, targetPath })
      .catch((error) => ({ ok: false as const, error: error instanceof Error ? error.message : "" }));
  // Without a recorded folder, source and target are the same path, as in "/a" to "/a". This only
  // asks whether the folder may be taken, so no progress or success is announced.
  if (!sourcePath) {
    // Another project's folder would take none of this one's files, and couldn't be left again: the host looks.
    const reply = await relocate(targetPath);
    return reply.ok ? setProjectWorkspacePath(projectId, reply.path) : tellFailure(reply.error);
  }
  notify("loading", translate("agent.workspace.relocating"), { ...NOTICE, duration: 0 });
  const reply = await relocate(sourcePath);
  if (!reply.ok) return tellFailure(reply.error);
  // Records the path from the reply, not the chosen one, and only after success: a failed move
  // leaves the recorded folder as it was.
  setProjectWorkspacePath(projectId, reply.path);
  notify("success", translate("agent.workspace.relocated", { path: reply.path }), { ...NOTICE, duration: 6 });
}

/** The folder in which the agent works. */
export function WorkspaceMenu({ canvasId }: { canvasId: string }) {
  const { t } = useTranslation();
  const projectId = useProjectStore((state) => state.findCanvas(canvasId)?.project.id);
  const path = useProjectStore((state) => state.findCanvas(canvasId)?.project.workspacePath);
  const [isMoving, setIsMoving] = useState(false);
  // Has to stay below the hooks, which React needs in the same order at every render.
  if (!projectId) return null;
  const copy = (text: string) =>
    copyText(text, t("agent.workspace.copied")).catch(() => notify("error", t("agent.workspace.copyFailed")));
  const move = async () => {
    setIsMoving(true);
    // The item stays disabled while the picker is open too, and finally enables it again however
    // the change ends.
    await changeFolder(projectId).finally(() => setIsMoving(false));
  };
  // The trigger shows the last part of the path that isn't empty, for either kind of slash:
  // "/work/fox/" splits into "", "work", "fox" and "", which gives "fox".
  return (
    <DropdownMenu modal={false}>
      <DropdownMenuTrigger
        title={path ? t("agent.workspace.tooltipProjectSet", { path }) : t("agent.workspace.tooltipProjectUnset")}
        className={cn(buttonClass("ghost", "sm"), "min-w-0 shrink px-1.5 text-muted-foreground text-xs")}
      >
        <FolderOpen className="size-3.5" aria-hidden />
        <span className="max-w-48 truncate">
          {path?.split(/[\\/]/).findLast(Boolean) ?? t("agent.workspace.label")}
        </span>
        <ChevronDown className="size-3 opacity-60" aria-hidden />
      </DropdownMenuTrigger>
      <DropdownMenuContent className="w-52">
        {path && (
          <DropdownMenuItem onSelect={() => void copy(path)}>
            <Copy aria-hidden />
            {t("agent.workspace.copyPath")}
          </DropdownMenuItem>
        )}
        <DropdownMenuItem disabled={isMoving} onSelect={() => void move()}>
          <FolderInput aria-hidden />
          {t("agent.workspace.changeDirectory")}
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
