import type { ComponentType } from "react";
import type { CanvasEditor } from "../open/board.ts";
import { useCanvas, useCanvasState } from "../open/canvas-context.ts";
import { type EditorProps, useEditors } from "../open/features.ts";
import { ImagePreviewDialog } from "./image-preview-dialog.tsx";
import { NodeInfoDialog } from "./node-info-dialog.tsx";

const OWN_EDITORS: Partial<Record<CanvasEditor["kind"], ComponentType<EditorProps>>> = {
  info: NodeInfoDialog,
  preview: ImagePreviewDialog,
};

/** The one dialog or editor that stands over the canvas. */
export function EditorHost() {
  const { board } = useCanvas();
  const editor = useCanvasState((state) => state.editor);
  // The whole record, its place too: editors put their results beside the node.
  const node = useCanvasState((state) => (state.editor ? board.node(state.editor.nodeId) : undefined));
  const editors = useEditors();
  const Editor = editor && (OWN_EDITORS[editor.kind] ?? editors[editor.kind]);
  if (!Editor || !node) return null;
  const { nodeId, itemId } = editor;
  // What ends late closes itself, and not what the user has opened since.
  const close = () => board.set((now) => (now.editor === editor ? { editor: null } : {}));
  return <Editor key={nodeId} node={node} itemId={itemId} onClose={close} />;
}
