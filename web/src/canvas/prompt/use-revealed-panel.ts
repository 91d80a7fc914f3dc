import { useCallback, useEffect, useRef, useState } from "react";
import { useCanvas } from "../open/canvas-context.ts";
import type { OpenCanvas } from "../open/open-canvas.ts";

/** Kept free around a panel, in pixels; the toolbar stands along the lower edge. */
const MARGIN = 16;
const TOOLBAR = 84;
const REVEAL_MS = 200;

/** Moves the view just as far as the panel of a node needs to be seen whole. */
function reveal({ board, camera }: OpenCanvas, nodeId: string, panel: HTMLElement) {
  const node = board.node(nodeId);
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

/**
 * A node that was just added has its panel brought into view, and its prompt can be typed at once. Any other panel
 * comes whole into view with a click into its text: moving earlier would take the node from under a double click.
 */
export function useRevealedPanel(nodeId: string) {
  const canvas = useCanvas();
  const ref = useRef<HTMLElement>(null);
  const [isFresh] = useState(() => canvas.board.getState().freshNodeId === nodeId);
  const show = useCallback(() => {
    if (ref.current) reveal(canvas, nodeId, ref.current);
  }, [canvas, nodeId]);
  useEffect(() => {
    canvas.board.set({ freshNodeId: null });
    if (isFresh) show();
  }, [canvas, isFresh, show]);
  return { ref, isFresh, show };
}
