import { useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import { type CanvasPatch, useProjectStore } from "../../project/store/project-store.ts";
import type { CanvasSnapshot } from "../../types/canvas.ts";
import { notify } from "../../ui/controls/notify.tsx";
import { translate } from "../../ui/i18n/runtime.ts";
import type { CanvasContent } from "./board.ts";
import { generationAbortsOf } from "./generation-aborts.ts";
import type { CanvasHost } from "./host-contract.ts";
import type { CanvasKeeping } from "./keep-canvas.ts";
import { settleLeftSteps } from "./left-steps.ts";
import type { OpenCanvas } from "./open-canvas.ts";

// The page loads this file at once, for whatever works on closed canvases too. Of the open canvas it knows types only.

/** What an open canvas lends to its host. */
export type LentCanvas = OpenCanvas & Pick<CanvasKeeping, "write">;

const lent = new Map<string, LentCanvas>();
const hosts = new Map<string, CanvasHost>();

const awaited = new Map<string, () => void>();

/** Calls once the canvas opens next. A later call for the same canvas takes the place of this one. */
export const whenCanvasOpens = (canvasId: string, callback: () => void): void => void awaited.set(canvasId, callback);

/** Told by each canvas that opens; the result is called when it closes. */
export function lendCanvas(canvasId: string, canvas: LentCanvas): () => void {
  lent.set(canvasId, canvas);
  awaited.get(canvasId)?.();
  awaited.delete(canvasId);
  return () => {
    if (lent.get(canvasId) === canvas) lent.delete(canvasId);
  };
}

/** The canvas itself while it is open, for tools that measure it. What works on canvases takes `canvasHost`. */
export const lentCanvas = (canvasId: string): LentCanvas | undefined => lent.get(canvasId);

/** Where a closed canvas is looked at from, when a place in its view is asked for. */
const CLOSED_VIEW = { width: 1280, height: 800 };

/** The canvas of that id, always as the same object. It may open, close and move to another project meanwhile. */
export function canvasHost(canvasId: string): CanvasHost {
  const host = hosts.get(canvasId) ?? createHost(canvasId);
  hosts.set(canvasId, host);
  return host;
}

type Lists = Pick<CanvasContent, "nodes" | "connections">;

function createHost(canvasId: string): CanvasHost {
  const open = () => lentCanvas(canvasId);
  // The file of a result that comes after its canvas was deleted still belongs to that project.
  let lastProjectId = "";
  const stored = () => {
    const found = useProjectStore.getState().findCanvas(canvasId);
    if (found) lastProjectId = found.project.id;
    return found;
  };
  const projectId = () => stored()?.project.id ?? lastProjectId;
  const project = () => {
    const id = projectId();
    return useProjectStore.getState().projects.find((one) => one.id === id);
  };
  const lists = (): Lists | undefined => open()?.board.getState() ?? stored()?.canvas;
  const store = (patch: CanvasPatch) => {
    if (Object.keys(patch).length > 0) useProjectStore.getState().updateCanvas(projectId(), canvasId, patch);
  };
  const settle = (update: (now: Lists) => Partial<Lists>) => {
    const board = open()?.board;
    const now = lists();
    if (board) board.settle(update);
    else if (now) store(update(now) as CanvasPatch);
  };
  const snapshot = (): CanvasSnapshot | undefined => {
    const found = stored();
    if (!found) return undefined;
    const canvas = open();
    const { nodes, connections } = canvas?.board.getState() ?? found.canvas;
    const { width, height } = canvas?.camera.surface() ?? CLOSED_VIEW;
    return {
      projectId: found.project.id,
      canvasId,
      title: found.canvas.title || translate("canvas.project.untitled"),
      ...({ nodes, connections } as Pick<CanvasSnapshot, "nodes" | "connections">),
      selectedNodeIds: [...(canvas?.board.getState().selectedNodeIds ?? [])],
      viewport: canvas?.camera.get() ?? found.canvas.viewport,
      viewportSize: { width, height },
    };
  };
  stored();

  return {
    canvasId,
    projectId,
    projectTitle: () => project()?.title ?? "",
    workspacePath: () => project()?.workspacePath,
    isOpen: () => lent.has(canvasId),
    snapshot,
    edit(change) {
      const now = snapshot();
      if (!now) return;
      const { selectedNodeIds, viewport, ...content } = change(now);
      const canvas = open();
      if (!canvas) {
        store({ ...content, ...(viewport && { viewport }) });
        return;
      }
      canvas.history.step(() => canvas.board.edit(content));
      if (selectedNodeIds) canvas.board.set({ selectedNodeIds: new Set(selectedNodeIds) });
      if (viewport) canvas.camera.flyTo(viewport, 0);
    },
    getNodes: () => lists()?.nodes ?? [],
    getConnections: () => lists()?.connections ?? [],
    setNodes(update) {
      const now = lists()?.nodes ?? [];
      const nodes = update(now);
      const isSame = nodes.length === now.length && nodes.every((node, index) => node === now[index]);
      const canvas = open();
      if (!isSame) settle(() => ({ nodes }));
      // A result whose node was deleted meanwhile is there when an undo brings the node back.
      else if (canvas) canvas.history.settleDeleted(update);
      else settleLeftSteps(canvasId, update);
    },
    setConnections: (update) => settle(({ connections }) => ({ connections: update(connections) })),
    getSelection: () => [...(open()?.board.getState().selectedNodeIds ?? [])],
    select: (nodeIds) => open()?.board.set({ selectedNodeIds: new Set(nodeIds) }),
    selectConnection: (selectedConnectionId) => open()?.board.set({ selectedConnectionId }),
    expandStack(nodeId, expanded) {
      open()?.board.set(({ expandedBatchNodeIds }) => {
        const ids = new Set(expandedBatchNodeIds);
        if (expanded) ids.add(nodeId);
        else ids.delete(nodeId);
        return { expandedBatchNodeIds: ids };
      });
    },
    openPanel: (dialogNodeId) => open()?.board.set({ dialogNodeId }),
    async saveNow() {
      open()?.write();
      await useProjectStore.getState().flush();
    },
    aborts: generationAbortsOf(canvasId),
    config: () => useAiConfigStore.getState().config,
    openSettings: (promptContinue) => useAiConfigStore.getState().openConfigDialog(promptContinue),
    t: translate,
    notify,
  };
}
