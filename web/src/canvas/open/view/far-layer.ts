import type { CanvasNode } from "../../../types/canvas.ts";
import type { Board } from "../board.ts";

/**
 * Whole tiles come and go, so that most frames of a pan change no element, and a change lays out its own tile alone.
 */
export const FAR_TILE = 2048;

/**
 * Nodes too small to be read: one element each, made and moved without React, so that thousands fit into a view.
 * They carry `data-node-id` like any frame and can be pressed, dragged and selected.
 */
export function createFarLayer(board: Board, dress: (id: string, element: HTMLElement) => void) {
  const elements = new Map<string, HTMLElement>();
  const tiles = new Map<string, HTMLElement>();
  let host: HTMLElement | null = null;

  const tileOf = ({ type, position }: CanvasNode): HTMLElement | null => {
    const isGroup = type === "group";
    const key = isGroup ? type : `${Math.floor(position.x / FAR_TILE)},${Math.floor(position.y / FAR_TILE)}`;
    const known = tiles.get(key);
    if (known || !host) return known ?? null;
    const tile = host.ownerDocument.createElement("div");
    tile.className = "canvas-tile";
    tiles.set(key, tile);
    if (isGroup) host.prepend(tile);
    else host.append(tile);
    return tile;
  };
  const paint = ({ position, width, height, metadata }: CanvasNode, { style }: HTMLElement) => {
    // All stand in the one cell of their tile's grid: with thousands in view, a positioned element each would cost
    // four times the work for every frame.
    style.margin = `${position.y}px 0 0 ${position.x}px`;
    style.width = `${width}px`;
    style.height = `${height}px`;
    style.setProperty("--far-fill", metadata.content ? "var(--node-faint)" : "");
  };
  const add = (id: string) => {
    const node = board.node(id);
    const tile = node && tileOf(node);
    if (!tile) return;
    const element = tile.ownerDocument.createElement("div");
    element.className = "canvas-node";
    element.dataset.nodeId = id;
    paint(node, element);
    dress(id, element);
    elements.set(id, element);
    tile.append(element);
  };
  const drop = (id: string) => {
    elements.get(id)?.remove();
    elements.delete(id);
  };

  return {
    element: (id: string) => elements.get(id),
    entries: () => elements.entries(),
    add,
    drop,
    refresh(id: string) {
      const [node, element] = [board.node(id), elements.get(id)];
      if (node && element) paint(node, element);
    },
    /** Shows a simple face for every node near the view that has no whole frame. */
    show(near: ReadonlySet<string>, hasFrame: (id: string) => boolean) {
      for (const id of elements.keys()) if (!near.has(id)) drop(id);
      for (const id of near) if (!elements.has(id) && !hasFrame(id)) add(id);
      for (const [key, tile] of tiles) {
        if (tile.childElementCount > 0) continue;
        tile.remove();
        tiles.delete(key);
      }
    },
    mount(element: HTMLElement) {
      host = element;
      return () => {
        for (const tile of tiles.values()) tile.remove();
        tiles.clear();
        elements.clear();
        host = null;
      };
    },
  };
}
