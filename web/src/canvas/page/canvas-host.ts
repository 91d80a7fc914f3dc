import { translate } from "../../app/i18n/runtime.ts";
import { notify } from "../../app/ui/notify.tsx";
import { useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import type { CanvasHost } from "../generation/canvas-host.ts";
import { useProjectStore } from "../store/project-store.ts";
import type { CanvasKeeping } from "./keep-canvas.ts";
import type { OpenCanvas } from "./open-canvas.ts";

/** Lends the open canvas to the flows that generate. What they change is no step of undo. */
export function createCanvasHost(canvas: OpenCanvas, keeping: CanvasKeeping): CanvasHost {
  const { projectId, canvasId, document, aborts } = canvas;
  const project = () => useProjectStore.getState().projects.find((one) => one.id === projectId);
  return {
    projectId,
    canvasId,
    projectTitle: () => project()?.title ?? "",
    workspacePath: () => project()?.workspacePath,
    getNodes: () => document.getState().nodes,
    getConnections: () => document.getState().connections,
    setNodes: (update) => document.settle(({ nodes }) => ({ nodes: update(nodes) })),
    setConnections: (update) => document.settle(({ connections }) => ({ connections: update(connections) })),
    getSelection: () => [...document.getState().selectedNodeIds],
    select: (nodeIds) => document.set({ selectedNodeIds: new Set(nodeIds) }),
    selectConnection: (selectedConnectionId) => document.set({ selectedConnectionId }),
    expandStack(nodeId, expanded) {
      const ids = new Set(document.getState().expandedBatchNodeIds);
      if (expanded) ids.add(nodeId);
      else ids.delete(nodeId);
      document.set({ expandedBatchNodeIds: ids });
    },
    openPanel: (dialogNodeId) => document.set({ dialogNodeId }),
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
