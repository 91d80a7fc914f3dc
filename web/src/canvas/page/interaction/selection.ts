import { getNodeTypeDefinition } from "../../model/node-registry.ts";
import type { CanvasDocument } from "../canvas-document.ts";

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
export function selectNode(document: CanvasDocument, event: Modifiers, nodeId: string): NodeSelection {
  const { selectedNodeIds } = document.getState();
  let nextSelected = selectedNodeIds;
  if (event.shiftKey || event.metaKey || event.ctrlKey) {
    const toggled = new Set(selectedNodeIds);
    if (!toggled.delete(nodeId)) toggled.add(nodeId);
    nextSelected = toggled;
  } else if (!selectedNodeIds.has(nodeId)) nextSelected = new Set([nodeId]);
  const soloId = nextSelected.size === 1 && nextSelected.has(nodeId) ? nodeId : null;
  document.set({
    selectedNodeIds: nextSelected,
    toolbarNodeId: soloId,
    selectedConnectionId: null,
    contextMenu: null,
    hoveredNodeId: null,
  });
  return { nextSelected, soloId };
}

/** A click on one node opens its panel; groups have none, and some types keep theirs closed. */
export function clickNode(document: CanvasDocument, nodeId: string): void {
  const node = document.node(nodeId);
  if (!node || node.type === "group") return;
  const { dialogNodeId } = document.getState();
  const hidden = getNodeTypeDefinition(node.type)?.hidePanel;
  document.set({ dialogNodeId: hidden && dialogNodeId !== nodeId ? null : nodeId });
}

/** Selects these nodes alone, and opens the panel of one of them or closes the one that is open. */
export function selectOnly(document: CanvasDocument, nodeIds: Iterable<string>, panelOf: string | null = null): void {
  document.set({
    selectedNodeIds: new Set(nodeIds),
    selectedConnectionId: null,
    contextMenu: null,
    dialogNodeId: panelOf,
  });
}

export function selectAll(document: CanvasDocument): void {
  const { nodes } = document.getState();
  document.set({
    selectedNodeIds: new Set(nodes.map((node) => node.id)),
    selectedConnectionId: null,
    contextMenu: null,
    boxSelection: null,
  });
}

export function selectConnection(document: CanvasDocument, connectionId: string): void {
  document.set({ selectedConnectionId: connectionId, selectedNodeIds: NOTHING, contextMenu: null });
}

export function clearSelection(document: CanvasDocument): void {
  document.set({
    selectedNodeIds: NOTHING,
    selectedConnectionId: null,
    contextMenu: null,
    createMenuPosition: null,
    boxSelection: null,
    hoveredNodeId: null,
    toolbarNodeId: null,
    dialogNodeId: null,
    connecting: null,
    connectionTargetId: null,
    connectionMenu: null,
  });
}
