import { getNodeTypeDefinition } from "../../../project/model/node-registry.ts";
import type { Board } from "../board.ts";

export interface Modifiers {
  shiftKey: boolean;
  metaKey: boolean;
  ctrlKey: boolean;
}
export interface NodeSelection {
  nextSelected: ReadonlySet<string>;
  /** The node, when it is all that is selected now. */
  soloId: string | null;
}
const NOTHING: ReadonlySet<string> = new Set();

export const sameSet = (a: ReadonlySet<string>, b: ReadonlySet<string>): boolean =>
  a.size === b.size && [...a].every((id) => b.has(id));

/** Selects by a press on a node: a plain press on one of several selected nodes keeps them all. */
export function selectNode(board: Board, event: Modifiers, nodeId: string): NodeSelection {
  const { selectedNodeIds } = board.getState();
  let nextSelected = selectedNodeIds;
  if (event.shiftKey || event.metaKey || event.ctrlKey) {
    const toggled = new Set(selectedNodeIds);
    if (!toggled.delete(nodeId)) toggled.add(nodeId);
    nextSelected = toggled;
  } else if (!selectedNodeIds.has(nodeId)) nextSelected = new Set([nodeId]);
  const soloId = nextSelected.size === 1 && nextSelected.has(nodeId) ? nodeId : null;
  board.set({
    selectedNodeIds: nextSelected,
    selectedConnectionId: null,
    contextMenu: null,
    hoveredNodeId: null,
  });
  return { nextSelected, soloId };
}

/** A click on one node opens its panel; groups have none, and some types keep theirs closed. */
export function clickNode(board: Board, nodeId: string): void {
  const node = board.node(nodeId);
  if (!node || node.type === "group") return;
  const { dialogNodeId } = board.getState();
  const hidden = getNodeTypeDefinition(node.type)?.hidePanel;
  board.set({ dialogNodeId: hidden && dialogNodeId !== nodeId ? null : nodeId });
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
