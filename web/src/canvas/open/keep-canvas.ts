import type { CanvasPatch, ProjectStore } from "../../project/store/project-store.ts";
import type { Canvas, Viewport } from "../../types/canvas.ts";
import { contentOf, sameContent } from "./board.ts";
import type { OpenCanvas } from "./open-canvas.ts";
import { rebaseContent } from "./rebase-content.ts";

export const VIEWPORT_DELAY = 500;

export interface KeptProjects {
  getState(): Pick<ProjectStore, "findCanvas" | "updateCanvas">;
  subscribe(listener: () => void): () => void;
}

export interface CanvasKeeping {
  /** Hands what is still held back to the store now. */
  write(): void;
  stop(): void;
}

/**
 * Keeps the open canvas and its stored record the same. What the user does is written at once, a resize at its end.
 * What others write into the record (a paid result above all) is woven into the open canvas in the same moment,
 * so that no later write of the page can take it away.
 */
export function keepCanvas(canvas: OpenCanvas, projects: KeptProjects): CanvasKeeping {
  const { canvasId, board, camera } = canvas;
  const stored = () => projects.getState().findCanvas(canvasId)?.canvas;
  let synced: Canvas | undefined = stored();
  let isDirty = false;
  let isSyncing = false;
  let timer = 0;
  /** The first view that is shown: the stored one, or another where nothing is there. Nobody has chosen it. */
  let opened: Viewport | undefined;

  const update = (patch: CanvasPatch) => {
    const { findCanvas, updateCanvas } = projects.getState();
    // It may have moved to another project a moment ago.
    const found = findCanvas(canvasId);
    if (!found) return;
    isSyncing = true;
    updateCanvas(found.project.id, canvasId, patch);
    synced = stored();
    isSyncing = false;
  };
  const write = () => {
    if (!isDirty) return;
    isDirty = false;
    // The store never changes a list in place, and neither does the board.
    update(contentOf(board.getState()) as CanvasPatch);
  };
  const takeOver = () => {
    const record = stored();
    if (isSyncing || !record || record === synced) return;
    const before = synced ?? record;
    synced = record;
    if (sameContent(before, record)) return;
    isSyncing = true;
    board.settle((state) => rebaseContent(contentOf(state), contentOf(before), contentOf(record)));
    isSyncing = false;
  };

  const stop = [
    board.onContent(({ transient, origin }) => {
      if (isSyncing || transient) return;
      isDirty = true;
      // A result doesn't wait for the hand that resizes.
      if (origin === "system" || !board.getState().resizingNode) write();
    }),
    board.subscribe(({ resizingNode }, before) => {
      if (before.resizingNode && !resizingNode) write();
    }),
    projects.subscribe(takeOver),
    camera.subscribe((viewport) => {
      clearTimeout(timer);
      opened ??= viewport;
      if (viewport === opened) return;
      const kept = synced?.viewport;
      if (kept?.x === viewport.x && kept.y === viewport.y && kept.k === viewport.k) return;
      timer = Number(setTimeout(() => update({ viewport: camera.get() }), VIEWPORT_DELAY));
    }),
  ];
  return {
    write,
    stop() {
      clearTimeout(timer);
      write();
      for (const end of stop) end();
      // What was begun here and ends later, like the import of a large film, goes into the record, open again or not.
      board.onContent(({ before, after, transient }) => {
        const found = projects.getState().findCanvas(canvasId);
        if (transient || !found) return;
        const content = rebaseContent(contentOf(found.canvas), before, after);
        projects.getState().updateCanvas(found.project.id, canvasId, content as CanvasPatch);
      });
    },
  };
}
