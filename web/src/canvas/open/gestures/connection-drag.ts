/*
 * Handles connections from the drag of a handle to their removal. While the pointer moves, nearby
 * nodes are ranked by distance and the best permitted one is marked as target. Letting go joins
 * the two nodes, warns about a pair of config nodes, or opens a menu over empty canvas. The state
 * of the gesture lives on the board, so closing the menu has to clear what the drag has left
 * there.
 */
import {
  type ConnectionHandle,
  connectionAnchorPoint,
  resolveConnectionDirection,
} from "../../../project/graph/connections.ts";
import { type CanvasNode, MIN_ZOOM, type Point, type Rect } from "../../../types/canvas.ts";
import { notify } from "../../../ui/controls/notify.tsx";
import { translate } from "../../../ui/i18n/runtime.ts";
import type { Board } from "../board.ts";
import type { OpenCanvas } from "../open-canvas.ts";
import { nodeRect } from "../view/node-extent.ts";
import type { Gesture } from "./follow-pointer.ts";

/** Pixels of the screen. */
const SNAP_RADIUS = 40;
const DROP_MARGIN = 32;

const holds = ({ x, y, width, height }: Rect, point: Point, margin = 0) =>
  point.x >= x - margin && point.x <= x + width + margin && point.y >= y - margin && point.y <= y + height + margin;

/** How near the point is to the node: inside it, at its handle, or just beside it. */
function rankOf(node: CanvasNode, point: Point, handle: ConnectionHandle, unit: number): number | null {
  // A lower rank is nearer: 0 inside, 1 within the snap radius of the handle, 2 within the margin
  // around the box, null out of reach.
  const box = nodeRect(node);
  if (holds(box, point)) return 0;
  const anchor = connectionAnchorPoint(node, handle);
  if (Math.hypot(anchor.x - point.x, anchor.y - point.y) <= SNAP_RADIUS * unit) return 1;
  return holds(box, point, DROP_MARGIN * unit) ? 2 : null;
}

export interface ConnectionTarget {
  nodeId: string | null;
  /** The best node under the pointer that refuses the connection. */
  refusedId: string | null;
}

/** The node that a connection dropped at the point would join; among equally near ones the topmost. */
export function findConnectionTarget(
  candidates: readonly CanvasNode[],
  nodes: readonly CanvasNode[],
  point: Point,
  handle: ConnectionHandle,
  zoom: number,
): ConnectionTarget {
  // Turns screen pixels into world units, so the reach feels the same at any zoom. At a zoom of 2
  // the unit is 0.5: the snap radius is 20 world units and the margin 16.
  const unit = 1 / Math.max(zoom, MIN_ZOOM);
  // Starts at 3, one worse than the farthest real rank, so the first node within reach is taken.
  const best = { target: null as string | null, rank: 3, refused: null as string | null, refusedRank: 3 };
  // Goes from the last node to the first and replaces only on a strictly better rank. Of two nodes
  // that both contain the point, the later one wins; a node that contains it still beats a later
  // one that is merely near.
  for (const node of candidates.toReversed()) {
    const rank = rankOf(node, point, handle, unit);
    if (rank === null) continue;
    // The node where the line began counts as refused, so letting go over it opens no menu.
    const allowed =
      node.id !== handle.nodeId && resolveConnectionDirection(handle.nodeId, node.id, nodes, handle.handleType);
    if (allowed && rank < best.rank) Object.assign(best, { target: node.id, rank });
    if (!allowed && rank < best.refusedRank) Object.assign(best, { refused: node.id, refusedRank: rank });
  }
  return { nodeId: best.target, refusedId: best.refused };
}

export const warnOfConfigConnection = () => notify("warning", translate("canvas.projectPage.configConnection"));

