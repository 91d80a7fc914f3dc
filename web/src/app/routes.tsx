/*
 * Maps addresses to pages and picks the kind of router for desktop or web. The home page is loaded
 * with the program, the others on first use. AppLayout wraps every route but the catch-all. Canvas
 * and project routes do some work before they show a page: one looks up its project, the other
 * opens the agent panel on request.
 */
import { lazy, Suspense, useEffect, useState } from "react";
import {
  createBrowserRouter,
  createHashRouter,
  Navigate,
  Outlet,
  type RouteObject,
  useParams,
  useSearchParams,
} from "react-router";
import { AgentToggle } from "../agent/panel/agent-toggle.tsx";
import { useAgentPanelStore } from "../agent/state/panel-store.ts";
import { HomePage } from "../pages/home/home-page.tsx";
import { hasMode } from "../pages/projects/use-mode-query.ts";
import { findProjectById } from "../project/store/project-records.ts";
import { useProjectStore } from "../project/store/project-store.ts";
import { useTranslation } from "../ui/i18n/runtime.ts";
import { HAS_DESKTOP_BRIDGE } from "../ui/shared/bridge.ts";
import { CanvasPagePlaceholder } from "../ui/shared/canvas-page-placeholder.tsx";
import { AppLayout } from "./layout/app-layout.tsx";
import { ErrorPage } from "./layout/error-page.tsx";
import { NotFoundPage } from "./layout/not-found-page.tsx";

/**
 * lazy wants a module with a default export, so the named one is wrapped. The same holds for the
 * pages below.
 */
const CanvasPage = lazy(async () => ({ default: (await import("../canvas/page/canvas-page.tsx")).CanvasPage }));
const SkillsPage = lazy(async () => ({ default: (await import("../pages/skills/skills-page.tsx")).SkillsPage }));
const ProjectPage = lazy(async () => ({ default: (await import("../pages/projects/project-page.tsx")).ProjectPage }));
const ProjectsPage = lazy(async () => ({
  default: (await import("../pages/projects/projects-page.tsx")).ProjectsPage,
}));
/** The gallery of controls; the condition keeps it out of the build. */
const KitPage = import.meta.env.DEV
  ? lazy(async () => ({ default: (await import("./kit-page/kit-page.tsx")).KitPage }))
  : null;

function ProjectRoute() {
  const { t } = useTranslation();
  const { projectId = "" } = useParams();
  const project = useProjectStore((state) => findProjectById(state.projects, projectId));
  // The key remounts the page when the id changes, so that no state of one project shows up in the
  // next.
  if (project) return <ProjectPage key={project.id} project={project} />;
  return (
    <div className="flex h-full items-center justify-center text-muted-foreground text-sm">
      {t("projects.notFound")}
    </div>
  );
}

/** Paints the placeholder first, so that a heavy canvas never holds the page back. */
function CanvasRoute() {
  const [ready, setReady] = useState(false);
  // Effects run after the first commit, so the first render always gives the placeholder and the
  // canvas is asked for in the second.
  useEffect(() => setReady(true), []);
  const [query, setQuery] = useSearchParams();
  useEffect(() => {
    // Also ends the cycle: removing the mode changes the query, which runs this effect once more.
    if (!hasMode(query)) return;
    useAgentPanelStore.getState().setOpen(true);
    // It is asked for once: who closes the panel, goes on and comes back finds it closed.
    const rest = new URLSearchParams(query);
    // Works on a copy and takes out this one entry, so that other parameters survive.
    rest.delete("mode");
    // Replaces the history entry, or Back would lead to the address with the mode and open the
    // panel again.
    setQuery(rest, { replace: true });
  }, [query, setQuery]);
  if (!ready) return <CanvasPagePlaceholder />;
  return (
    <Suspense fallback={<CanvasPagePlaceholder />}>
      <CanvasPage controls={<AgentToggle />} />
    </Suspense>
  );
}

/**
 * An address without a canvas id, such as /canvas/p1, leads to /projects/p1 and leaves no entry of
 * its own in the history.
 */
const CanvasProjectRedirect = () => <Navigate to={`/projects/${useParams().projectId}`} replace />;

/**
 * The inner Suspense sits around the outlet, so the layout stays on screen while the code of a
 * page loads. The canvas route stands outside it because it brings its own fallback.
 */
const routes: RouteObject[] = [
  {
    element: <AppLayout />,
    errorElement: <ErrorPage />,
    children: [
      { path: "/", element: <HomePage /> },
      {
        element: (
          <Suspense>
            <Outlet />
          </Suspense>
        ),
        children: [
          { path: "/skills", element: <SkillsPage /> },
          { path: "/projects", element: <ProjectsPage /> },
          { path: "/projects/:projectId", element: <ProjectRoute /> },
        ],
      },
      { path: "/canvas/:projectId/:canvasId", element: <CanvasRoute /> },
      { path: "/canvas/:projectId", element: <CanvasProjectRedirect /> },
      ...(KitPage ? [{ path: "/kit", element: <KitPage /> }] : []),
    ],
  },
  { path: "*", element: <NotFoundPage /> },
];

/** In the desktop program the route lives in the fragment of the address, on a web site in its path. */
export const createAppRouter = () => (HAS_DESKTOP_BRIDGE ? createHashRouter(routes) : createBrowserRouter(routes));
