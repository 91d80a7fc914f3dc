/*
 * Shows one project with its canvases as cards, newest update first, and lets the user add a
 * canvas, change the project's settings or delete it. The project comes in as a prop, while
 * changes go straight to the project store, so the parent has to pass the updated project down
 * again. Deletion takes a detour: the menu puts the project's id into the shared list state, the
 * delete dialog at the bottom reacts to it, and its callback leaves for the project list.
 */
import { ArrowLeft, Ellipsis, Plus, Settings2, Trash2 } from "lucide-react";
import { useState } from "react";
import { useNavigate } from "react-router";
import { compareByUpdatedAt } from "../../project/store/project-records.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import type { Project } from "../../types/canvas.ts";
import { Button } from "../../ui/controls/button.tsx";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from "../../ui/controls/dropdown-menu.tsx";
import { IconButton } from "../../ui/controls/icon-button.tsx";
import { Input } from "../../ui/controls/input.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { ProjectIcon } from "../../ui/shared/project-icon.tsx";
import { useProjectListUiStore } from "../../ui/shared/project-list-store.ts";
import { CanvasCard } from "./canvas-card.tsx";
import { ProjectDeleteDialog } from "./project-delete-dialog.tsx";
import { ProjectSettingsDialog } from "./project-settings-dialog.tsx";

export function ProjectPage({ project }: { project: Project }) {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const [name, setName] = useState("");
  // Holds one canvas id, not a flag for each card, so starting to rename a second canvas ends the
  // renaming state of the first.
  const [renamingId, setRenamingId] = useState<string | null>(null);
  const [settingsOpen, setSettingsOpen] = useState(false);

  const createCanvas = () => {
    // Blank input counts as no name: "  Draft " becomes "Draft", while "   " trims to an empty
    // string and falls through to the translated untitled name.
    const title = name.trim() || t("canvas.canvas.untitled");
    const canvasId = useProjectStore.getState().createCanvas(project.id, title);
    // Without an id there is no canvas to open, so the page stays where it is and keeps the typed
    // name for another try.
    if (!canvasId) return;
    setName("");
    void navigate(`/canvas/${project.id}/${canvasId}`);
  };

  // Enter creates a canvas only outside an input method's composition, because there the key
  // confirms the characters being composed. `toSorted` returns a new array, which leaves the order
  // held by the store untouched. With one canvas `isLast` is true, with two it is false for both
  // cards. The dialog's callback checks that this project is among the deleted ones before it
  // leaves the page.
  return (
    <div className="mx-auto flex min-h-full max-w-280 flex-col gap-8 px-8 py-10">
      <header className="flex flex-wrap items-center gap-x-3 gap-y-4">
        <IconButton icon={ArrowLeft} size="lg" label={t("common.back")} onClick={() => void navigate("/projects")} />
        <ProjectIcon icon={project.icon} color={project.color} size={40} />
        <h1 className="min-w-40 flex-1 truncate font-semibold text-2xl tracking-tight">{project.title}</h1>
        <div className="flex items-center gap-2">
          <Input
            aria-label={t("canvas.canvas.newName")}
            placeholder={t("canvas.canvas.newName")}
            value={name}
            onChange={(event) => setName(event.target.value)}
            onKeyDown={(event) => event.key === "Enter" && !event.nativeEvent.isComposing && createCanvas()}
            className="w-48"
          />
          <Button onClick={createCanvas}>
            <Plus aria-hidden />
            {t("canvas.canvas.create")}
          </Button>
          <DropdownMenu>
            <DropdownMenuTrigger asChild>
              <IconButton icon={Ellipsis} size="lg" label={t("projects.more")} />
            </DropdownMenuTrigger>
            <DropdownMenuContent align="end" className="w-44">
              <DropdownMenuItem onSelect={() => setSettingsOpen(true)}>
                <Settings2 aria-hidden />
                {t("projects.settings")}
              </DropdownMenuItem>
              <DropdownMenuItem
                variant="destructive"
                onSelect={() => useProjectListUiStore.getState().setDeleteProjectIds([project.id])}
              >
                <Trash2 aria-hidden />
                {t("projects.delete")}
              </DropdownMenuItem>
            </DropdownMenuContent>
          </DropdownMenu>
        </div>
      </header>
      <ul className="grid grid-cols-1 gap-4 lg:grid-cols-2">
        {project.canvases.toSorted(compareByUpdatedAt).map((canvas) => (
          <li key={canvas.id}>
            <CanvasCard
              projectId={project.id}
              canvas={canvas}
              isLast={project.canvases.length <= 1}
              renaming={renamingId === canvas.id}
              onRename={setRenamingId}
            />
          </li>
        ))}
      </ul>
      <ProjectSettingsDialog project={project} open={settingsOpen} onClose={() => setSettingsOpen(false)} />
      <ProjectDeleteDialog onDeleted={(ids) => ids.includes(project.id) && void navigate("/projects")} />
    </div>
  );
}
