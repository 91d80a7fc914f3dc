import { isAtWork } from "../../lib/script/node-picture.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import type { CanvasContent } from "./board.ts";

const mediaOf = ({ metadata: { content, images = [] } }: CanvasNode): string[] =>
  [{ content }, ...images].flatMap((medium) => medium.content || []);

const isGenerated = ({ metadata: { typedPrompt, generationType, references } }: CanvasNode): boolean =>
  Boolean(typedPrompt || generationType || references);

/** What undo has taken away together with the steps that made its nodes, though it was paid for or is being made. */
export function undoneResults(undone: readonly CanvasContent[], { nodes }: CanvasContent): CanvasNode[] {
  const ids = new Set(nodes.map(({ id }) => id));
  const gone = new Map<string, CanvasNode>();
  for (const node of undone.flatMap((content) => content.nodes)) {
    if (!ids.has(node.id) && (isAtWork(node) || isGenerated(node))) gone.set(node.id, node);
  }
  if (gone.size === 0) return [];
  // A copy is no loss.
  const shown = new Set(nodes.flatMap(mediaOf));
  return [...gone.values()].filter((node) => isAtWork(node) || mediaOf(node).some((medium) => !shown.has(medium)));
}
