import type { ReactNode } from "react";
import type { CanvasNode, Connection, NodeMetadata } from "../../types/canvas.ts";

/** What the canvas page gives to the body, the panel and the toolbar of a node with a type of its own. */
export interface NodeContext {
  readonly node: CanvasNode;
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
