import { type CanvasNode, CanvasNodeType, type Connection, type Point } from "../../types/canvas.ts";

export interface ConnectionHandle {
  nodeId: string;
  /** "source" is the output at the right edge, "target" the input at the left. */
  handleType: "source" | "target";
}

/** Where a connection being drawn from the handle meets another node: outputs end at inputs, inputs at outputs. */
export const connectionAnchorPoint = (node: CanvasNode, handle: ConnectionHandle): Point => ({
  x: handle.handleType === "source" ? node.position.x : node.position.x + node.width,
  y: node.position.y + node.height / 2,
});

/** Which way a connection drawn by hand runs; nothing when the two nodes may not be joined. */
export function resolveConnectionDirection(
  startNodeId: string,
  endNodeId: string,
  nodes: readonly CanvasNode[],
  handleType: ConnectionHandle["handleType"],
): Pick<Connection, "fromNodeId" | "toNodeId"> | undefined {
  const start = nodes.find(({ id }) => id === startNodeId);
  const end = nodes.find(({ id }) => id === endNodeId);
  if (!start || !end || start === end || end.type === CanvasNodeType.Group) return undefined;
  const isConfig = (node: CanvasNode) => node.type === CanvasNodeType.Config;
  if (isConfig(start) && isConfig(end)) return undefined;
  // A line drawn from an input brings the other node's output, except from configuration nodes: they have none.
  const isBackwards = handleType === "target" && !isConfig(end);
  return isBackwards
    ? { fromNodeId: endNodeId, toNodeId: startNodeId }
    : { fromNodeId: startNodeId, toNodeId: endNodeId };
}
