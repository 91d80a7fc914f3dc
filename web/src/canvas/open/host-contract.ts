import type { AiConfig } from "../../types/ai-config.ts";
import type { CanvasNode, Connection } from "../../types/canvas.ts";
import type { MessageKey, MessageParams } from "../../ui/i18n/runtime.ts";

export interface GenerationAbortEntry {
  targetNodeId: string;
  originNodeId: string;
  runningNodeId: string;
  controller: AbortController;
}

/** The running generations of one canvas, one entry for each node that is being written to. */
export interface GenerationAborts {
  /** Aborts a different controller that the target already has. */
  register(target: string, origin: string, running?: string, controller?: AbortController): AbortController;
  /** Removes the target's entry only while it still holds that controller. */
  release(target: string, controller: AbortController): void;
  entries(): readonly GenerationAbortEntry[];
  /** Whether an entry names the node as the running one or as its target. */
  isRunning(nodeId: string): boolean;
  /** Aborts and removes every entry that names the node as the running one or as its target. */
  stop(nodeId: string): GenerationAbortEntry[];
  /** Told after each change of the entries. */
  subscribe(listener: () => void): () => void;
}

export type NoticeKind = "success" | "error" | "warning" | "info" | "loading";
export interface NoticeOptions {
  /** Replaces the earlier notice with this key. */
  key?: string;
  /** Seconds; 0 keeps the notice until it is replaced or closed. */
  duration?: number;
}
export type Notify = (kind: NoticeKind, text: string, options?: NoticeOptions) => void;

/**
 * Everything that a generation needs of the canvas it works on. The page and the tests drive the flows through
 * it, and the flows always read the newest lists.
 */
export interface CanvasHost {
  readonly projectId: string;
  readonly canvasId: string;
  projectTitle(): string;
  workspacePath(): string | undefined;
  getNodes(): readonly CanvasNode[];
  getConnections(): readonly Connection[];
  setNodes(update: (nodes: readonly CanvasNode[]) => readonly CanvasNode[]): void;
  setConnections(update: (connections: readonly Connection[]) => readonly Connection[]): void;
  getSelection(): readonly string[];
  select(nodeIds: readonly string[]): void;
  selectConnection(connectionId: string | null): void;
  expandStack(nodeId: string, expanded: boolean): void;
  openPanel(nodeId: string | null): void;
  /** Writes the canvas as it is now; fails when it could not be kept. */
  saveNow(): Promise<void>;
  readonly aborts: GenerationAborts;
  config(): AiConfig;
  /** Opens the settings where a missing key or model is entered. */
  openSettings(promptContinue: boolean): void;
  t(key: MessageKey, params?: MessageParams): string;
  notify: Notify;
}