/** Joins two nodes in the direction that their types ask for; the same pair is joined once. */
export function connectNodes(board: Board, handle: ConnectionHandle, endId: string): void {
  const { nodes, connections } = board.getState();
  const direction = resolveConnectionDirection(handle.nodeId, endId, nodes, handle.handleType);
  board.set({ contextMenu: null });
  if (!direction) return;
  const { fromNodeId, toNodeId } = direction;
  // Compares the resolved direction, so it doesn't matter from which end the line was drawn.
  if (connections.some((line) => line.fromNodeId === fromNodeId && line.toNodeId === toNodeId)) return;
  board.edit({ connections: [...connections, { id: `conn-${Date.now()}`, fromNodeId, toNodeId }] });
}

/** Draws a line from a handle. Without a movement it was a click, however near the next node is. */
export function connectionDrag(
  canvas: OpenCanvas,
  client: Point,
  handle: ConnectionHandle,
  onClick: () => void,
): Gesture {
  const { board, camera, frames } = canvas;
  const find = (pointer: Point) => {
    const point = camera.toWorld(pointer);
    const { k } = camera.get();
    const reach = SNAP_RADIUS / Math.max(k, MIN_ZOOM);
    const near = frames.find({ x: point.x - reach, y: point.y - reach, width: 2 * reach, height: 2 * reach });
    const { nodes } = board.getState();
    // Filtered from the board's list to keep its order, on which the choice of the topmost node
    // depends.
    const candidates = nodes.filter((node) => near.has(node.id));
    return { point, ...findConnectionTarget(candidates, nodes, point, handle, k) };
  };
  // Leaves connectionMenu alone; closeConnectionMenu clears that as well.
  const stop = () => board.set({ connecting: null, connectionTargetId: null });

  board.set({
    connecting: handle,
    connectionTargetId: null,
    connectionMenu: null,
    pointerWorld: camera.toWorld(client),
    selectedConnectionId: null,
  });
  return {
    move({ client: pointer, moved }) {
      if (!moved) return;
      const { point, nodeId } = find(pointer);
      board.set({ pointerWorld: point, connectionTargetId: nodeId });
    },
    end({ client: pointer, moved }) {
      if (!moved) {
        stop();
        onClick();
        return;
      }
      const { point, nodeId, refusedId } = find(pointer);
      // Neither a target nor a refusal means empty canvas. Here connecting stays set, which keeps
      // the line visible beside the menu.
      if (!nodeId && !refusedId) {
        // The line stays until the menu is closed or has made a node.
        board.set({ connectionTargetId: null, connectionMenu: { handle, position: point } });
        return;
      }
      stop();
      if (nodeId) connectNodes(board, handle, nodeId);
      else if (isConfigPair(board, handle.nodeId, refusedId)) warnOfConfigConnection();
    },
    cancel: stop,
  };
}

/**
 * A node is no pair with itself, so a config node dropped on itself brings no warning.
 */
const isConfigPair = (board: Board, a: string, b: string | null) =>
  a !== b && board.node(a)?.type === "config" && board.node(b)?.type === "config";

export function closeConnectionMenu(board: Board): void {
  board.set({ connectionMenu: null, connecting: null, connectionTargetId: null });
}

export function deleteConnection(board: Board, connectionId: string): void {
  board.edit(({ connections }) => ({ connections: connections.filter((line) => line.id !== connectionId) }));
  const { selectedConnectionId, contextMenu } = board.getState();
  // A selection or menu that still named the deleted connection would point to nothing; those of
  // other connections stay.
  if (selectedConnectionId === connectionId) board.set({ selectedConnectionId: null });
  if (contextMenu?.type === "connection" && contextMenu.connectionId === connectionId) board.set({ contextMenu: null });
}

/** Takes away every connection from the first node to the second. */
export function disconnectReference(board: Board, fromNodeId: string, toNodeId: string): void {
  board.edit(({ connections }) => {
    const kept = connections.filter((line) => line.fromNodeId !== fromNodeId || line.toNodeId !== toNodeId);
    // With nothing to remove, the list stays the same value, so results kept for it remain valid.
    return kept.length === connections.length ? {} : { connections: kept };
  });
}
