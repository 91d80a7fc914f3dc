import type { ComponentType } from "react";
import { useCanvas, useCanvasState } from "../page/canvas-context.ts";
import type { CanvasEditor } from "../page/canvas-document.ts";
import { type EditorProps, useNodeFeature } from "./features.ts";
import { ImagePreviewDialog } from "./image-preview-dialog.tsx";
import { NodeInfoDialog } from "./node-info-dialog.tsx";

const OWN_EDITORS: Partial<Record<CanvasEditor["kind"], ComponentType<EditorProps>>> = {
  info: NodeInfoDialog,
  preview: ImagePreviewDialog,
};

/** The one dialog or editor that stands over the canvas. */
export function EditorHost() {
  const { document } = useCanvas();
  const editor = useCanvasState((state) => state.editor);
  // The whole record, its place too: editors put their results beside the node.
  const node = useCanvasState((state) => (state.editor ? document.node(state.editor.nodeId) : undefined));
  const editors = useNodeFeature("editors");
  const Editor = editor && (OWN_EDITORS[editor.kind] ?? editors[editor.kind]);
  if (!Editor || !node) return null;
  const { nodeId, itemId } = editor;
  return <Editor key={nodeId} node={node} itemId={itemId} onClose={() => document.set({ editor: null })} />;
}
