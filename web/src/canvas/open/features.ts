import type { ComponentType } from "react";
import { create } from "zustand";
import type { AiConfig } from "../../types/ai-config.ts";
import type { CanvasNode, GenerationMode, NodeMetadata } from "../../types/canvas.ts";
import type { CanvasEditor } from "./board.ts";
import type { CanvasHost } from "./host-contract.ts";

export interface EditorProps {
  node: CanvasNode;
  itemId?: string;
  onClose(): void;
}
export interface GroupBatch {
  /** The films that would be made now. */
  start: readonly CanvasNode[];
  /** How many members have their film already. */
  skipped: number;
}

/**
 * Work on nodes that other parts of the program bring with them. What a control needs for its work decides whether
 * the control is there.
 */
export interface NodeFeatures {
  generate?(host: CanvasHost, nodeId: string, mode: GenerationMode, prompt: string): Promise<void>;
  /** Makes a failed node, or one of its pictures, once more; a result that waits elsewhere is fetched instead. */
  retry?(host: CanvasHost, nodeId: string, itemId?: string): Promise<void>;
  planGroupBatch?(members: readonly CanvasNode[]): GroupBatch;
  startGroupBatch?(host: CanvasHost, groupId: string): Promise<void>;
  /** What a new node takes over from the user's settings, beyond its type's own values. */
  newNodeSettings?(config: AiConfig, type: string): NodeMetadata;
  /** What opens below a node. */
  Panel?: ComponentType<{ nodeId: string }>;
  /** The face of a configuration node. */
  ConfigBody?: ComponentType<{ nodeId: string }>;
  editors: Partial<Record<CanvasEditor["kind"], ComponentType<EditorProps>>>;
}

const useFeatures = create<NodeFeatures>()(() => ({ editors: {} }));

/** Called once by each part, when the page starts. */
export const provideNodeFeatures = ({ editors, ...work }: Partial<NodeFeatures>): void =>
  useFeatures.setState((state) => ({ ...work, editors: { ...state.editors, ...editors } }));

export const nodeFeatures = (): NodeFeatures => useFeatures.getState();
export const useNodeFeature = <K extends keyof NodeFeatures>(name: K): NodeFeatures[K] =>
  useFeatures((state) => state[name]);
