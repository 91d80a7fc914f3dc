import { useRef, useState } from "react";
import { useCanvas } from "../open/canvas-context.ts";
import { revealPanel } from "../open/view/reveal-panel.ts";

/**
 * The prompt of a node that was just added can be typed at once, and goes on where it was left for the canvas. A click
 * into any other brings its panel into view.
 */
export function useRevealedPanel(nodeId: string) {
  const canvas = useCanvas();
  const [isFresh] = useState(() => canvas.board.getState().freshNodeId === nodeId);
  const caret = useRef(canvas.board.getState().freshCaret);
  return { isFresh, caret, show: () => revealPanel(canvas, nodeId) };
}
