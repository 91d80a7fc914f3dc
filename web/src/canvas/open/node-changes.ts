import type { CanvasNode } from "../../types/canvas.ts";

export interface NodeChanges {
  added: CanvasNode[];
  removed: CanvasNode[];
  changed: { before: CanvasNode; after: CanvasNode }[];
  /** Nodes stand at other places in the drawing order. */
  reordered: boolean;
}

/** Compares two lists of nodes by identity. Most changes replace one record in place, so that is the quick way. */
export function compareNodes(before: readonly CanvasNode[], after: readonly CanvasNode[]): NodeChanges {
  const result: NodeChanges = { added: [], removed: [], changed: [], reordered: false };
  let start = 0;
  for (; start < before.length && start < after.length; start++) {
    const [a, b] = [before[start], after[start]];
    if (a === b || !a || !b) continue;
    if (a.id !== b.id) break;
    result.changed.push({ before: a, after: b });
  }
  if (start === before.length) {
    result.added = after.slice(start);
    return result;
  }
  const rest = new Map(before.slice(start).map((node, index) => [node.id, { node, index }]));
  let last = -1;
  for (const node of after.slice(start)) {
    const old = rest.get(node.id);
    if (!old) {
      result.added.push(node);
      continue;
    }
    rest.delete(node.id);
    if (old.node !== node) result.changed.push({ before: old.node, after: node });
    if (old.index < last) result.reordered = true;
    last = Math.max(last, old.index);
  }
  result.removed = [...rest.values()].map(({ node }) => node);
  return result;
}
