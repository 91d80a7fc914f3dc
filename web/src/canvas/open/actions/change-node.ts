import { withText } from "../../../project/model/node-results.ts";
import type { CanvasNode, NodeMetadata } from "../../../types/canvas.ts";
import type { Board } from "../board.ts";

/**
 * Replaces one node by what the function makes of it, as something the user did. The same node is no change. Letters
 * name the field of the node that they are typed into.
 */
export function changeNode(
  board: Board,
  id: string,
  change: (node: CanvasNode) => CanvasNode,
  field?: "text" | "prompt",
): void {
  const before = board.node(id);
  const after = before && change(before);
  if (!after || after === before) return;
  const typedInto = field && `${id}:${field}`;
  board.edit(({ nodes }) => ({ nodes: nodes.map((node) => (node.id === id ? after : node)) }), { typedInto });
}

export const changeMetadata = (board: Board, id: string, patch: NodeMetadata, field?: "prompt"): void =>
  changeNode(board, id, (node) => ({ ...node, metadata: { ...node.metadata, ...patch } }), field);

export const renameNode = (board: Board, id: string, title: string): void =>
  changeNode(board, id, (node) => ({ ...node, title }));

export const writeText = (board: Board, id: string, content: string): void =>
  changeNode(board, id, (node) => ({ ...node, metadata: withText(node.metadata, content) }), "text");

export const DEFAULT_FONT_SIZE = 14;
const [SMALLEST_FONT, LARGEST_FONT, FONT_STEP] = [10, 32, 2];
export const stepFontSize = (board: Board, id: string, direction: 1 | -1): void =>
  changeNode(board, id, (node) => {
    const size = (node.metadata.fontSize || DEFAULT_FONT_SIZE) + direction * FONT_STEP;
    const fontSize = Math.min(LARGEST_FONT, Math.max(SMALLEST_FONT, size));
    return fontSize === node.metadata.fontSize ? node : { ...node, metadata: { ...node.metadata, fontSize } };
  });

/** A picture that keeps its ratio again takes it at once, about its middle. */
export const toggleFreeResize = (board: Board, id: string): void =>
  changeNode(board, id, (node) => {
    const { naturalWidth, naturalHeight, freeResize } = node.metadata;
    const metadata = { ...node.metadata, freeResize: !freeResize };
    if (!freeResize || node.type !== "image") return { ...node, metadata };
    const height = node.width / ((naturalWidth || node.width) / (naturalHeight || node.height || 1));
    const y = node.position.y + (node.height - height) / 2;
    return { ...node, metadata, height, position: { ...node.position, y } };
  });

/** Who opens a panel by its button wants to write in it, as with a new node. */
export function togglePanel({ getState, set }: Board, id: string): void {
  const opened = getState().dialogNodeId === id ? null : id;
  set({ dialogNodeId: opened, freshNodeId: opened });
}
