import { useRef } from "react";
import type { CanvasNode } from "../../../types/canvas.ts";
import { useCanvasState } from "../../open/canvas-context.ts";

const looksSame = (a: CanvasNode, b: CanvasNode | undefined): boolean =>
  a === b || (a.id === b?.id && a.metadata === b.metadata && a.title === b.title && a.type === b.type);

/** The canvas's nodes, the same list until something changes that a list of them shows: a drag draws nothing anew. */
export function useListedNodes(): readonly CanvasNode[] {
  const listed = useRef<readonly CanvasNode[]>([]);
  return useCanvasState(({ nodes }) => {
    const before = listed.current;
    const isSame =
      before === nodes ||
      (before.length === nodes.length && before.every((node, index) => looksSame(node, nodes[index])));
    if (!isSame) listed.current = nodes;
    return listed.current;
  });
}
