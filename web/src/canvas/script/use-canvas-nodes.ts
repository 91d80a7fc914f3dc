import { useMemo, useRef, useSyncExternalStore } from "react";
import type { CanvasNode } from "../../types/canvas.ts";
import { useCanvas } from "../open/canvas-context.ts";

type Nodes = ReadonlyMap<string, CanvasNode>;

/**
 * Some nodes of the open canvas by their ids, wherever they stand. Renders again only when one of these changes; a new
 * list of the same ids is none.
 */
export function useNodeRecords(ids: readonly string[]): Nodes {
  const { board } = useCanvas();
  const key = ids.join();
  const wanted = useMemo(() => [...new Set(key.split(",").filter(Boolean))], [key]);
  const last = useRef<Nodes>(new Map());
  return useSyncExternalStore(board.subscribe, () => {
    const present = wanted.flatMap((id) => board.node(id) ?? []);
    const known = last.current;
    const isSame = present.length === known.size && present.every((node) => known.get(node.id) === node);
    if (!isSame) last.current = new Map(present.map((node) => [node.id, node]));
    return last.current;
  });
}
