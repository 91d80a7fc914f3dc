import { customAlphabet } from "nanoid";
import { isFields } from "../../../lib/fields.ts";
import { copyScriptLinks } from "../../../lib/script/copy-links.ts";
import { nodesBounds } from "../../../project/graph/groups.ts";
import { MENTION_PATTERN, nodeToken } from "../../../project/graph/mention-tokens.ts";
import { registerStorageReferences } from "../../../project/media/storage-references.ts";
import { withoutRun } from "../../../project/model/without-run.ts";
import type { CanvasNode, Connection, NodeMetadata } from "../../../types/canvas.ts";
import type { OpenCanvas } from "../open-canvas.ts";
import { adoptForeignMedia } from "./copy-media.ts";
import { selectOnly } from "./selection.ts";

const suffix = customAlphabet("0123456789abcdefghijklmnopqrstuvwxyz", 5);
const COPY = " Copy";

interface NodeClipboard {
  projectId: string;
  nodes: readonly CanvasNode[];
  connections: readonly Connection[];
}
/** The system's clipboard never holds nodes. This one outlives the canvas, so that nodes can be taken to another one. */
let clipboard: NodeClipboard | null = null;
// Whoever pastes needs the media too, even when the copied nodes are deleted by then.
registerStorageReferences("canvas-clipboard", () => clipboard);

export const originalTitle = (title: string): string => (title.endsWith(COPY) ? title.slice(0, -COPY.length) : title);
const copyTitle = (title: string): string => originalTitle(title) + COPY;

/** A copy has its own life: no run will ever deliver into it, and only what was copied with it belongs to it. */
export const copyMetadata = (source: NodeMetadata, ids: ReadonlyMap<string, string> = new Map()): NodeMetadata =>
  renameMentions(withoutRun(copyScriptLinks(source, ids)), ids);

/** False when nothing is selected. */
export function copySelection({ projectId, board }: OpenCanvas): boolean {
  const { nodes, connections, selectedNodeIds: ids } = board.getState();
  if (ids.size === 0) return false;
  clipboard = {
    projectId,
    nodes: nodes.filter((node) => ids.has(node.id)),
    connections: connections.filter((line) => ids.has(line.fromNodeId) && ids.has(line.toNodeId)),
  };
  return true;
}

/** What is said of copied nodes, in prompts and beside them, is said of the copies: the copied connections bring those. */
function renameMentions(metadata: NodeMetadata, ids: ReadonlyMap<string, string>): NodeMetadata {
  const rename = (text: string) =>
    text.replace(MENTION_PATTERN, (token, kind: string, id: string) => {
      const copy = kind === "node" && ids.get(id);
      return copy ? nodeToken(copy) : token;
    });
  const { prompt, typedPrompt: typed, composerContent, mentions, reference3dViews: views } = metadata;
  const copyOf = (id: string) => ids.get(id) ?? id;
  const nodes = Object.entries(mentions?.nodes ?? {}).map(([label, id]) => [label, copyOf(id)] as const);
  return {
    ...metadata,
    ...(mentions && { mentions: { ...mentions, nodes: Object.fromEntries(nodes) } }),
    ...(isFields(views) && {
      reference3dViews: Object.fromEntries(Object.entries(views).map(([id, view]) => [copyOf(id), view])),
    }),
    ...(prompt && { prompt: rename(prompt) }),
    ...(typed && { typedPrompt: { text: rename(typed.text), sent: rename(typed.sent) } }),
    ...(composerContent && { composerContent: rename(composerContent) }),
  };
}

/** Copies of nodes with the connections between them, their common middle on the given point. */
export function copyNodes(
  source: Pick<NodeClipboard, "nodes" | "connections">,
  centre: { x: number; y: number },
  now = Date.now(),
): { nodes: CanvasNode[]; connections: Connection[] } {
  const { left, top, right, bottom } = nodesBounds(source.nodes);
  const [dx, dy] = [centre.x - (left + right) / 2, centre.y - (top + bottom) / 2];
  const ids = new Map(source.nodes.map((node, i) => [node.id, `${node.type}-${now}-${i}-${suffix()}`]));
  const nodes = source.nodes.map((node): CanvasNode => {
    const { groupId, ...metadata } = copyMetadata(node.metadata, ids);
    const newGroup = groupId && ids.get(groupId);
    return {
      ...node,
      id: ids.get(node.id) ?? node.id,
      title: copyTitle(node.title),
      position: { x: node.position.x + dx, y: node.position.y + dy },
      metadata: newGroup ? { ...metadata, groupId: newGroup } : metadata,
    };
  });
  const connections = source.connections.flatMap((line, i) => {
    const [fromNodeId, toNodeId] = [ids.get(line.fromNodeId), ids.get(line.toNodeId)];
    return fromNodeId && toNodeId ? [{ ...line, id: `conn-${now}-${i}-${suffix()}`, fromNodeId, toNodeId }] : [];
  });
  return { nodes, connections };
}

/** Puts the copied nodes into the middle of the view; false when none were copied. */
export function pasteNodes(canvas: OpenCanvas): boolean {
  const { board, camera, projectId } = canvas;
  if (!clipboard || clipboard.nodes.length === 0) return false;
  const pasted = copyNodes(clipboard, camera.centre());
  board.edit((state) => ({
    nodes: [...state.nodes, ...pasted.nodes],
    connections: [...state.connections, ...pasted.connections],
  }));
  const [first] = pasted.nodes;
  selectOnly(
    board,
    pasted.nodes.map((node) => node.id),
    first && first.type !== "group" ? first.id : null,
  );
  if (clipboard.projectId !== projectId) void adoptForeignMedia(canvas, pasted.nodes);
  return true;
}
