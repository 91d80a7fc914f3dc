/*
 * Lists the projects and, below them, the canvases that belong to none, which the store keeps in a
 * special home project. The mode query in the address can take over: while a new or recent project
 * is being opened, only a waiting line is drawn and the hook replaces the address. Otherwise the
 * page goes from loading to an error, an empty state or the lists, and the query is passed on to
 * canvases opened from here.
 */
import { FolderOpen, Plus } from "lucide-react";
import { useState } from "react";
import { useNavigate } from "react-router";
import { HOME_PROJECT_ID } from "../../project/store/project-records.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import { Button } from "../../ui/controls/button.tsx";
import { EmptyState } from "../../ui/controls/empty-state.tsx";
import { InlineNotice } from "../../ui/controls/inline-notice.tsx";
import { LoadingSpinner } from "../../ui/controls/loading-spinner.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { CreateProjectDialog } from "./create-project-dialog.tsx";
import { LooseCanvases } from "./loose-canvases.tsx";
import { PageHeader } from "./page-header.tsx";
import { ProjectCard } from "./project-card.tsx";
import { ProjectDeleteDialog } from "./project-delete-dialog.tsx";
import { useModeQuery } from "./use-mode-query.ts";

const Waiting = ({ text }: { text: string }) => (
  <div role="status" className="flex min-h-60 items-center justify-center gap-2 text-muted-foreground text-sm">
    <LoadingSpinner />
    {text}
  </div>
);

export function ProjectsPage() {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const { hydrated, hydrationStatus, projects } = useProjectStore();
  const { opening, carried } = useModeQuery();
  const [creating, setCreating] = useState(false);
  // The home project is only a container, so it gets no card and doesn't count when the page
  // decides whether there are projects.
  const shown = projects.filter(({ id }) => id !== HOME_PROJECT_ID);
  const home = projects.find(({ id }) => id === HOME_PROJECT_ID);

  // `opening` is false until the store is hydrated, so the loading text comes first and this one
  // follows. The return stands after the hooks, which React needs to be called in the same order
  // on each render.
  if (opening) return <Waiting text={t("canvas.opening")} />;

  // The new project comes with a canvas, and that canvas is opened, not the project page. With
  // `?mode=choose` in the address the target is `/canvas/<project>/<canvas>?mode=choose`; without
  // a known mode nothing is appended.
  const create = (title: string, icon: string, color: string) => {
    const { projectId, canvasId } = useProjectStore.getState().createProject(title, { icon, color });
    void navigate(`/canvas/${projectId}/${canvasId}${carried}`);
  };
  // One element, placed in the header and again in the empty state, so both are disabled alike
  // until the saved projects are loaded.
  const createButton = (
    <Button disabled={!hydrated} onClick={() => setCreating(true)}>
      <Plus aria-hidden />
      {t("projects.create")}
    </Button>
  );

  // The empty state needs four things at once: loaded data, no loading error, no project to show
  // and no loose canvas. `!home?.canvases.length` holds when the home project is absent and when
  // it has 0 canvases, but not when it has 2.
  return (
    <div className="mx-auto flex min-h-full max-w-280 flex-col gap-8 px-8 py-10">
      <PageHeader title={t("projects.title")} description={t("projects.subtitle")} actions={createButton} />
      {!hydrated && <Waiting text={t("canvas.loading")} />}
      {hydrationStatus === "error" && <InlineNotice kind="error">{t("composer.errors.notReady")}</InlineNotice>}
      {hydrated && hydrationStatus !== "error" && shown.length === 0 && !home?.canvases.length && (
        <EmptyState
          icon={FolderOpen}
          title={t("projects.emptyTitle")}
          description={t("projects.emptyDescription")}
          action={<div className="mt-3">{createButton}</div>}
          className="flex-1"
        />
      )}
      {shown.length > 0 && (
        <ul className="grid grid-cols-1 gap-5 sm:grid-cols-2 xl:grid-cols-3">
          {shown.map((project) => (
            <li key={project.id}>
              <ProjectCard project={project} />
            </li>
          ))}
        </ul>
      )}
      {home && home.canvases.length > 0 && <LooseCanvases canvases={home.canvases} query={carried} />}
      <CreateProjectDialog open={creating} onClose={() => setCreating(false)} onCreate={create} />
      <ProjectDeleteDialog />
    </div>
  );
}
