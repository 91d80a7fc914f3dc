import { nodeId } from "../../../lib/ids.ts";
import type { CanvasNode } from "../../../types/canvas.ts";
import { copyMetadata } from "../gestures/clipboard.ts";
import { selectOnly } from "../gestures/selection.ts";
import type { OpenCanvas } from "../open-canvas.ts";

const OFFSET = 36;

/** Adds a copy of one node, a little down and right. A group's members stay where they are. */
export function duplicateNode({ board }: OpenCanvas, id: string): void {
  const source = board.node(id);
  if (!source) return;
  const copyId = nodeId(source.type);
  const copy: CanvasNode = {
    ...source,
    id: copyId,
    title: `${source.title} Copy`,
    position: { x: source.position.x + OFFSET, y: source.position.y + OFFSET },
    metadata: copyMetadata(source.metadata, new Map([[id, copyId]])),
  };
  board.edit(({ nodes }) => ({ nodes: [...nodes, copy] }));
  selectOnly(board, [copy.id], copy.type === "group" ? null : copy.id);
}
