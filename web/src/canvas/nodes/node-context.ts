import { useMemo } from "react";
import type { CanvasNode } from "../../types/canvas.ts";
import type { NodeContext } from "../model/node-context.ts";
import { changeNode } from "../page/actions/change-node.ts";
import { useCanvas, useCanvasState, useZoom } from "../page/canvas-context.ts";
import type { OpenCanvas } from "../page/open-canvas.ts";

/** What the body, the panel and the toolbar of a node with a type of its own work with. */
export function createNodeContext(
  { document, camera }: OpenCanvas,
  node: CanvasNode,
  { scale = camera.get().k, isSelected = false } = {},
): NodeContext {
  const { id } = node;
  const neighbours = (from: "fromNodeId" | "toNodeId", to: "fromNodeId" | "toNodeId") =>
    document
      .getState()
      .connections.filter((line) => line[from] === id)
      .flatMap((line) => document.node(line[to]) ?? []);
  return {
    // Bodies aren't drawn again when their node moves, and yet put results beside it.
    get node() {
      return document.node(id) ?? node;
    },
    scale,
    isSelected,
    updateNode: (patch) => changeNode(document, id, (one) => ({ ...one, ...patch })),
    updateMetadata: (patch) => changeNode(document, id, (one) => ({ ...one, metadata: { ...one.metadata, ...patch } })),
    getNode: (other) => document.node(other) ?? null,
    getNodes: () => document.getState().nodes,
    getConnections: () => document.getState().connections,
    getUpstream: () => neighbours("toNodeId", "fromNodeId"),
    getDownstream: () => neighbours("fromNodeId", "toNodeId"),
    open3dPreview: () => document.set({ editor: { kind: "preview-3d", nodeId: id } }),
    openPanel: () => document.set({ dialogNodeId: id }),
    closePanel: () => document.set({ dialogNodeId: null }),
  };
}

/** Bodies hear of the zoom in steps: a new one for every frame of a pinch would draw them all the time. */
const ZOOM_STEPS = 20;
const stepOf = (k: number) => Math.floor(k * ZOOM_STEPS) / ZOOM_STEPS;

export function useNodeContext(node: CanvasNode): NodeContext {
  const canvas = useCanvas();
  const scale = useZoom(stepOf);
  const isSelected = useCanvasState((state) => state.selectedNodeIds.has(node.id));
  return useMemo(() => createNodeContext(canvas, node, { scale, isSelected }), [canvas, node, scale, isSelected]);
}
