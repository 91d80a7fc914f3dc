/*
 * Reads what lies under the pointer from data attributes in the DOM and writes `contextMenu` to
 * the board's state, with the pointer's client coordinates.
 */
import type { MouseEvent } from "react";
import type { OpenCanvas } from "../open-canvas.ts";
import { OWN_INPUT } from "./press.ts";
import { selectConnection } from "./selection.ts";

/** Opens the menu of what lies under the pointer; on the bare canvas it only closes an open one. */
export function openContextMenu({ board }: OpenCanvas, event: MouseEvent<HTMLElement>): void {
  const { target, currentTarget, clientX: x, clientY: y } = event;
  // React events also bubble out of portals, so the target can lie outside `currentTarget` in the
  // DOM. Returning before `preventDefault` leaves the browser's own menu to these cases.
  if (!(target instanceof Element) || !currentTarget.contains(target) || target.closest(OWN_INPUT)) return;
  event.preventDefault();
  if (board.getState().referenceTargetId) return;
  const node = board.node(target.closest<HTMLElement>("[data-node-id]")?.dataset.nodeId);
  const connectionId = target.closest("[data-connection-id]")?.getAttribute("data-connection-id");
  if (node) {
    board.set({ contextMenu: { type: node.type === "group" ? "group" : "node", nodeId: node.id, x, y } });
  } else if (connectionId) {
    selectConnection(board, connectionId);
    board.set({ contextMenu: { type: "connection", connectionId, x, y } });
  } else board.set({ contextMenu: null });
}
