import { findGroupDropTarget, settleGroupMembership } from "../../../project/graph/groups.ts";
import type { CanvasNode, Point } from "../../../types/canvas.ts";
import type { OpenCanvas } from "../open-canvas.ts";
import { type Gesture, type Travel, travelInWorld } from "./follow-pointer.ts";

const isGroup = (node: CanvasNode) => node.type === "group";

/** The selection with the members of every selected group. */
function draggedIds({ board, derived }: OpenCanvas, selected: ReadonlySet<string>): ReadonlySet<string> {
  const ids = new Set(selected);
  for (const id of selected) {
    if (board.node(id)?.type !== "group") continue;
    for (const member of derived.groupMembers(board.getState(), id)) ids.add(member);
  }
  return ids;
}

const moved = (node: CanvasNode, by: Point): CanvasNode => ({
  ...node,
  position: { x: node.position.x + by.x, y: node.position.y + by.y },
});

/** Puts the dragged nodes down: into the group they were dropped on, else each into whatever group it lies in. */
export const dropNodes = (nodes: readonly CanvasNode[], ids: ReadonlySet<string>, by: Point): readonly CanvasNode[] =>
  settleGroupMembership(
    ids,
    nodes.map((node) => (ids.has(node.id) ? moved(node, by) : node)),
  );

/**
 * Moves the selected nodes. The board hears of it once, at the end, so that a drag is one step of undo. Without a
 * movement it was a click.
 */
export function nodeDrag(canvas: OpenCanvas, press: Point, onClick: () => void): Gesture {
  const { board, camera, frames } = canvas;
  const { nodes, selectedNodeIds } = board.getState();
  const ids = draggedIds(canvas, selectedNodeIds);
  const targets = nodes.filter((node) => isGroup(node) || ids.has(node.id));
  const inWorld = travelInWorld(camera, press);
  let by: Point | null = null;
  let last: Travel | null = null;
  /** Undo may take a node from under the pointer that holds it: then there is nothing left to move. */
  const isGone = () => ![...ids].some(board.node);

  const move = (travel: Travel) => {
    if (!travel.moved || isGone()) return;
    last = travel;
    const shift = inWorld(travel);
    by = shift;
    const group = findGroupDropTarget(
      ids,
      targets.map((node) => (ids.has(node.id) ? moved(node, shift) : node)),
    );
    board.set({ draggingNode: true, groupDropTargetId: group?.id ?? null, hoveredNodeId: null });
    frames.shift({ ids, ...shift });
  };
  // The nodes stay in the hand while the wheel moves the canvas under it.
  const unfollow = camera.subscribe(() => last && move(last));
  const finish = () => {
    unfollow();
    frames.shift(null);
    if (by) board.set({ draggingNode: false, groupDropTargetId: null });
  };
  return {
    move,
    end(travel) {
      const distance = by;
      finish();
      if (!travel.moved) onClick();
      else if (distance && !isGone()) board.edit((state) => ({ nodes: dropNodes(state.nodes, ids, distance) }));
    },
    cancel: finish,
  };
}
