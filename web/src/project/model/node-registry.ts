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
  useBuiltinPanel?: {
    mode: GenerationMode;
    promptPrefix?: string;
    writeBackToSelf?: boolean;
    /** How large its picture is where the user has chosen no size for the node. */
    pictureSize?: Size;
  };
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

interface Registration {
  owner: string;
  definition: NodeTypeDefinition;
}
/** The last one of a type counts; when its owner goes, the one before it holds again. */
const registrations = new Map<string, Registration[]>();
const registrationOf = (type: string): Registration | undefined => registrations.get(type)?.at(-1);

interface Registry {
  /** Rises with every change; whoever lists node types subscribes to it. */
  version: number;
  /** False while plug-ins are being started: a type that isn't known yet may still come. */
  isComplete: boolean;
}
export const useNodeTypeRegistryVersion = create<Registry>()(() => ({ version: 0, isComplete: true }));
const raiseVersion = () => useNodeTypeRegistryVersion.setState(({ version }) => ({ version: version + 1 }));

export function registerNodeTypes(types: readonly NodeTypeDefinition[], owner: string = BUILTIN_OWNER): void {
  for (const definition of types) {
    const others = (registrations.get(definition.type) ?? []).filter((one) => one.owner !== owner);
    registrations.set(definition.type, [...others, { owner, definition }]);
  }
  raiseVersion();
}

export function unregisterNodeTypes(owner: string): void {
  for (const [type, known] of [...registrations]) {
    const others = known.filter((one) => one.owner !== owner);
    if (others.length > 0) registrations.set(type, others);
    else registrations.delete(type);
  }
  raiseVersion();
}

export const getNodeTypeDefinition = (type: string): NodeTypeDefinition | undefined => registrationOf(type)?.definition;
export const getNodeTypeOwner = (type: string): string => registrationOf(type)?.owner ?? BUILTIN_OWNER;
export const listNodeTypeDefinitions = (): NodeTypeDefinition[] =>
  [...registrations.values()].flatMap((known) => known.at(-1)?.definition ?? []);
export const hasNodeType = (type: string): boolean => registrations.has(type);

/** Whether the panel of such a node makes one picture, for the node itself. */
export function writesBackToSelf(type: string): boolean {
  const panel = getNodeTypeDefinition(type)?.useBuiltinPanel;
  return panel?.mode === "image" && panel.writeBackToSelf === true;
}
