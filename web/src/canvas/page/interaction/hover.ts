import type { CanvasDocument } from "../canvas-document.ts";

/**
 * Follows the node under the pointer. Only a real movement counts: while the canvas passes under a resting pointer,
 * no frame needs to be drawn again.
 */
export function listenToHover(surface: HTMLElement, document: CanvasDocument): () => void {
  const listening = new AbortController();
  const { signal } = listening;
  const hover = (hoveredNodeId: string | null) => {
    if (!document.getState().draggingNode) document.set({ hoveredNodeId });
  };
  surface.addEventListener(
    "pointermove",
    ({ target, buttons }) => {
      if (buttons !== 0 || !(target instanceof Element)) return;
      hover(target.closest<HTMLElement>("[data-node-id]")?.dataset.nodeId ?? null);
    },
    { signal },
  );
  surface.addEventListener("pointerleave", ({ buttons }) => buttons === 0 && hover(null), { signal });
  return () => listening.abort();
}
