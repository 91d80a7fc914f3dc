import { useAssetLibraryStore } from "../../../generation/library/asset-library-store.ts";
import { markPlaced } from "../../../project/media/cleanup.ts";
import type { CanvasNode } from "../../../types/canvas.ts";
import type { OpenCanvas } from "../open-canvas.ts";

const withoutGroup = (node: CanvasNode): CanvasNode => {
  const { groupId: _, ...metadata } = node.metadata;
  return { ...node, metadata };
};

/** Deletes nodes with their connections. Members of a deleted group stay, on their own. */
export function deleteNodes({ board }: OpenCanvas, nodeIds: Iterable<string>): void {
  const ids = new Set(nodeIds);
  if (ids.size === 0) return;
  const deleted = [...ids].flatMap((id) => board.node(id) ?? []);
  board.edit(({ nodes, connections }) => ({
    nodes: nodes
      .filter((node) => !ids.has(node.id))
      .map((node) => (ids.has(node.metadata.groupId ?? "") ? withoutGroup(node) : node)),
    connections: connections.filter((line) => !ids.has(line.fromNodeId) && !ids.has(line.toNodeId)),
  }));
  board.set({ selectedNodeIds: new Set(), selectedConnectionId: null });
  // Their media stay as long as undo could bring them back: the open canvas holds its own history.
  markPlaced(deleted);
  useAssetLibraryStore.getState().cleanupImages();
}
