import { registerStorageReferences } from "../../project/media/storage-references.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import { type CanvasContent, contentOf } from "./board.ts";
import { canvasHost, lendCanvas } from "./canvas-host.ts";
import { withOwnMedia } from "./gestures/copy-media.ts";
import type { CanvasHost } from "./host-contract.ts";
import { keepCanvas } from "./keep-canvas.ts";
import { type OpenCanvas, openCanvas } from "./open-canvas.ts";
import { type MediaRenewal, renewMedia } from "./renew-media.ts";
import { closeLostRuns, markInterruptedGenerations } from "./unfinished-runs.ts";
import { showFarPictures } from "./view/far-pictures.ts";
import { watchWorkspace } from "./watch-workspace.ts";

/** An open canvas with everything that works for it: its store, its media, and the flows that generate on it. */
export interface CanvasSession {
  readonly canvas: OpenCanvas;
  readonly host: CanvasHost;
  readonly media: MediaRenewal;
  close(): void;
}

let current: CanvasSession | null = null;
/** The canvas that the user sees, if one is open. */
export const currentCanvas = (): CanvasSession | null => current;

/** Opens a stored canvas; nothing when the project has none of that id. */
export function openSession(projectId: string, canvasId: string): CanvasSession | null {
  const found = useProjectStore.getState().findCanvas(canvasId);
  if (found?.project.id !== projectId) return null;
  const revive = (content: CanvasContent): CanvasContent => ({
    ...content,
    nodes: withOwnMedia(canvas.board, closeLostRuns(content.nodes, canvas.aborts.isRunning)),
  });
  const canvas = openCanvas({
    projectId,
    canvasId,
    content: contentOf(found.canvas),
    viewport: found.canvas.viewport,
    history: { revive },
  });
  const keeping = keepCanvas(canvas, useProjectStore);
  canvas.board.settle(({ nodes }) => ({ nodes: markInterruptedGenerations(nodes, canvas.aborts.isRunning) }));
  const media = renewMedia(canvas);
  const release = registerStorageReferences(`open-canvas:${canvasId}`, canvas.history.snapshots);
  const hidePictures = showFarPictures(canvas.board, canvas.camera, canvas.frames, media);
  const unwatch = watchWorkspace(projectId, useProjectStore);
  const takeBack = lendCanvas(canvasId, { ...canvas, write: keeping.write });
  const session: CanvasSession = {
    canvas,
    host: canvasHost(canvasId),
    media,
    close() {
      if (current === session) current = null;
      media.stop();
      release();
      unwatch();
      hidePictures();
      keeping.stop();
      canvas.dispose();
      takeBack();
    },
  };
  current = session;
  return session;
}
