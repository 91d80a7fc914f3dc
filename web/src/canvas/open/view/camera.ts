import { MAX_ZOOM, MIN_ZOOM, type Point, type Rect, type Size, type Viewport } from "../../../types/canvas.ts";

/** How far beyond the view, in world pixels, nodes keep their frame. */
export const VIEW_MARGIN = 280;
export const FOCUS_MS = 450;

export const clampZoom = (k: number): number => Math.min(MAX_ZOOM, Math.max(MIN_ZOOM, k));

/** Zooms about a point of the surface, which keeps the world point under it. */
export function zoomAbout(view: Viewport, k: number, point: Point): Viewport {
  const next = clampZoom(k);
  return {
    x: point.x - ((point.x - view.x) / view.k) * next,
    y: point.y - ((point.y - view.y) / view.k) * next,
    k: next,
  };
}

export const zoomFactorOfWheel = (deltaY: number): number => 1.8 ** (-deltaY / 100);

export interface Clock {
  now(): number;
  /** Calls back with the next frame; the result takes the call back. */
  frame(callback: () => void): () => void;
}
const browserClock: Clock = {
  now: () => performance.now(),
  frame(callback) {
    const id = requestAnimationFrame(callback);
    return () => cancelAnimationFrame(id);
  },
};

const prefersStillness = () => globalThis.matchMedia?.("(prefers-reduced-motion: reduce)").matches ?? false;

/** Where the user looks. Reading is synchronous; listeners hear of changes once a frame at most. */
export interface Camera {
  get(): Viewport;
  set(viewport: Viewport): void;
  /** When the user has moved it last, by `performance.now()`: it is set by him, while the program flies. */
  setAt(): number;
  /** Tells the listeners now. For those who are called once a frame anyway: the next frame would be one too late. */
  flush(): void;
  /** The surface's place on the page, in pixels. */
  surface(): Rect;
  place(surface: Rect): void;
  subscribe(listener: (viewport: Viewport) => void): () => void;
  /** The world point under a point of the page. */
  toWorld(client: Point): Point;
  toClient(world: Point): Point;
  centre(): Point;
  /** The visible part of the world, widened by a margin of world pixels. */
  visible(margin?: number): Rect;
  /** Moves there in 450 ms, or at once for those who want no motion; any other move ends it. */
  flyTo(target: Viewport, duration?: number): void;
  /** Shows the box whole, never enlarged. */
  viewOf(box: Rect): Viewport;
  dispose(): void;
}

export function createCamera(initial: Viewport = { x: 0, y: 0, k: 1 }, clock: Clock = browserClock): Camera {
  let view = initial;
  let setAt = 0;
  let box: Rect = { x: 0, y: 0, width: 1200, height: 720 };
  let cancelFrame: (() => void) | null = null;
  let cancelFlight: (() => void) | null = null;
  const listeners = new Set<(viewport: Viewport) => void>();

  const flush = () => {
    cancelFrame?.();
    cancelFrame = null;
    for (const listener of [...listeners]) listener(view);
  };
  const tell = () => {
    cancelFrame ??= clock.frame(flush);
  };
  const move = (next: Viewport) => {
    if (next.x === view.x && next.y === view.y && next.k === view.k) return;
    view = next;
    tell();
  };
  const land = () => {
    cancelFlight?.();
    cancelFlight = null;
  };

  return {
    get: () => view,
    set(next) {
      land();
      setAt = clock.now();
      move(next);
    },
    setAt: () => setAt,
    flush() {
      if (cancelFrame) flush();
    },
    surface: () => box,
    place(next) {
      box = next;
      tell();
    },
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    toWorld: ({ x, y }) => ({ x: (x - box.x - view.x) / view.k, y: (y - box.y - view.y) / view.k }),
    toClient: ({ x, y }) => ({ x: x * view.k + view.x + box.x, y: y * view.k + view.y + box.y }),
    centre: () => ({ x: (box.width / 2 - view.x) / view.k, y: (box.height / 2 - view.y) / view.k }),
    visible: (margin = 0) => ({
      x: -view.x / view.k - margin,
      y: -view.y / view.k - margin,
      width: box.width / view.k + 2 * margin,
      height: box.height / view.k + 2 * margin,
    }),
    flyTo(target, duration = FOCUS_MS) {
      land();
      if (duration <= 0 || prefersStillness()) {
        move(target);
        return;
      }
      const from = view;
      let start: number | null = null;
      const step = () => {
        start ??= clock.now();
        const t = Math.min(1, (clock.now() - start) / duration);
        const eased = 1 - (1 - t) ** 3;
        const at = (a: number, b: number) => (t === 1 ? b : a + (b - a) * eased);
        move({ x: at(from.x, target.x), y: at(from.y, target.y), k: at(from.k, target.k) });
        cancelFlight = t < 1 ? clock.frame(step) : null;
      };
      cancelFlight = clock.frame(step);
    },
    viewOf({ x, y, width, height }: Rect) {
      const size: Size = box;
      const k = Math.min(1, clampZoom(Math.min((0.6 * size.width) / width, (0.6 * size.height) / height)));
      return { x: size.width / 2 - (x + width / 2) * k, y: size.height / 2 - (y + height / 2) * k, k };
    },
    dispose() {
      land();
      cancelFrame?.();
      listeners.clear();
    },
  };
}
