import type { ComponentType, ReactNode } from "react";
import { create } from "zustand";
import type { CanvasNode, GenerationMode, NodeMetadata, NodeResource, Size } from "../../types/canvas.ts";
import type { NodeContext, NodeToolbarItem } from "./node-context.ts";

export const BUILTIN_OWNER = "builtin";

/** Everything the canvas knows of a node type. Only the first three fields are needed to make a node. */
export interface NodeTypeDefinition {
  type: string;
  title: string;
  defaultSize: Size;
  defaultMetadata?: NodeMetadata;
  icon?: ReactNode;
  description?: string;
  minimapColor?: string;
  Content?: ComponentType<{ ctx: NodeContext }>;
  /** Takes the place of the built-in panel below the node. */
  Panel?: ComponentType<{ ctx: NodeContext; onClose(): void }>;
  autoOpenPanel?: boolean;
  useBuiltinPanel?: { mode: GenerationMode; promptPrefix?: string; writeBackToSelf?: boolean };
  hidePanel?: boolean;
  toolbar?(ctx: NodeContext): NodeToolbarItem[];
  /** The body takes the pointer only while the node is empty or its `interactive` flag is on. */
  interactionToggle?: boolean;
  forceInteractive?(node: CanvasNode): boolean;
  transparentBackground?: boolean;
  keepAspectRatio?(node: CanvasNode): boolean;
  hasSourceHandle?: boolean;
  resource?(node: CanvasNode): NodeResource | null | undefined;
  referenceKind?: NodeResource["kind"];
  showInCreateMenu?: boolean;
  /** A true result stops the event. */
  onDoubleClick?(ctx: NodeContext): boolean;
}

const definitions = new Map<string, NodeTypeDefinition>();
const owners = new Map<string, string>();

/** Rises with every change of the registry; whoever lists node types subscribes to it. */
export const useNodeTypeRegistryVersion = create<{ version: number }>()(() => ({ version: 0 }));
const raiseVersion = () => useNodeTypeRegistryVersion.setState(({ version }) => ({ version: version + 1 }));

export function registerNodeTypes(types: readonly NodeTypeDefinition[], owner: string = BUILTIN_OWNER): void {
  for (const definition of types) {
    definitions.set(definition.type, definition);
    owners.set(definition.type, owner);
  }
  raiseVersion();
}

export function unregisterNodeTypes(owner: string): void {
  for (const [type, registrant] of [...owners]) {
    if (registrant !== owner) continue;
    definitions.delete(type);
    owners.delete(type);
  }
  raiseVersion();
}

export const getNodeTypeDefinition = (type: string): NodeTypeDefinition | undefined => definitions.get(type);
export const getNodeTypeOwner = (type: string): string => owners.get(type) ?? BUILTIN_OWNER;
export const listNodeTypeDefinitions = (): NodeTypeDefinition[] => [...definitions.values()];
export const hasNodeType = (type: string): boolean => definitions.has(type);
