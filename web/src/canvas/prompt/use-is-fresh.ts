import { type RefObject, useEffect, useState } from "react";
import { useCanvas } from "../page/canvas-context.ts";
import type { OpenCanvas } from "../page/open-canvas.ts";

/** Kept free around a panel, in pixels; the toolbar stands along the lower edge. */
const MARGIN = 16;
const TOOLBAR = 84;
const REVEAL_MS = 200;

/** Moves the view just as far as the panel of a node needs to be seen whole. */
function reveal({ document, camera }: OpenCanvas, nodeId: string, panel: HTMLElement) {
  const node = document.node(nodeId);
  if (!node) return;
  const view = camera.get();
  const { width, height } = camera.surface();
  const middle = view.x + (node.position.x + node.width / 2) * view.k;
  const half = (panel.offsetWidth / 2) * view.k + MARGIN;
  const bottom = view.y + (node.position.y + node.height + MARGIN + panel.offsetHeight) * view.k + TOOLBAR;
  const x = Math.max(0, half - middle) || Math.min(0, width - half - middle);
  const y = Math.min(0, height - bottom);
  if (x || y) camera.flyTo({ ...view, x: view.x + x, y: view.y + y }, REVEAL_MS);
}

/** Whether the node was just added: then its panel is brought into view, and its prompt can be typed at once. */
export function useIsFresh(nodeId: string, panel: RefObject<HTMLElement | null>): boolean {
  const canvas = useCanvas();
  const [isFresh] = useState(() => canvas.document.getState().freshNodeId === nodeId);
  useEffect(() => {
    canvas.document.set({ freshNodeId: null });
    if (isFresh && panel.current) reveal(canvas, nodeId, panel.current);
  }, [canvas, isFresh, nodeId, panel]);
  return isFresh;
}
