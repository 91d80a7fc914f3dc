import type { CanvasNode, NodeMetadata } from "../../../types/canvas.ts";
import type { CanvasDocument } from "../canvas-document.ts";

/** Replaces one node by what the function makes of it, as something the user did. The same node is no change. */
export function changeNode(document: CanvasDocument, id: string, change: (node: CanvasNode) => CanvasNode): void {
  const before = document.node(id);
  const after = before && change(before);
  if (!after || after === before) return;
  document.edit(({ nodes }) => ({ nodes: nodes.map((node) => (node.id === id ? after : node)) }));
}

export const changeMetadata = (document: CanvasDocument, id: string, patch: NodeMetadata): void =>
  changeNode(document, id, (node) => ({ ...node, metadata: { ...node.metadata, ...patch } }));

export const renameNode = (document: CanvasDocument, id: string, title: string): void =>
  changeNode(document, id, (node) => ({ ...node, title }));

/** What is typed into a text node is also the text of the alternative that it shows. */
export const writeText = (document: CanvasDocument, id: string, content: string): void =>
  changeNode(document, id, (node) => {
    const { texts, primaryTextId } = node.metadata;
    const shown = texts?.find((item) => item.id === primaryTextId) ?? texts?.[0];
    return {
      ...node,
      metadata: {
        ...node.metadata,
        content,
        ...(texts && { texts: texts.map((item) => (item === shown ? { ...item, content } : item)) }),
      },
    };
  });

export const DEFAULT_FONT_SIZE = 14;
const [SMALLEST_FONT, LARGEST_FONT, FONT_STEP] = [10, 32, 2];
export const stepFontSize = (document: CanvasDocument, id: string, direction: 1 | -1): void =>
  changeNode(document, id, (node) => {
    const size = (node.metadata.fontSize || DEFAULT_FONT_SIZE) + direction * FONT_STEP;
    const fontSize = Math.min(LARGEST_FONT, Math.max(SMALLEST_FONT, size));
    return fontSize === node.metadata.fontSize ? node : { ...node, metadata: { ...node.metadata, fontSize } };
  });

/** A picture that keeps its ratio again takes it at once, about its middle. */
export const toggleFreeResize = (document: CanvasDocument, id: string): void =>
  changeNode(document, id, (node) => {
    const { naturalWidth, naturalHeight, freeResize } = node.metadata;
    const metadata = { ...node.metadata, freeResize: !freeResize };
    if (!freeResize || node.type !== "image") return { ...node, metadata };
    const height = node.width / ((naturalWidth || node.width) / (naturalHeight || node.height || 1));
    const y = node.position.y + (node.height - height) / 2;
    return { ...node, metadata, height, position: { ...node.position, y } };
  });

export const togglePanel = ({ getState, set }: CanvasDocument, id: string): void =>
  set({ dialogNodeId: getState().dialogNodeId === id ? null : id });
