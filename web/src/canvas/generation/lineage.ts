import { randomId } from "../../lib/ids.ts";
import { directReferenceNodes } from "../../project/graph/references.ts";
import type { CanvasNode, Connection } from "../../types/canvas.ts";

/** The configuration node that a node comes from, however far back; never the node itself. */
export function findUpstreamConfigNode(
  nodeId: string,
  nodes: readonly CanvasNode[],
  connections: readonly Connection[],
): CanvasNode | undefined {
  const seen = new Set([nodeId]);
  for (const id of seen) {
    const node = nodes.find((one) => one.id === id);
    if (node?.type === "config" && id !== nodeId) return node;
    for (const { fromNodeId, toNodeId } of connections) if (toNodeId === id) seen.add(fromNodeId);
  }
  return undefined;
}

export const connectionBetween = (fromNodeId: string, toNodeId: string): Connection => ({
  id: randomId(),
  fromNodeId,
  toNodeId,
});

/** How a film is joined to the node that it came from. One made from another film gets that one's references too. */
export function createLineageConnections(
  source: CanvasNode,
  resultId: string,
  nodes: readonly CanvasNode[],
  connections: readonly Connection[],
): Connection[] {
  const inherited =
    source.type === "video" ? directReferenceNodes(source.id, nodes, connections, { strictReferences: true }) : [];
  return [
    { ...connectionBetween(source.id, resultId), lineage: true },
    ...inherited.map(({ id }) => connectionBetween(id, resultId)),
  ];
}
