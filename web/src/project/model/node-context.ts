import type { ReactNode } from "react";
import type {
  CanvasNode,
  CanvasOpReceipt,
  CanvasSnapshot,
  Connection,
  GenerationMode,
  NodeMetadata,
} from "../../types/canvas.ts";
import type { CanvasPalette } from "../../ui/theme/canvas-palette.ts";
import type { CanvasAssetTarget } from "../media/project-assets.ts";

interface Asked {
  /** A channel's id and a model's name, joined by "::"; otherwise the configured one. */
  model?: string;
  signal?: AbortSignal;
}
interface WithPictures extends Asked {
  size?: string;
  /** Addresses of pictures. */
  references?: readonly string[];
}

/** The configured models. When one isn't ready, the settings open and the call fails. */
export interface NodeAi {
  generateImage(prompt: string, options?: WithPictures & { count?: number }): Promise<{ images: string[] }>;
  generateVideo(
    prompt: string,
    options?: WithPictures & { seconds?: number | string },
  ): Promise<{ url: string; mimeType: string; width?: number; height?: number; durationMs?: number }>;
  /** `onDelta` gets each new piece of the answer. */
  generateText(
    prompt: string,
    options?: Asked & { system?: string; onDelta?(piece: string): void },
  ): Promise<{ text: string }>;
  listModels(capability: GenerationMode): Promise<{ value: string; label: string }[]>;
  defaultModel(capability: GenerationMode): Promise<string>;
}

/** What the canvas page gives to the body, the panel and the toolbar of a node with a type of its own. */
export interface NodeContext {
  readonly node: CanvasNode;
  /** The colours of the canvas. */
  readonly theme: CanvasPalette;
  /** The zoom of the canvas. */
  readonly scale: number;
  /** Always false for panels and toolbars. */
  readonly isSelected: boolean;
  updateMetadata(patch: NodeMetadata): void;
  updateNode(patch: Partial<CanvasNode>): void;
  getNode(id: string): CanvasNode | null;
  getNodes(): readonly CanvasNode[];
  getConnections(): readonly Connection[];
  getUpstream(): CanvasNode[];
  getDownstream(): CanvasNode[];
  /** Changes the canvas as one step of undo. Answers with the canvas as it is then, and a receipt for each operation. */
  applyOps(ops: readonly object[]): Promise<Partial<CanvasSnapshot> & { receipts: CanvasOpReceipt[] }>;
  /** Events among plug-ins, and those of the canvas itself. */
  emit(name: string, payload?: unknown): void;
  on(name: string, handler: (payload: unknown) => void): () => void;
  readonly ai: NodeAi;
  /** Shared by all nodes of one plug-in. */
  readonly storage: {
    get(key: string): Promise<unknown>;
    set(key: string, value: unknown): Promise<void>;
    remove(key: string): Promise<void>;
  };
  /** Keeps a picture as those of the canvas are kept; answers the metadata by which a node holds it. */
  storeImage(picture: File): Promise<NodeMetadata>;
  /** Where a medium belongs that a node wants to keep. */
  assetWriteContext(source: CanvasAssetTarget["source"], nodeId?: string): CanvasAssetTarget;
  open3dPreview(): void;
  openPanel(): void;
  closePanel(): void;
}

export interface NodeToolbarItem {
  id: string;
  /** The tooltip. */
  title: string;
  label: string;
  icon: ReactNode;
  active?: boolean;
  onClick(): void;
}
