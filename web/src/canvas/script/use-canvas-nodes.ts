import { useEffect, useMemo, useRef, useSyncExternalStore } from "react";
import type { CanvasNode } from "../../types/canvas.ts";
import { useCanvas } from "../open/canvas-context.ts";

/**
 * Some nodes of the open canvas by their ids, wherever they stand, with media that can be shown. Renders again only
 * when one of these changes; a new list of the same ids is none.
 */
export function useCanvasNodes(ids: readonly string[]): ReadonlyMap<string, CanvasNode> {
  const { board, media } = useCanvas();
  const key = ids.join();
  const wanted = useMemo(() => key.split(",").filter(Boolean), [key]);
  const last = useRef<ReadonlyMap<string, CanvasNode>>(new Map());
  const nodes = useSyncExternalStore(board.subscribe, () => {
    const present = wanted.flatMap((id) => board.node(id) ?? []);
    const known = last.current;
    const isSame = present.length === known.size && present.every((node) => known.get(node.id) === node);
    if (!isSame) last.current = new Map(present.map((node) => [node.id, node]));
    return last.current;
  });
  // An address ends with its page, and only nodes near the view get a new one by themselves.
  const present = [...nodes.keys()].join();
  useEffect(() => void media.ready(present.split(",").filter(Boolean)), [media, present]);
  return nodes;
}
