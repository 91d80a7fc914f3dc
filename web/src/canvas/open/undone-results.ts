import { isAtWork } from "../../lib/script/node-picture.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import type { CanvasContent } from "./board.ts";

const mediaOf = ({ metadata: { content, images = [] } }: CanvasNode): string[] =>
  [{ content }, ...images].flatMap((medium) => medium.content || []);

const isGenerated = ({ metadata: { typedPrompt, generationType, references } }: CanvasNode): boolean =>
  Boolean(typedPrompt || generationType || references);

/** What an undo has taken away together with the step that made its node, though it was paid for or is being made. */
export function undoneResults(undone: CanvasContent, { nodes }: CanvasContent): CanvasNode[] {
  const ids = new Set(nodes.map(({ id }) => id));
  const gone = undone.nodes.filter((node) => !ids.has(node.id) && (isAtWork(node) || isGenerated(node)));
  if (gone.length === 0) return gone;
  // A copy is no loss.
  const shown = new Set(nodes.flatMap(mediaOf));
  return gone.filter((node) => isAtWork(node) || mediaOf(node).some((medium) => !shown.has(medium)));
}
