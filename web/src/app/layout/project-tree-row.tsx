/*
 * Draws one project of the sidebar tree with a button that unfolds it, a button that adds a
 * canvas, and links to its canvases. Whether it is open is decided by the parent; the row just
 * reports clicks with the project's id. The current entry is found by comparing the active path
 * with the path that each row stands for.
 */
import { ChevronRight, Plus } from "lucide-react";
import { Link, useNavigate } from "react-router";
import { isAgentBusyOn, useAgentSessionsStore } from "../../agent/state/sessions-store.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import { cn } from "../../ui/controls/cn.ts";
import { IconButton } from "../../ui/controls/icon-button.tsx";
import { LoadingSpinner } from "../../ui/controls/loading-spinner.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { ProjectIcon } from "../../ui/shared/project-icon.tsx";
import type { TreeCanvas, TreeProject } from "./project-tree.ts";
import { SIDEBAR_ROW } from "./sidebar-link.tsx";

/**
 * Must match the route pattern "/canvas/:projectId/:canvasId" that AppLayout reads: "p1" and "c2"
 * give "/canvas/p1/c2". Links, navigation and the check for the current canvas all use it, so they
 * can't drift apart.
 */
export const canvasPath = (projectId: string, canvasId: string) => `/canvas/${projectId}/${canvasId}`;

export function ProjectTreeRow({
  project,
  activePath,
  open,
  onToggle,
}: {
  project: TreeProject;
  activePath: string;
  open: boolean;
  onToggle: (projectId: string) => void;
}) {
  const { t } = useTranslation();
  const navigate = useNavigate();

  // Reads the store at the moment of the click, so the row needs no subscription. If createCanvas
  // gives back no id, the page stays where it is.
  const addCanvas = () => {
    const canvasId = useProjectStore.getState().createCanvas(project.id);
    if (canvasId) void navigate(canvasPath(project.id, canvasId));
  };

  // The add button is a sibling of the toggle, as a button may not contain another. It lies over
  // the row's right end, so the row gains padding on hover and on focus to keep the title clear of
  // it.
  return (
    <li>
      <div className="group relative">
        <button
          type="button"
          aria-expanded={open}
          aria-current={activePath === `/projects/${project.id}` ? "page" : undefined}
          onClick={() => onToggle(project.id)}
          className={cn(SIDEBAR_ROW, "group-focus-within:pr-8 group-hover:pr-8")}
        >
          <ProjectIcon icon={project.icon} color={project.color} size={18} />
          <span className="truncate">{project.title}</span>
          <ChevronRight
            className={cn("size-3 shrink-0 text-muted-foreground transition-transform", open && "rotate-90")}
            aria-hidden
          />
        </button>
        <IconButton
          icon={Plus}
          size="sm"
          label={t("sidebar.addCanvas")}
          onClick={addCanvas}
          className="absolute top-1 right-1 opacity-0 focus-visible:opacity-100 group-hover:opacity-100"
        />
      </div>
      {open && (
        <ul className="ml-4 border-border border-l py-0.5 pl-2">
          {project.canvases.map((canvas) => (
            <CanvasLink
              key={canvas.id}
              canvas={canvas}
              path={canvasPath(project.id, canvas.id)}
              activePath={activePath}
            />
          ))}
        </ul>
      )}
    </li>
  );
}

/**
 * A component of its own, because the busy state is read with a hook and hooks can't be called
 * inside the map over the canvases.
 */
function CanvasLink({ canvas, path, activePath }: { canvas: TreeCanvas; path: string; activePath: string }) {
  // The selector asks about this canvas alone, so a link isn't redrawn when its result stays the
  // same.
  const isBusy = useAgentSessionsStore((state) => isAgentBusyOn(state, canvas.id));
  // A canvas without a title shows its id, so that the link is never left blank.
  return (
    <li>
      <Link to={path} aria-current={activePath === path ? "page" : undefined} className={cn(SIDEBAR_ROW, "h-7")}>
        {isBusy && <LoadingSpinner className="size-3.5" />}
        <span className="truncate">{canvas.title || canvas.id}</span>
      </Link>
    </li>
  );
}
