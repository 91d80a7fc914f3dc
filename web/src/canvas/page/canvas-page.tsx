/*
 * Shows the canvas that the route names, in three layers. The outer one waits for the stored
 * projects and redirects if this project has no such canvas. The middle one opens a session and
 * closes it on leaving, and the inner one draws the surface and ties keys, scripts and the moving
 * of old media to the open canvas. Parts beneath reach that canvas through the context.
 */
import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from "react";
import { Navigate, useParams } from "react-router";
import { HOME_PROJECT_ID } from "../../project/store/project-records.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import { CanvasPagePlaceholder } from "../../ui/shared/canvas-page-placeholder.tsx";
import { moveOldMediaSoon } from "../migrations/when-idle.ts";
import { showModels } from "../nodes/model3d/show-models.ts";
import { NodeFrame } from "../nodes/node-frame.tsx";
import { importFilesIntoNode } from "../open/actions/import-into-node.ts";
import { CanvasContext, useCanvasState } from "../open/canvas-context.ts";
import { type CanvasSession, openSession } from "../open/canvas-session.ts";
import { ResourcesSide, useRoomForResources } from "../resources/resources-side.tsx";
import { ResourcesToggle } from "../resources/resources-toggle.tsx";
import { openScriptsOn, showScripts } from "../script/script-node-type.ts";
import { EmptyCanvasHint, ReferenceBanner } from "../surface/canvas-notices.tsx";
import { CanvasSurface } from "../surface/canvas-surface.tsx";
import { Minimap } from "../surface/minimap.tsx";
import { TopControls } from "../surface/top-controls.tsx";
import { NodeControls } from "./node-controls.tsx";
import { listenToKeys } from "./shortcuts.ts";
import "./provided-editors.ts";

showScripts();
showModels();

/** Where the user goes whose canvas was taken away while it was shown. */
function afterCanvas(projectId: string, canvasId: string, newProjectId: string | undefined): string {
  // A canvas that was moved is followed: if c now lies in project b, the user lands on
  // /canvas/b/c.
  if (newProjectId) return `/canvas/${newProjectId}/${canvasId}`;
  return projectId === HOME_PROJECT_ID ? "/" : "/projects";
}

interface CanvasPageProps {
  /** More controls for the bar at the top right. */
  controls?: ReactNode;
}

/** The page of one canvas. An unknown one leads back to the projects. */
export function CanvasPage({ controls }: CanvasPageProps) {
  const { projectId = "", canvasId = "" } = useParams();
  const hydrated = useProjectStore((state) => state.hydrated);
  const storedIn = useProjectStore((state) => state.findCanvas(canvasId)?.project.id);
  // A canvas that lies in another project counts as missing here too.
  const exists = storedIn === projectId;
  const place = `${projectId}/${canvasId}`;
  // Holds the last place that was really shown. When the canvas disappears the effect leaves this
  // value alone, so it tells a canvas taken away from an address that never led to one. It is a
  // ref because changing it needs no render.
  const shown = useRef("");
  useEffect(() => {
    if (exists) shown.current = place;
  }, [exists, place]);
  if (!hydrated) return <CanvasPagePlaceholder />;
  if (!exists) {
    return <Navigate to={shown.current === place ? afterCanvas(projectId, canvasId, storedIn) : "/projects"} replace />;
  }
  // The key gives another canvas a fresh component, so the session of the previous one is never
  // drawn under the new id.
  return <StoredCanvas key={canvasId} projectId={projectId} canvasId={canvasId} controls={controls} />;
}

function StoredCanvas({ projectId, canvasId, controls }: { projectId: string; canvasId: string } & CanvasPageProps) {
  const [session, setSession] = useState<CanvasSession | null>(null);
  // As a layout effect it sets the session before the browser paints, so the placeholder needn't
  // flash. The cleanup closes the session that this very run opened, which matters when effects
  // run twice or the ids change.
  useLayoutEffect(() => {
    const opened = openSession(projectId, canvasId);
    setSession(opened);
    return () => opened?.close();
  }, [projectId, canvasId]);
  if (!session) return <CanvasPagePlaceholder />;
  return (
    <CanvasContext value={session.canvas}>
      <CanvasSection session={session} controls={controls} />
    </CanvasContext>
  );
}

function CanvasSection({ session, controls }: { session: CanvasSession } & CanvasPageProps) {
  const { canvas } = session;
  const minimapOpen = useCanvasState((state) => state.minimapOpen);
  useLayoutEffect(() => listenToKeys(canvas), [canvas]);
  useEffect(() => openScriptsOn(canvas.board), [canvas]);
  useEffect(() => moveOldMediaSoon(canvas.projectId), [canvas]);
  return (
    <section className="relative size-full overflow-hidden" style={useRoomForResources()}>
      <CanvasSurface Frame={NodeFrame} onDropFiles={(files, at) => void importFilesIntoNode(canvas, files, { at })} />
      <EmptyCanvasHint />
      <ReferenceBanner />
      <TopControls>
        <ResourcesToggle />
        {controls}
      </TopControls>
      {minimapOpen && <Minimap />}
      <ResourcesSide />
      <NodeControls />
    </section>
  );
}
