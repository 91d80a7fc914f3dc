import { useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import { type CanvasPatch, useProjectStore } from "../../project/store/project-store.ts";
import { notify } from "../../ui/controls/notify.tsx";
import { translate } from "../../ui/i18n/runtime.ts";
import type { CanvasContent } from "./board.ts";
import type { CanvasHost } from "./host-contract.ts";
import type { CanvasKeeping } from "./keep-canvas.ts";
import type { OpenCanvas } from "./open-canvas.ts";

type Lists = Pick<CanvasContent, "nodes" | "connections">;

/**
 * Lends a canvas to the flows that generate. What they change is no step of undo. A result that comes when the canvas
 * is closed goes into its stored record, from where the canvas takes it when it is open again.
 */
export function createCanvasHost(canvas: OpenCanvas, keeping: CanvasKeeping, isOpen: () => boolean): CanvasHost {
  const { projectId, canvasId, board, aborts } = canvas;
  const stored = () => useProjectStore.getState().findCanvas(canvasId);
  const content = () => (isOpen() ? board.getState() : stored()?.canvas);
  const project = () => useProjectStore.getState().projects.find((one) => one.id === projectId);
  const change = (update: (content: Lists) => Partial<Lists>) => {
    if (isOpen()) {
      board.settle(update);
      return;
    }
    const found = stored();
    if (found) useProjectStore.getState().updateCanvas(found.project.id, canvasId, update(found.canvas) as CanvasPatch);
  };
  return {
    projectId,
    canvasId,
    projectTitle: () => project()?.title ?? "",
    workspacePath: () => project()?.workspacePath,
    getNodes: () => content()?.nodes ?? [],
    getConnections: () => content()?.connections ?? [],
    setNodes: (update) => change(({ nodes }) => ({ nodes: update(nodes) })),
    setConnections: (update) => change(({ connections }) => ({ connections: update(connections) })),
    getSelection: () => [...board.getState().selectedNodeIds],
    select: (nodeIds) => board.set({ selectedNodeIds: new Set(nodeIds) }),
    selectConnection: (selectedConnectionId) => board.set({ selectedConnectionId }),
    expandStack(nodeId, expanded) {
      const ids = new Set(board.getState().expandedBatchNodeIds);
      if (expanded) ids.add(nodeId);
      else ids.delete(nodeId);
      board.set({ expandedBatchNodeIds: ids });
    },
    openPanel: (dialogNodeId) => board.set({ dialogNodeId }),
    async saveNow() {
      keeping.write();
      await useProjectStore.getState().flush();
    },
    aborts,
    config: () => useAiConfigStore.getState().config,
    openSettings: (promptContinue) => useAiConfigStore.getState().openConfigDialog(promptContinue),
    t: translate,
    notify,
  };
}
