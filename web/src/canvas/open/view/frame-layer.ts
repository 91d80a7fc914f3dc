import type { CanvasNode, Point, Rect } from "../../../types/canvas.ts";
import type { Board, CanvasState } from "../board.ts";
import { type Camera, VIEW_MARGIN } from "./camera.ts";
import { createFarLayer, FAR_TILE } from "./far-layer.ts";
import { nodeExtent } from "./node-extent.ts";
import { contains, overlaps, SpatialIndex } from "./spatial-index.ts";

/** Further out than this nobody can read a node's text or hit its buttons: it keeps a simple face. */
export const FAR_ZOOM = 0.2;
/** No more whole frames than this, whatever the board holds. */
export const MAX_FRAMES = 240;
/** Whole frames that may join in one animation frame, so that nothing halts: fewer where nobody looks yet. */
const SEEN_AT_ONCE = 16;
const UNSEEN_AT_ONCE = 4;

const wholeTiles = ({ x, y, width, height }: Rect): Rect => {
  const [left, top] = [Math.floor(x / FAR_TILE) * FAR_TILE, Math.floor(y / FAR_TILE) * FAR_TILE];
  return {
    x: left,
    y: top,
    width: Math.ceil((x + width) / FAR_TILE) * FAR_TILE - left,
    height: Math.ceil((y + height) / FAR_TILE) * FAR_TILE - top,
  };
};

interface Shift extends Point {
  ids: ReadonlySet<string>;
}

/**
 * Decides which nodes have a whole frame, and places, sizes and moves the elements of all of them.
 * React renders only when the list of whole frames changes.
 */
export interface FrameLayer {
  /** The nodes with a whole frame, in drawing order. */
  frames(): readonly string[];
  subscribe(listener: () => void): () => void;
  /** Takes over the element of a whole frame. */
  attach(id: string, element: HTMLElement): () => void;
  element(id: string): HTMLElement | undefined;
  /** The elements of the simple faces. */
  simple(): Iterable<[id: string, element: HTMLElement]>;
  /** Shows the nodes that far from their place, until the drag ends. */
  shift(shift: Shift | null): void;
  shifted(): Shift | null;
  onShift(listener: () => void): () => void;
  /** What lies in or reaches into the area. */
  find(area: Rect): Set<string>;
  /** Starts to draw the simple faces. */
  mount(host: HTMLElement): () => void;
  dispose(): void;
}

