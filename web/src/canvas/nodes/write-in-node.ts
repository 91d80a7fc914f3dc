import { flushSync } from "react-dom";
import { BUILTIN_OWNER, getNodeTypeOwner } from "../../project/model/node-registry.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import { keyOwner } from "../../ui/controls/key-owner.ts";
import { togglePanel } from "../open/actions/change-node.ts";
import type { OpenCanvas } from "../open/open-canvas.ts";
import { revealPanel } from "../open/view/reveal-panel.ts";
import { openPrompt } from "../prompt/open-prompt.ts";
import { hasPanel } from "./frame/node-panel.tsx";
import { createNodeContext } from "./node-context.ts";

/** While a text is written, each piece that arrives takes the place of all that stands there. */
export const canWriteText = ({ type, metadata }: CanvasNode): boolean =>
  type === "text" && metadata.status !== "loading";

/** Plug-ins without a panel open a field in their node when it says so. */
const hasOwnField = ({ type }: CanvasNode) => getNodeTypeOwner(type) !== BUILTIN_OWNER;

/** The node that letters are meant for which are typed on the canvas: the one with the open panel, or selected alone. */
export function nodeToWriteIn({ board }: OpenCanvas): CanvasNode | undefined {
  const { editor, referenceTargetId, dialogNodeId, selectedNodeIds } = board.getState();
  if (editor || referenceTargetId || document.fullscreenElement) return undefined;
  if (keyOwner() !== "canvas") return undefined;
  if (dialogNodeId) return board.node(dialogNodeId);
  const [id] = selectedNodeIds.size === 1 ? selectedNodeIds : [];
  const node = board.node(id);
  const canWrite = node?.type === "text" ? canWriteText(node) : node && (hasPanel(node) || hasOwnField(node));
  return canWrite ? node : undefined;
}

function ownField(canvas: OpenCanvas, node: CanvasNode): HTMLElement | null {
  const find = () => canvas.frames.element(node.id)?.querySelector<HTMLElement>(".node-content textarea") ?? null;
  if (node.type === "text") {
    flushSync(() => canvas.board.set({ editedTextId: node.id }));
    return find();
  }
  const { updateMetadata } = createNodeContext(canvas, node);
  flushSync(() => updateMetadata({ editing: true }));
  const field = find();
  if (!field) updateMetadata({ editing: false });
  return field;
}

/** The field for the words of that node, opened if need be: the prompt of its panel, or its own text. */
export function fieldToWriteIn(canvas: OpenCanvas, node: CanvasNode): HTMLElement | null {
  const { board } = canvas;
  if (board.getState().dialogNodeId === node.id) revealPanel(canvas, node.id);
  else if (node.type === "text" || !hasPanel(node)) return ownField(canvas, node);
  else flushSync(() => togglePanel(board, node.id));
  return openPrompt(canvas, node.id);
}
