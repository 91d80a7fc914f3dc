import { nodeRect } from "../../surface/node-extent.ts";
import { selectOnly } from "../interaction/selection.ts";
import type { OpenCanvas } from "../open-canvas.ts";

/** Brings a node into the middle of the view and selects it. */
export function focusNode({ document, camera }: OpenCanvas, id: string): void {
  const node = document.node(id);
  if (!node) return;
  selectOnly(document, [id], document.getState().dialogNodeId);
  camera.flyTo(camera.viewOf(nodeRect(node)));
}
