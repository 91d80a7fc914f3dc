import { scriptOf } from "../../project/model/script-node.ts";
import type { CanvasNode, Connection } from "../../types/canvas.ts";
import type { ScriptEntity } from "../../types/script.ts";

/**
 * The lines that follow from scripts: from the picture of a character, scene or prop to the film of each shot that it is
 * seen in. Where a connection stands already, there is none.
 */
export function impliedLines(
  { nodes, connections }: { nodes: readonly CanvasNode[]; connections: readonly Connection[] },
  nodeOf: (id: string) => CanvasNode | undefined,
  entities: readonly ScriptEntity[],
): Connection[] {
  const scripts = nodes.flatMap((node) => scriptOf(node) ?? []);
  if (scripts.length === 0) return [];
  const pictures = new Map(
    entities.flatMap(({ id, refs }) => {
      const slot = refs.find(({ state, nodeId }) => state === "ready" && nodeId && nodeOf(nodeId));
      return slot?.nodeId ? [[id, slot.nodeId]] : [];
    }),
  );
  const drawn = new Set(connections.map(({ fromNodeId, toNodeId }) => `${fromNodeId}>${toNodeId}`));
  const lines: Connection[] = [];
  for (const { shots, expandedShotNodes = {} } of scripts.map(({ output }) => output)) {
    for (const { shotId, entityRefs } of shots) {
      const toNodeId = expandedShotNodes[shotId];
      if (!toNodeId || !nodeOf(toNodeId)) continue;
      for (const entityId of entityRefs) {
        const fromNodeId = pictures.get(entityId);
        const id = `${fromNodeId}>${toNodeId}`;
        if (!fromNodeId || drawn.has(id)) continue;
        drawn.add(id);
        lines.push({ id, fromNodeId, toNodeId });
      }
    }
  }
  return lines;
}
