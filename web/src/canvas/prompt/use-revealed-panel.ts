import { useState } from "react";
import { useCanvas } from "../open/canvas-context.ts";
import { revealPanel } from "../open/view/reveal-panel.ts";

/** The prompt of a node that was just added can be typed at once; a click into any other brings its panel into view. */
export function useRevealedPanel(nodeId: string) {
  const canvas = useCanvas();
  const [isFresh] = useState(() => canvas.board.getState().freshNodeId === nodeId);
  return { isFresh, show: () => revealPanel(canvas, nodeId) };
}
