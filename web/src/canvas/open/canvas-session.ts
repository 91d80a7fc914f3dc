/*
 * Joins an open canvas to everything around it for as long as it is shown. Opening reads the
 * stored canvas, builds the board with the steps left by an earlier session, then attaches saving,
 * media references, far pictures and folder watching, and finally lends the canvas to its host.
 * Closing undoes these ties and leaves the undo steps for the next session.
 */
import { registerStorageReferences } from "../../project/media/storage-references.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import type { Canvas } from "../../types/canvas.ts";
import { type CanvasContent, contentOf } from "./board.ts";
import { lendCanvas } from "./canvas-host.ts";
import { withOwnMedia } from "./gestures/copy-media.ts";
import { keepCanvas } from "./keep-canvas.ts";
import { leaveSteps, takeSteps } from "./left-steps.ts";
import { letGoFiles } from "./let-go-files.ts";
import { type OpenCanvas, openCanvas } from "./open-canvas.ts";
import { closeLostRuns, markInterruptedGenerations } from "./unfinished-runs.ts";
import { showFarPictures } from "./view/far-pictures.ts";
import { watchWorkspace } from "./watch-workspace.ts";

/** The canvas that the user sees, kept in its project and lent to whatever works on canvases. */
export interface CanvasSession {
  readonly canvas: OpenCanvas;
  close(): void;
}

/** The projects whose folders hold its files. Those of a canvas that has moved stay where they were made. */
const ownersOf = (projectId: string, { nodes }: Canvas): Set<string> =>
  new Set([
    projectId,
    ...nodes.flatMap(({ metadata: { assetRef } }) => (assetRef?.backend === "project-file" ? assetRef.projectId : [])),
  ]);

/** Opens a stored canvas; nothing when the project has none of that id. */
export function openSession(projectId: string, canvasId: string): CanvasSession | null {
  const found = useProjectStore.getState().findCanvas(canvasId);
  // A canvas that exists but belongs to another project counts as not found.
  if (found?.project.id !== projectId) return null;
  // Reads canvas, which is assigned just below, so it may run only after openCanvas has returned;
  // an earlier call would throw.
  const revive = (content: CanvasContent): CanvasContent => ({
    ...content,
    nodes: withOwnMedia(canvasId, closeLostRuns(content.nodes, canvas.aborts.isRunning)),
  });
  const canvas = openCanvas({
    projectId,
    canvasId,
    content: contentOf(found.canvas),
    viewport: found.canvas.viewport,
    history: { revive, left: takeSteps(canvasId) },
  });
  const keeping = keepCanvas(canvas, useProjectStore);
  canvas.board.settle(({ nodes }) => ({ nodes: markInterruptedGenerations(nodes, canvas.aborts.isRunning) }));
  const release = registerStorageReferences(`open-canvas:${canvasId}`, canvas.history.snapshots);
  const hidePictures = showFarPictures(canvas.board, canvas.camera, canvas.frames, canvas.media);
  // A canvas moved from project A to B with files made in A is watched in both folders, B first.
  const unwatch = [...ownersOf(projectId, found.canvas)].map((id) => watchWorkspace(id, useProjectStore));
  const stopLettingGo = letGoFiles(canvas.board, projectId);
  const takeBack = lendCanvas(canvasId, { ...canvas, write: keeping.write });
  return {
    canvas,
    close() {
      stopLettingGo();
      for (const end of unwatch) end();
      hidePictures();
      keeping.stop();
      // The steps are handed over before the references are released, so their media are not left
      // without a holder in between.
      leaveSteps(canvasId, canvas.dispose());
      release();
      takeBack();
    },
  };
}
