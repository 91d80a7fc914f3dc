import { leavePanel, selectOnly } from "../gestures/selection.ts";
import type { OpenCanvas } from "../open-canvas.ts";
import { nodeRect } from "../view/node-extent.ts";

/** Brings a node into the middle of the view and selects it. */
export function focusNode({ board, camera }: OpenCanvas, id: string): void {
  const node = board.node(id);
  if (!node) return;
  selectOnly(board, [id], board.getState().dialogNodeId);
  leavePanel(board);
  // The user's own move, unlike other flights.
  camera.set(camera.get());
  camera.flyTo(camera.viewOf(nodeRect(node)));
}
