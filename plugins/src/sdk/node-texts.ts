import { useRef } from "./jsx-runtime.ts";
import type { NodeContext, NodeToolbarItem } from "./types.ts";

/** Whoever else writes into the node may have written anything. */
export function contentOf({ node }: NodeContext): string {
  const { content } = node.metadata;
  return typeof content === "string" ? content : "";
}

/**
 * The texts that flow into a node, one below the other. Pictures and films have an address of this page there, which
 * says nothing to a reader and opens nowhere else.
 */
export const upstreamText = (ctx: NodeContext): string =>
  ctx
    .getUpstream()
    .flatMap(({ metadata: { content } }) => (content && !`${content}`.startsWith("blob:") ? content : []))
    .join("\n");

/** A pointer at work inside a node neither drags it nor moves the canvas. */
export const KEEPS_POINTER = {
  "data-canvas-no-zoom": "",
  onMouseDown: (event: { stopPropagation(): void }) => event.stopPropagation(),
  onPointerDown: (event: { stopPropagation(): void }) => event.stopPropagation(),
  onWheel: (event: { stopPropagation(): void }) => event.stopPropagation(),
};

/** Switches between the source of a node and what it shows. */
export function editToggle(ctx: NodeContext, id: string, source: string): NodeToolbarItem {
  const isEditing = ctx.node.metadata.editing === true;
  return {
    id,
    label: isEditing ? "预览" : "编辑",
    icon: isEditing ? "👁" : "✎",
    title: isEditing ? "预览渲染结果" : `编辑 ${source} 源码`,
    active: isEditing,
    onClick: () => ctx.updateMetadata({ editing: !isEditing }),
  };
}

/** For the `ref` of a field that opens because the user wants to write. */
export const takeFocus = (field: HTMLElement | null): void => field?.focus({ preventScroll: true });

/**
 * The `ref` for the field of a node that remembers to be open. When it comes into view like that, someone may be typing
 * elsewhere.
 */
export function useFieldRef({ node }: NodeContext): typeof takeFocus | undefined {
  const isOpenedHere = useRef(false);
  if (!node.metadata.editing) isOpenedHere.current = true;
  return isOpenedHere.current ? takeFocus : undefined;
}
