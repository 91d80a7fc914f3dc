/*
 * Builds the object through which generating flows read and change a canvas. Access to nodes and
 * connections is routed at each call: to the live document while the canvas is open, else to its
 * stored record. Selection, panel and stack calls have no such branch and go to the document.
 */
import { translate } from "../../app/i18n/runtime.ts";
import { notify } from "../../app/ui/notify.tsx";
import { useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import type { CanvasHost } from "../generation/canvas-host.ts";
import { type CanvasPatch, useProjectStore } from "../store/project-store.ts";
import type { CanvasContent } from "./canvas-document.ts";
import type { CanvasKeeping } from "./keep-canvas.ts";
import type { OpenCanvas } from "./open-canvas.ts";

type Lists = Pick<CanvasContent, "nodes" | "connections">;

/**
 * Lends a canvas to the flows that generate. What they change is no step of undo. A result that comes when the canvas
 * is closed goes into its stored record, from where the canvas takes it when it is open again.
 */
export function createCanvasHost(canvas: OpenCanvas, keeping: CanvasKeeping, isOpen: () => boolean): CanvasHost {
  const { projectId, canvasId, document, aborts } = canvas;
  const stored = () => useProjectStore.getState().findCanvas(canvasId);
  // A function and not a value, so a flow that outlasts the open canvas reads from the record from
  // then on. Without a record it gives undefined, and the getters below turn that into empty
  // lists.
  const content = () => (isOpen() ? document.getState() : stored()?.canvas);
  const project = () => useProjectStore.getState().projects.find((one) => one.id === projectId);
  const change = (update: (content: Lists) => Partial<Lists>) => {
    if (isOpen()) {
      document.settle(update);
      return;
    }
    // Written under the project in which the canvas is found now, which needn't be the projectId
    // from the start. If there is no record, update isn't called and nothing is written.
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
    getSelection: () => [...document.getState().selectedNodeIds],
    select: (nodeIds) => document.set({ selectedNodeIds: new Set(nodeIds) }),
    selectConnection: (selectedConnectionId) => document.set({ selectedConnectionId }),
    expandStack(nodeId, expanded) {
      // A copy, so that the set in the current state stays as it is and the change arrives as a
      // new value.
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
