import { ChevronRight, Plus } from "lucide-react";
import { useEffect, useState } from "react";
import { Link, matchPath, useNavigate } from "react-router";
import { useProjectStore } from "../../canvas/store/project-store.ts";
import { useTranslation } from "../i18n/runtime.ts";
import { ProjectIcon } from "../shared/project-icon.tsx";
import { cn } from "../ui/cn.ts";
import { IconButton } from "../ui/icon-button.tsx";
import type { TreeProject } from "./project-tree.ts";
import { SIDEBAR_ROW } from "./sidebar-link.tsx";

export const canvasPath = (projectId: string, canvasId: string) => `/canvas/${projectId}/${canvasId}`;

export function ProjectTreeRow({ project, activePath }: { project: TreeProject; activePath: string }) {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const onProject = activePath === `/projects/${project.id}`;
  const inProject = onProject || matchPath("/canvas/:projectId/:canvasId", activePath)?.params.projectId === project.id;
  const [open, setOpen] = useState(inProject);
  useEffect(() => {
    if (inProject) setOpen(true);
  }, [inProject]);

  const addCanvas = () => {
    const canvasId = useProjectStore.getState().createCanvas(project.id);
    if (canvasId) void navigate(canvasPath(project.id, canvasId));
  };

  return (
    <li>
      <div className="group relative">
        <button
          type="button"
          aria-expanded={open}
          aria-current={onProject ? "page" : undefined}
          onClick={() => setOpen(!open)}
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
          {project.canvases.map((canvas) => {
            const path = canvasPath(project.id, canvas.id);
            return (
              <li key={canvas.id}>
                <Link
                  to={path}
                  aria-current={activePath === path ? "page" : undefined}
                  className={cn(SIDEBAR_ROW, "h-7")}
                >
                  <span className="truncate">{canvas.title || canvas.id}</span>
                </Link>
              </li>
            );
          })}
        </ul>
      )}
    </li>
  );
}
