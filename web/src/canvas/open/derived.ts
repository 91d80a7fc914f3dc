import type { CanvasNode, Connection } from "../../types/canvas.ts";
import type { CanvasState } from "./board.ts";

const NONE: readonly string[] = [];

/** Keeps the last result for as long as the inputs are the same values. */
function keepLast<A extends readonly unknown[], T>(compute: (...inputs: A) => T): (...inputs: A) => T {
  let last: { inputs: A; result: T } | null = null;
  return (...inputs) => {
    if (!last || inputs.some((input, i) => input !== last?.inputs[i])) last = { inputs, result: compute(...inputs) };
    return last.result;
  };
}

const groupMembers = (nodes: readonly CanvasNode[]) => {
  const members = new Map<string, string[]>();
  for (const { id, metadata } of nodes) {
    if (!metadata.groupId) continue;
    const list = members.get(metadata.groupId);
    if (list) list.push(id);
    else members.set(metadata.groupId, [id]);
  }
  return members;
};

const sources = (connections: readonly Connection[]) => {
  const into = new Map<string, string[]>();
  for (const { fromNodeId, toNodeId } of connections) {
    const list = into.get(toNodeId);
    if (list) list.push(fromNodeId);
    else into.set(toNodeId, [fromNodeId]);
  }
  return into;
};

export interface Related {
  focusId: string | null;
  nodes: ReadonlySet<string>;
  connections: ReadonlySet<string>;
}
const UNRELATED: Related = { focusId: null, nodes: new Set(), connections: new Set() };

function relatedTo(
  focusId: string | null,
  connections: readonly Connection[],
  members: ReadonlyMap<string, readonly string[]>,
): Related {
  if (!focusId) return UNRELATED;
  const nodes = new Set([focusId]);
  const lines = new Set<string>();
  for (const { id, fromNodeId, toNodeId } of connections) {
    if (fromNodeId !== focusId && toNodeId !== focusId) continue;
    lines.add(id);
    nodes.add(fromNodeId);
    nodes.add(toNodeId);
  }
  for (const id of [...nodes]) for (const member of members.get(id) ?? NONE) nodes.add(member);
  return { focusId, nodes, connections: lines };
}

/** What a node takes already, each group with its members; links that only tell an origin don't count. */
function referencesOf(
  target: string | null,
  connections: readonly Connection[],
  members: ReadonlyMap<string, readonly string[]>,
): ReadonlySet<string> {
  const ids = new Set<string>();
  for (const { fromNodeId, toNodeId, lineage } of connections) {
    if (toNodeId !== target || lineage) continue;
    ids.add(fromNodeId);
    for (const member of members.get(fromNodeId) ?? NONE) ids.add(member);
  }
  return ids;
}

/** The node in focus: the hovered one, else the only selected one; none while several are selected. */
export function focusNodeId({ selectedNodeIds, hoveredNodeId }: CanvasState): string | null {
  if (selectedNodeIds.size > 1) return null;
  return hoveredNodeId ?? selectedNodeIds.values().next().value ?? null;
}

/** What follows from the state of one open canvas, computed once for each change. */
export function createDerived() {
  const members = keepLast(groupMembers);
  const into = keepLast(sources);
  const related = keepLast(relatedTo);
  const references = keepLast(referencesOf);
  return {
    groupMembers: (state: CanvasState, groupId: string): readonly string[] => members(state.nodes).get(groupId) ?? NONE,
    /** The ids of the nodes that flow into one. */
    sources: (state: CanvasState, nodeId: string): readonly string[] => into(state.connections).get(nodeId) ?? NONE,
    related: (state: CanvasState): Related => related(focusNodeId(state), state.connections, members(state.nodes)),
    /** The references that the node which is choosing some has already. */
    chosenReferences: (state: CanvasState): ReadonlySet<string> =>
      references(state.referenceTargetId, state.connections, members(state.nodes)),
  };
}
export type Derived = ReturnType<typeof createDerived>;
