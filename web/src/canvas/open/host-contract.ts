import type { AiConfig } from "../../types/ai-config.ts";
import type { CanvasNode, CanvasSnapshot, Connection } from "../../types/canvas.ts";
import type { MessageKey, MessageParams } from "../../ui/i18n/runtime.ts";

export interface GenerationAbortEntry {
  targetNodeId: string;
  originNodeId: string;
  controller: AbortController;
}

/** The running generations of one canvas, one entry for each node that is being written to. */
export interface GenerationAborts {
  /** Aborts a different controller that the target already has. */
  register(target: string, origin: string, controller?: AbortController): AbortController;
  /** Removes the target's entry only while it still holds that controller. */
  release(target: string, controller: AbortController): void;
  entries(): readonly GenerationAbortEntry[];
  /** Whether an entry names the node as its origin or its target. */
  isRunning(nodeId: string): boolean;
  /** Aborts and removes every entry that names the node as its origin or its target. */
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

/** What an edit can change of a canvas. */
export type CanvasEdit = Partial<Pick<CanvasSnapshot, "nodes" | "connections" | "selectedNodeIds" | "viewport">>;

/**
 * Everything that a flow needs of the canvas it works on, open or not; it always reads the newest lists. A plain
 * object: a flow that must leave something alone gets a copy, `{ ...host, select: () => {} }`.
 */
export interface CanvasHost {
  readonly canvasId: string;
  /** The project that the canvas is in now. */
  projectId(): string;
  projectTitle(): string;
  workspacePath(): string | undefined;
  /** Whether the user sees the canvas. */
  isOpen(): boolean;
  /** The canvas as it is now; nothing when it was deleted. Its lists are never changed in place. */
  snapshot(): CanvasSnapshot | undefined;
  /** One step of undo. On a closed canvas, which has no selection, it changes what is stored. */
  edit(change: (now: CanvasSnapshot) => CanvasEdit): void;
  getNodes(): readonly CanvasNode[];
  getConnections(): readonly Connection[];
  /** What happens by itself, like a result that arrives: no step of undo, and no undo takes it away. */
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
