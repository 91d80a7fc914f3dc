import { type CanvasNode, CanvasNodeType, type Point } from "../../types/canvas.ts";

/** The room that nodes dropped into a group keep from its edges. */
export const GROUP_FIT_PADDING = 24;

const isGroup = (node: CanvasNode): boolean => node.type === CanvasNodeType.Group;

export const nodeCentre = ({ position, width, height }: CanvasNode): Point => ({
  x: position.x + width / 2,
  y: position.y + height / 2,
});

const holds = ({ position, width, height }: CanvasNode, { x, y }: Point): boolean =>
  x >= position.x && x <= position.x + width && y >= position.y && y <= position.y + height;

export const nodesBounds = (nodes: readonly CanvasNode[]) => ({
  left: Math.min(...nodes.map((node) => node.position.x)),
  top: Math.min(...nodes.map((node) => node.position.y)),
  right: Math.max(...nodes.map((node) => node.position.x + node.width)),
  bottom: Math.max(...nodes.map((node) => node.position.y + node.height)),
});

/** The topmost group that holds the middle of a dragged node. Groups are never dropped into groups. */
export function findGroupDropTarget(
  draggedIds: Iterable<string>,
  nodes: readonly CanvasNode[],
): CanvasNode | undefined {
  const ids = new Set(draggedIds);
  const dragged = nodes.filter(({ id }) => ids.has(id));
  if (dragged.some(isGroup)) return undefined;
  const centres = dragged.map(nodeCentre);
  return nodes.findLast((node) => isGroup(node) && centres.some((centre) => holds(node, centre)));
}

/** How far to move so that a stretch lies within another; too long a one is aligned to its start. */
function shiftInto(start: number, end: number, innerStart: number, innerEnd: number): number {
  if (start < innerStart || end - start > innerEnd - innerStart) return innerStart - start;
  return end > innerEnd ? innerEnd - end : 0;
}

/** Moves the dragged nodes together into the group and makes them its members. */
export function fitNodesIntoGroup(draggedIds: Iterable<string>, nodes: CanvasNode[], group: CanvasNode): CanvasNode[] {
  const ids = new Set(draggedIds);
  const isMember = (node: CanvasNode) => ids.has(node.id) && !isGroup(node);
  const members = nodes.filter(isMember);
  if (members.length === 0) return nodes;
  const bounds = nodesBounds(members);
  const { x, y } = group.position;
  const dx = shiftInto(bounds.left, bounds.right, x + GROUP_FIT_PADDING, x + group.width - GROUP_FIT_PADDING);
  const dy = shiftInto(bounds.top, bounds.bottom, y + GROUP_FIT_PADDING, y + group.height - GROUP_FIT_PADDING);
  return nodes.map((node) => {
    if (!isMember(node)) return node;
    const position = { x: node.position.x + dx, y: node.position.y + dy };
    return { ...node, position, metadata: { ...node.metadata, groupId: group.id } };
  });
}

/** The id of the topmost group round the node's middle. */
export function findEnclosingGroup(node: CanvasNode, nodes: readonly CanvasNode[]): string | undefined {
  const centre = nodeCentre(node);
  return nodes.findLast((group) => isGroup(group) && group.id !== node.id && holds(group, centre))?.id;
}

/** Which group each dragged node belongs to, now that the drag is over. */
export function settleGroupMembership(draggedIds: Iterable<string>, nodes: CanvasNode[]): CanvasNode[] {
  const ids = new Set(draggedIds);
  const target = findGroupDropTarget(ids, nodes);
  if (target) return fitNodesIntoGroup(ids, nodes, target);
  let isChanged = false;
  const settled = nodes.map((node) => {
    if (!ids.has(node.id) || isGroup(node)) return node;
    // It came with its own group, and stays in it over whatever other group that was put.
    if (node.metadata.groupId && ids.has(node.metadata.groupId)) return node;
    const groupId = findEnclosingGroup(node, nodes);
    if (node.metadata.groupId === groupId) return node;
    isChanged = true;
    const { groupId: _, ...metadata } = node.metadata;
    return { ...node, metadata: groupId === undefined ? metadata : { ...metadata, groupId } };
  });
  return isChanged ? settled : nodes;
}
