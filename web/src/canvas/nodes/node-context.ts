import { useMemo } from "react";
import { useShallow } from "zustand/react/shallow";
import { emitCanvasEvent, onCanvasEvent } from "../../generation/shared/canvas-events.ts";
import { createPluginStorage } from "../../generation/shared/plugin-storage.ts";
import { keepable } from "../../project/model/keepable.ts";
import type { NodeContext } from "../../project/model/node-context.ts";
import { getNodeTypeOwner } from "../../project/model/node-registry.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import { CANVAS_THEME_PALETTE } from "../../ui/theme/canvas-palette.ts";
import { useThemeStore } from "../../ui/theme/theme-store.ts";
import { createNodeAi } from "../generation/node-ai.ts";
import { assetTargetOf } from "../generation/run.ts";
import { changeNode } from "../open/actions/change-node.ts";
import { useCanvas, useCanvasState, useZoom } from "../open/canvas-context.ts";
import { canvasHost } from "../open/canvas-host.ts";
import { storeMediaFile } from "../open/gestures/import-files.ts";
import type { OpenCanvas } from "../open/open-canvas.ts";

/** What the body, the panel and the toolbar of a node with a type of its own work with. */
export function createNodeContext(
  { board, camera, canvasId }: OpenCanvas,
  node: CanvasNode,
  { scale = camera.get().k, isSelected = false, theme = useThemeStore.getState().theme } = {},
): NodeContext {
  const { id } = node;
  const host = canvasHost(canvasId);
  const neighbours = (from: "fromNodeId" | "toNodeId", to: "fromNodeId" | "toNodeId") =>
    board
      .getState()
      .connections.filter((line) => line[from] === id)
      .flatMap((line) => board.node(line[to]) ?? []);
  return {
    // Bodies aren't drawn again when their node moves, and yet put results beside it.
    get node() {
      return board.node(id) ?? node;
    },
    scale,
    isSelected,
    theme: CANVAS_THEME_PALETTE[theme],
    // Asked for by few nodes, and made for each frame of a zoom.
    get ai() {
      return createNodeAi(host);
    },
    get storage() {
      return createPluginStorage(getNodeTypeOwner(node.type));
    },
    async applyOps(ops) {
      const { applyAgentOps } = await import("../agent/apply-agent-ops.ts");
      const receipts = await applyAgentOps(canvasId, keepable(ops));
      return { ...host.snapshot(), receipts };
    },
    emit: emitCanvasEvent,
    on: onCanvasEvent,
    assetWriteContext(source, nodeId) {
      const target = assetTargetOf(host, nodeId ?? "");
      return { ...target, nodeId, source: { ...source, canvasId, nodeId } };
    },
    storeImage: async (picture) =>
      (await storeMediaFile({ projectId: host.projectId(), canvasId }, picture, id)).metadata,
    updateNode(given) {
      const patch = keepable(given);
      changeNode(board, id, (one) => ({ ...one, ...patch }));
    },
    updateMetadata(given) {
      const patch = keepable(given);
      const change = (one: CanvasNode) => ({ ...one, metadata: { ...one.metadata, ...patch } });
      // An undo that opens a field would lose the keyboard to it, and with that all further ones.
      if (Object.keys(patch).join() === "editing") {
        board.settle(({ nodes }) => ({ nodes: nodes.map((one) => (one.id === id ? change(one) : one)) }));
        return;
      }
      // Letters are one step of undo together; a file that takes the place of another is one of its own.
      const isFile = "assetRef" in patch || "storageKey" in patch;
      changeNode(board, id, change, typeof patch.content === "string" && !isFile ? "text" : undefined);
    },
    getNode: (other) => board.node(other) ?? null,
    getNodes: () => board.getState().nodes,
    getConnections: () => board.getState().connections,
    getUpstream: () => neighbours("toNodeId", "fromNodeId"),
    getDownstream: () => neighbours("fromNodeId", "toNodeId"),
    open3dPreview: () => board.set({ editor: { kind: "preview-3d", nodeId: id } }),
    openPanel: () => board.set({ dialogNodeId: id }),
    closePanel: () => board.set({ dialogNodeId: null }),
  };
}

/** Bodies hear of the zoom in steps: a new one for every frame of a pinch would draw them all the time. */
const ZOOM_STEPS = 20;
const stepOf = (k: number) => Math.floor(k * ZOOM_STEPS) / ZOOM_STEPS;

export function useNodeContext(node: CanvasNode): NodeContext {
  const canvas = useCanvas();
  const scale = useZoom(stepOf);
  const isSelected = useCanvasState((state) => state.selectedNodeIds.has(node.id));
  const theme = useThemeStore((state) => state.theme);
  const { board, derived } = canvas;
  const inputs = useCanvasState(
    useShallow((state) => derived.sources(state, node.id).map((id) => board.node(id)?.metadata)),
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: bodies show what flows into their node, and follow it.
  return useMemo(
    () => createNodeContext(canvas, node, { scale, isSelected, theme }),
    [canvas, node, scale, isSelected, theme, inputs],
  );
}
