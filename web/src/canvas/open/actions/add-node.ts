import { useAiConfigStore } from "../../../generation/config/ai-config-store.ts";
import { randomId } from "../../../lib/ids.ts";
import { type ConnectionHandle, resolveConnectionDirection } from "../../../project/graph/connections.ts";
import { createCanvasNode } from "../../../project/model/node-factory.ts";
import { getNodeTypeDefinition } from "../../../project/model/node-registry.ts";
import { isBuiltinNodeType } from "../../../project/model/node-types.ts";
import { boundingBoxOf, rectOf, rectsOverlap, uncoveringSpot } from "../../../project/ops/node-placement.ts";
import type { AiConfig } from "../../../types/ai-config.ts";
import type { CanvasNode, Connection, NodeMetadata, Point, Size } from "../../../types/canvas.ts";
import { clampCanvasImageCount } from "../../../ui/shared/format.ts";
import { newNodeSettings } from "../../node-settings/model-change.ts";
import { closeConnectionMenu, warnOfConfigConnection } from "../gestures/connection-drag.ts";
import { selectOnly } from "../gestures/selection.ts";
import type { OpenCanvas } from "../open-canvas.ts";
import { addInFreePlace, besideCovered } from "../view/free-place.ts";
import { nodeRect } from "../view/node-extent.ts";
import { revealNodes } from "../view/reveal-panel.ts";

/** How far a result stands from the node that it came from. */
export const RESULT_GAP = 96;

const imageSettings = (config: AiConfig): NodeMetadata => ({
  model: config.imageModel || config.model,
  size: config.size,
  count: Number(clampCanvasImageCount(config.canvasImageCount || config.count)),
});

/** A node as the user's settings want it, its middle on the point. */
export function newNode(type: string, centre: Point): CanvasNode {
  const { config } = useAiConfigStore.getState();
  return createCanvasNode(type, centre, {
    ...(type === "config" && imageSettings(config)),
    ...newNodeSettings(config, type),
  });
}

function opensPanel(type: string): boolean {
  const definition = getNodeTypeDefinition(type);
  if (definition?.hidePanel) return false;
  if (definition?.Panel && definition.autoOpenPanel) return true;
  return (
    Boolean(definition?.useBuiltinPanel) || (isBuiltinNodeType(type) && !["text", "audio", "group"].includes(type))
  );
}

/** The prompt is typed as soon as its panel opens; a text is rather written itself, after a double click. */
function showNewNode(canvas: OpenCanvas, node: CanvasNode, isPanelOpen: boolean): void {
  const { id, type } = node;
  canvas.board.set({ freshNodeId: type === "text" ? null : id });
  selectOnly(canvas.board, [id], isPanelOpen ? id : null);
  // A panel brings its node into view by itself.
  if (!isPanelOpen) revealNodes(canvas, nodeRect(node));
}

export function addNode(canvas: OpenCanvas, type: string, at?: Point): CanvasNode {
  const { board, camera } = canvas;
  const made = newNode(type, at ?? camera.centre());
  const node = at ? besideCovered(made, board.getState().nodes) : addInFreePlace(canvas, made);
  if (at) board.edit(({ nodes }) => ({ nodes: [...nodes, node] }));
  showNewNode(canvas, node, opensPanel(type));
  return node;
}

/** After a short pull the new node would lie on the one that it comes from: it steps aside. */
function besideOrigin(node: CanvasNode, origin: CanvasNode | undefined, isInput: boolean): CanvasNode {
  if (!origin || !rectsOverlap(rectOf(node), rectOf(origin))) return node;
  const x = isInput ? origin.position.x - RESULT_GAP - node.width : origin.position.x + origin.width + RESULT_GAP;
  return { ...node, position: { ...node.position, x } };
}

/** Adds the node at the end of a connection that was dropped on empty canvas. */
export function addConnectedNode(canvas: OpenCanvas, type: string, at: Point, handle: ConnectionHandle): void {
  const { board } = canvas;
  const made = newNode(type, at);
  const { nodes, connections } = board.getState();
  const direction = resolveConnectionDirection(handle.nodeId, made.id, [...nodes, made], handle.handleType);
  if (!direction) {
    warnOfConfigConnection();
    return;
  }
  const node = besideOrigin(made, board.node(handle.nodeId), direction.fromNodeId === made.id);
  board.edit({ nodes: [...nodes, node], connections: [...connections, { id: randomId(), ...direction }] });
  showNewNode(canvas, node, type !== "text" && type !== "audio");
  closeConnectionMenu(board);
}

export const connect = (from: Pick<CanvasNode, "id">, to: Pick<CanvasNode, "id">): Connection => ({
  id: randomId(),
  fromNodeId: from.id,
  toNodeId: to.id,
});

/** The middle of a node of that size that stands right of another one, on the same height. */
export const centreBeside = ({ position, width, height }: CanvasNode, size: Pick<Size, "width">): Point => ({
  x: position.x + width + RESULT_GAP + size.width / 2,
  y: position.y + height / 2,
});

/** Where one of these nodes would hide another, all go to the nearest place where none does. */
function besideOthers(made: readonly CanvasNode[], others: readonly CanvasNode[]): readonly CanvasNode[] {
  const shown = others.filter(({ type }) => type !== "group").map(rectOf);
  const area = boundingBoxOf(made.map(rectOf));
  if (!area || !made.some((node) => shown.some((other) => rectsOverlap(rectOf(node), other)))) return made;
  const { x, y } = uncoveringSpot(others, area, area);
  return made.map((node) => ({
    ...node,
    position: { x: node.position.x + x - area.x, y: node.position.y + y - area.y },
  }));
}

/** Adds results with their connections; the last node is selected with its panel open, if somebody waits for it. */
export function addResults(
  { board }: OpenCanvas,
  made: readonly CanvasNode[],
  lines: readonly Connection[],
  isAwaited = true,
): void {
  board.edit(({ nodes, connections }) => ({
    nodes: [...nodes, ...besideOthers(made, nodes)],
    connections: [...connections, ...lines],
  }));
  const last = made.at(-1);
  if (last && isAwaited) selectOnly(board, [last.id], last.id);
}
