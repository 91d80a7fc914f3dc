import { getNodeTypeDefinition } from "../../../project/model/node-registry.ts";
import type { CanvasNode } from "../../../types/canvas.ts";
import type { Board } from "../board.ts";

export interface Modifiers {
  shiftKey: boolean;
  metaKey: boolean;
  ctrlKey: boolean;
}
const NOTHING: ReadonlySet<string> = new Set();

export const sameSet = (a: ReadonlySet<string>, b: ReadonlySet<string>): boolean =>
  a.size === b.size && [...a].every((id) => b.has(id));

const isAdditive = ({ shiftKey, metaKey, ctrlKey }: Modifiers) => shiftKey || metaKey || ctrlKey;

const select = (board: Board, selectedNodeIds: ReadonlySet<string>): void =>
  board.set({ selectedNodeIds, selectedConnectionId: null, contextMenu: null, hoveredNodeId: null });

/** A press takes hold of a node: one of several selected nodes keeps them all, and a key adds it to them. */
export function holdNode(board: Board, event: Modifiers, nodeId: string): void {
  const { selectedNodeIds: selected } = board.getState();
  if (selected.has(nodeId)) select(board, selected);
  else select(board, new Set(isAdditive(event) ? [...selected, nodeId] : [nodeId]));
}

/** The panel of a node that isn't selected any more would generate something else than what the user looks at. */
export function leavePanel(board: Board): void {
  const { selectedNodeIds, dialogNodeId } = board.getState();
  if (dialogNodeId && !selectedNodeIds.has(dialogNodeId)) board.set({ dialogNodeId: null });
}

/** Groups have no panel, and some types keep theirs closed. */
function openPanel(board: Board, node: CanvasNode): void {
  const keepsClosed = node.type === "group" || getNodeTypeDefinition(node.type)?.hidePanel;
  if (!keepsClosed) board.set({ dialogNodeId: node.id });
}

/**
 * A click on a node, whichever tool it was made with: it selects the node and opens its panel, or with a key takes it
 * into the selection or out of it.
 */
export function clickNode(
  board: Board,
  event: Modifiers,
  nodeId: string,
  wasSelected: boolean = board.getState().selectedNodeIds.has(nodeId),
): void {
  const node = board.node(nodeId);
  if (!node) return;
  holdNode(board, event, nodeId);
  const { selectedNodeIds: selected } = board.getState();
  if (wasSelected && isAdditive(event)) {
    select(board, new Set([...selected].filter((id) => id !== nodeId)));
  } else if (selected.size === 1 && !isAdditive(event)) openPanel(board, node);
  leavePanel(board);
}

/** Selects these nodes alone, and opens the panel of one of them or closes the one that is open. */
export function selectOnly(board: Board, nodeIds: Iterable<string>, panelOf: string | null = null): void {
  board.set({
    selectedNodeIds: new Set(nodeIds),
    selectedConnectionId: null,
    contextMenu: null,
    dialogNodeId: panelOf,
  });
}

export function selectAll(board: Board): void {
  const { nodes } = board.getState();
  board.set({
    selectedNodeIds: new Set(nodes.map((node) => node.id)),
    selectedConnectionId: null,
    contextMenu: null,
    boxSelection: null,
  });
}

export function selectConnection(board: Board, connectionId: string): void {
  board.set({ selectedConnectionId: connectionId, selectedNodeIds: NOTHING, contextMenu: null });
}

export function clearSelection(board: Board): void {
  board.set({
    selectedNodeIds: NOTHING,
    selectedConnectionId: null,
    contextMenu: null,
    createMenuPosition: null,
    boxSelection: null,
    hoveredNodeId: null,
    dialogNodeId: null,
    connecting: null,
    connectionTargetId: null,
    connectionMenu: null,
  });
}
