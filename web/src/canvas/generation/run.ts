import { formatGenerationError, isWithoutRoom } from "../../generation/tasks/errors.ts";
import type { ExecutionPlan } from "../../generation/tasks/plan.ts";
import type { CanvasAssetTarget } from "../../project/media/project-assets.ts";
import { knownNode } from "../../project/model/node-fields.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import type { CanvasNode, Rect } from "../../types/canvas.ts";
import type { CanvasHost } from "../open/host-contract.ts";
import { scriptSourceOfNode } from "./script/script-source.ts";
import type { GenerationServices } from "./services.ts";

/** A run that has begun for good: its result waits on the canvas. */
export interface StartedRun {
  /** The node that the result comes into. */
  nodeId: string;
  /** The long tasks that make it; none when the page itself waits for the answer. */
  taskIds: readonly string[];
}

export interface RunOptions {
  /**
   * Told as soon as the result has its node, before the canvas is kept and the service asked: what must know of the
   * result learns it here. A run that ends earlier leaves no node.
   */
  onPlaced?(nodeId: string): void;
  /** Told at most once. A run that never starts just ends. */
  onStarted?(run: StartedRun): void;
  /** The title of the result; by default the beginning of its prompt. */
  title?: string;
  /** What lies over the canvas there: a result that has to find a free place isn't hidden by it. */
  cover?: Rect;
  services?: GenerationServices;
}

/** One press of "Generate" or "Retry". */
export interface Run extends Pick<RunOptions, "onPlaced" | "onStarted" | "title" | "cover"> {
  host: CanvasHost;
  services: GenerationServices;
  /** The node that it was started from, as it was then; it may have gone since. */
  source: CanvasNode | undefined;
  config: AiConfig;
  plan: ExecutionPlan;
  /** The prompt as the user typed it. */
  prompt: string;
  /** What was selected when the run began. */
  selection: string;
  /** The result comes to hand in place of the source. */
  showsResult?: boolean;
  controller: AbortController;
  /** The node that the result comes into, once it is on the canvas. */
  resultId?: string;
}

export function findNode(host: CanvasHost, nodeId: string): CanvasNode | undefined {
  const node = host.getNodes().find(({ id }) => id === nodeId);
  return node && knownNode(node);
}

/** Whether something is being made for the node, or for the picture of that id. */
export const isBegun = (host: CanvasHost, id: string): boolean =>
  host.aborts.entries().some(({ targetNodeId }) => targetNodeId === id);

export const updateNode = (host: CanvasHost, nodeId: string, update: (node: CanvasNode) => CanvasNode): void =>
  host.setNodes((nodes) => nodes.map((node) => (node.id === nodeId ? update(node) : node)));

/**
 * Writes the canvas right before an order goes out whose answer the page itself waits for, and when a result is there:
 * a crash then loses neither what was paid nor what may be charged. Without room on the disk it is made all the same.
 */
export const keepRun = ({ host }: Pick<Run, "host">): Promise<void> => host.saveNow().catch(() => undefined);

export const errorText = (host: CanvasHost, error: unknown): string =>
  (isWithoutRoom(error) ? host.t("canvas.projectPage.noRoom") : formatGenerationError(error)) ||
  host.t("canvas.projectPage.generationFailed");

/** Where a result of the run is kept. */
export const assetTargetOf = (host: CanvasHost, nodeId: string): CanvasAssetTarget => ({
  projectId: host.projectId(),
  projectTitle: host.projectTitle(),
  workspacePath: host.workspacePath(),
  canvasId: host.canvasId,
  nodeId,
  source: { type: "generated", ...scriptSourceOfNode(host.getNodes(), nodeId), canvasId: host.canvasId, nodeId },
});