export function createFrameLayer(board: Board, camera: Camera): FrameLayer {
  const index = new SpatialIndex();
  const elements = new Map<string, HTMLElement>();
  const listeners = new Set<() => void>();
  const followers = new Set<() => void>();
  let near: ReadonlySet<string> = new Set();
  let order = new Map<string, number>();
  let frames: readonly string[] = [];
  let shift: Shift | null = null;
  let far = false;
  let opened = false;
  let next = 0;
  let lookedAt: Rect = { x: 0, y: 0, width: -1, height: -1 };
  let stale = true;

  const layout = (state: CanvasState) => (node: CanvasNode) =>
    index.put(node.id, nodeExtent(node, state.expandedBatchNodeIds.has(node.id)));
  const push = (id: string, { style }: HTMLElement) => {
    style.transform = shift?.ids.has(id) ? `translate(${shift.x}px,${shift.y}px)` : "";
  };
  const place = (id: string, element: HTMLElement) => {
    const node = board.node(id);
    if (!node) return;
    const { style } = element;
    style.left = `${node.position.x}px`;
    style.top = `${node.position.y}px`;
    style.width = `${node.width}px`;
    style.height = `${node.height}px`;
  };
  const dress = (id: string, element: HTMLElement) => {
    element.dataset.nodeType = board.node(id)?.type ?? "";
    push(id, element);
    const { selectedNodeIds } = board.getState();
    element.toggleAttribute("data-selected", selectedNodeIds.has(id));
  };
  const simple = createFarLayer(board, dress);
  const elementOf = (id: string) => elements.get(id) ?? simple.element(id);

  const find = (area: Rect) => {
    const found = index.find(area);
    if (!shift) return found;
    for (const id of shift.ids) {
      const node = board.node(id);
      if (!node) continue;
      const { x, y } = node.position;
      const moved = { x: x + shift.x, y: y + shift.y, width: node.width, height: node.height };
      if (overlaps(moved, area)) found.add(id);
      else found.delete(id);
    }
    return found;
  };

  /** Whole frames that stay although they are out of view or small: what is open, edited or played. */
  const isInUse = (id: string) => {
    const element = elements.get(id);
    if (!element) return false;
    if (element.contains(element.ownerDocument.activeElement)) return true;
    return [...element.querySelectorAll<HTMLMediaElement>("video,audio")].some((media) => !media.paused);
  };
  const inDrawingOrder = (ids: Iterable<string>) => [...ids].sort((a, b) => (order.get(a) ?? 0) - (order.get(b) ?? 0));

  const wholeFrames = (): Set<string> => {
    const { dialogNodeId, selectedNodeIds } = board.getState();
    const wanted = new Set(far ? [] : near);
    // Its panel is as large at every zoom, and may be in view alone.
    if (dialogNodeId) wanted.add(dialogNodeId);
    if (selectedNodeIds.size === 1) for (const id of selectedNodeIds) if (near.has(id)) wanted.add(id);
    for (const id of frames) if (!wanted.has(id) && board.node(id) && isInUse(id)) wanted.add(id);
    return wanted;
  };

  const nextToJoin = (missing: readonly string[]) => {
    if (!opened || missing.length <= UNSEEN_AT_ONCE) return missing;
    const seen = find(camera.visible());
    const shown = missing.filter((id) => seen.has(id));
    return shown.length > 0 ? shown.slice(0, SEEN_AT_ONCE) : missing.slice(0, UNSEEN_AT_ONCE);
  };

  const look = () => {
    if (next) cancelAnimationFrame(next);
    next = 0;
    const view = camera.visible(VIEW_MARGIN);
    const tiles = wholeTiles(view);
    // Still the same tiles, and nothing else has changed.
    if (far && !stale && camera.get().k < FAR_ZOOM && contains(lookedAt, tiles)) return;
    // Counted in the view itself: its tiles hold several times as much, and would keep the simple faces for ever.
    const inView = camera.get().k < FAR_ZOOM / (far ? 0.9 : 1) ? null : find(view);
    far = !inView || inView.size > MAX_FRAMES * (far ? 0.75 : 1);
    near = inView && !far ? inView : find(tiles);
    lookedAt = far ? tiles : view;
    stale = false;
    const wanted = wholeFrames();
    const current = new Set(frames);
    const missing = [...wanted].filter((id) => !current.has(id));
    const joining = nextToJoin(missing);
    opened ||= near.size > 0;
    if (joining.length > 0 || frames.some((id) => !wanted.has(id))) {
      frames = inDrawingOrder([...frames.filter((id) => wanted.has(id)), ...joining]);
      for (const listener of [...listeners]) listener();
    }
    const whole = new Set(frames);
    simple.show(near, (id) => whole.has(id) || elements.has(id));
    if (joining.length < missing.length) lookSoon();
  };
  const lookSoon = () => {
    stale = true;
    next ||= requestAnimationFrame(look);
  };

  const reorder = () => {
    const { nodes } = board.getState();
    // Groups lie under everything else.
    order = new Map(nodes.map(({ id, type }, i) => [id, type === "group" ? i - nodes.length : i]));
  };
  reorder();
  board.getState().nodes.forEach(layout(board.getState()));

  const stop = [
    camera.subscribe(look),
    board.onContent(({ nodes }) => {
      const put = layout(board.getState());
      for (const { id } of nodes.removed) index.remove(id);
      nodes.added.forEach(put);
      for (const { after } of nodes.changed) {
        put(after);
        const element = elements.get(after.id);
        if (element) place(after.id, element);
        else simple.refresh(after.id);
      }
      if (nodes.added.length || nodes.removed.length || nodes.reordered) reorder();
      if (nodes.added.length || nodes.removed.length || nodes.changed.length || nodes.reordered) lookSoon();
    }),
    board.subscribe((state, before) => {
      if (state.selectedNodeIds !== before.selectedNodeIds) {
        for (const id of new Set([...state.selectedNodeIds, ...before.selectedNodeIds])) {
          const element = elementOf(id);
          if (element) dress(id, element);
        }
        lookSoon();
      }
      if (state.expandedBatchNodeIds !== before.expandedBatchNodeIds) {
        for (const id of [...state.expandedBatchNodeIds, ...before.expandedBatchNodeIds]) {
          const node = board.node(id);
          if (node) layout(state)(node);
        }
        lookSoon();
      }
      if (state.dialogNodeId !== before.dialogNodeId) lookSoon();
    }),
  ];

  return {
    frames: () => frames,
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    attach(id, element) {
      elements.set(id, element);
      place(id, element);
      dress(id, element);
      simple.drop(id);
      return () => {
        if (elements.get(id) !== element) return;
        elements.delete(id);
        if (near.has(id)) simple.add(id);
      };
    },
    element: elementOf,
    simple: simple.entries,
    shift(value) {
      const touched = value?.ids ?? shift?.ids ?? [];
      shift = value;
      for (const id of touched) {
        const element = elementOf(id);
        if (element) push(id, element);
      }
      for (const follower of [...followers]) follower();
      lookSoon();
    },
    shifted: () => shift,
    onShift(listener) {
      followers.add(listener);
      return () => followers.delete(listener);
    },
    find,
    mount(host) {
      const unmount = simple.mount(host);
      look();
      return unmount;
    },
    dispose() {
      if (next) cancelAnimationFrame(next);
      for (const end of stop) end();
      listeners.clear();
    },
  };
}
