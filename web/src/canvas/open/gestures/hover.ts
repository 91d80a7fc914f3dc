import type { Point } from "../../../types/canvas.ts";
import type { OpenCanvas } from "../open-canvas.ts";

/** How far the corners, by which a node is resized, reach out of it. */
const CORNER_REACH = 14;

/** The node whose corner is near the point. */
function nodeByCorner({ board, frames }: OpenCanvas, { x, y }: Point): string | null {
  const area = { x: x - CORNER_REACH, y: y - CORNER_REACH, width: 2 * CORNER_REACH, height: 2 * CORNER_REACH };
  const isNear = (a: number, b: number) => Math.abs(a - b) <= CORNER_REACH;
  for (const id of frames.find(area)) {
    const node = board.node(id);
    if (!node) continue;
    const { position, width, height } = node;
    const inColumn = isNear(position.x, x) || isNear(position.x + width, x);
    if (inColumn && (isNear(position.y, y) || isNear(position.y + height, y))) return id;
  }
  return null;
}

/**
 * Follows the node under the pointer. Only a real movement counts: while the canvas passes under a resting pointer,
 * no frame needs to be drawn again.
 */
export function listenToHover(surface: HTMLElement, canvas: OpenCanvas): () => void {
  const { board, camera } = canvas;
  const listening = new AbortController();
  const { signal } = listening;
  const hover = (hoveredNodeId: string | null) => {
    if (!board.getState().draggingNode) board.set({ hoveredNodeId });
  };
  surface.addEventListener(
    "pointermove",
    ({ target, buttons, clientX, clientY }) => {
      if (buttons !== 0 || !(target instanceof Element)) return;
      const frame = target.closest<HTMLElement>("[data-node-id]");
      hover(frame?.dataset.nodeId ?? nodeByCorner(canvas, camera.toWorld({ x: clientX, y: clientY })));
    },
    { signal },
  );
  surface.addEventListener("pointerleave", ({ buttons }) => buttons === 0 && hover(null), { signal });
  return () => listening.abort();
}
