import { takeFocusFrom, workInNode } from "../open/gestures/press.ts";
import type { OpenCanvas } from "../open/open-canvas.ts";

/** The prompt in the panel below a node, while that is open. */
export const openPrompt = ({ frames }: OpenCanvas, nodeId: string): HTMLElement | null =>
  frames.element(nodeId)?.querySelector<HTMLElement>(".node-panel :is([role=textbox],textarea)") ?? null;

/** From now on the keys write behind the last letter there. */
export function goOnIn(field: HTMLElement): void {
  field.focus({ preventScroll: true });
  getSelection()?.modify("move", "forward", "documentboundary");
}

/**
 * For what is chosen in a list of a node: who did so with the mouse and types on writes in the prompt, or has the
 * canvas's keys where none is open. On the list's button a blank would open it again, and its search take the rest.
 */
export function writeOnAfterPress(canvas: OpenCanvas, nodeId: string): void {
  if (document.activeElement?.matches(":focus-visible")) return;
  // The list gives the focus back to its button when it closes.
  setTimeout(() => {
    workInNode(canvas, nodeId);
    const prompt = openPrompt(canvas, nodeId);
    if (prompt) goOnIn(prompt);
    else takeFocusFrom(document.body);
  });
}
