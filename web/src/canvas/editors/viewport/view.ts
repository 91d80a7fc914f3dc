import type { Point, Size } from "../../../types/canvas.ts";

export const MIN_ZOOM = 1;
export const MAX_ZOOM = 4;
/** One notch of the wheel, or one press of a button. */
export const ZOOM_STEP = 1.2;
/** Between the picture and the edges of the viewport at the smallest zoom. */
export const FIT_MARGIN = 16;

/** How a picture is seen. Points of the viewport count from its upper left corner, in pixels of the screen. */
export interface PictureView {
  /** None while the picture's size is unknown. */
  picture: Size | null;
  viewport: Size;
  /** 1 shows the picture whole. */
  zoom: number;
  /** Pixels of the screen for one of the picture; 0 while something is unknown. */
  scale: number;
  /** The picture's upper left corner in the viewport. */
  x: number;
  y: number;
}

export interface PictureViewStore {
  get(): PictureView;
  subscribe(listener: () => void): () => void;
  /** Another picture is seen whole at first. */
  setPicture(picture: Size | null): void;
  setViewport(viewport: Size): void;
  /** Keeps the picture's point under that point of the viewport, by default its middle. */
  zoomBy(factor: number, at?: Point): void;
  resetZoom(): void;
  /** Moves the picture there, as far as there is more to see. */
  moveTo(corner: Point): void;
}

function fitScale({ picture, viewport }: Pick<PictureView, "picture" | "viewport">): number {
  if (!picture) return 0;
  const room = (edge: number) => Math.max(0, edge - 2 * FIT_MARGIN);
  return Math.min(room(viewport.width) / picture.width, room(viewport.height) / picture.height);
}

/** In the middle as long as it fits; beyond that its edges can come into view, and no further. */
function settle(offset: number, shown: number, room: number): number {
  const free = room - shown;
  if (free >= 2 * FIT_MARGIN) return free / 2;
  return Math.min(FIT_MARGIN, Math.max(free - FIT_MARGIN, offset));
}

/** A hair beside a bound is the bound: steps down end where the steps up began. */
function clampZoom(zoom: number, before: number): number {
  if (zoom < before && zoom < MIN_ZOOM + 0.001) return MIN_ZOOM;
  if (zoom > before && zoom > MAX_ZOOM - 0.001) return MAX_ZOOM;
  return zoom;
}

/** The factor for one event of the wheel: a whole step for a notch, its share of one for what a trackpad sends. */
export function wheelFactor({ deltaY, deltaMode, ctrlKey }: Pick<WheelEvent, "deltaY" | "deltaMode" | "ctrlKey">) {
  // A pinch comes as a wheel with Ctrl, whose distance is the logarithm of its scale.
  const notch = ctrlKey ? 100 * Math.log(ZOOM_STEP) : 100;
  const steps = deltaMode === 0 ? Math.min(1, Math.abs(deltaY) / notch) : 1;
  return ZOOM_STEP ** (-Math.sign(deltaY) * steps);
}

export function createPictureView(): PictureViewStore {
  const listeners = new Set<() => void>();
  let view: PictureView = { picture: null, viewport: { width: 0, height: 0 }, zoom: MIN_ZOOM, scale: 0, x: 0, y: 0 };

  const set = (next: PictureView) => {
    const { picture, viewport, scale } = next;
    const { width, height } = picture ?? { width: 0, height: 0 };
    view = {
      ...next,
      x: settle(next.x, width * scale, viewport.width),
      y: settle(next.y, height * scale, viewport.height),
    };
    for (const listener of [...listeners]) listener();
  };
  const zoomTo = (zoom: number, at: Point = { x: view.viewport.width / 2, y: view.viewport.height / 2 }) => {
    const scale = fitScale(view) * zoom;
    if (scale === 0 || zoom === view.zoom) return;
    const grown = scale / view.scale;
    set({ ...view, zoom, scale, x: at.x - (at.x - view.x) * grown, y: at.y - (at.y - view.y) * grown });
  };
  return {
    get: () => view,
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    setPicture(picture) {
      const { width, height } = view.picture ?? {};
      if (picture?.width === width && picture?.height === height) return;
      const next = { ...view, picture, zoom: MIN_ZOOM };
      set({ ...next, scale: fitScale(next) });
    },
    setViewport(viewport) {
      const next = { ...view, viewport };
      const scale = fitScale(next) * view.zoom;
      // What was in the middle stays there.
      const grown = view.scale > 0 ? scale / view.scale : 1;
      set({
        ...next,
        scale,
        x: viewport.width / 2 - (view.viewport.width / 2 - view.x) * grown,
        y: viewport.height / 2 - (view.viewport.height / 2 - view.y) * grown,
      });
    },
    zoomBy: (factor, at) => zoomTo(clampZoom(view.zoom * factor, view.zoom), at),
    resetZoom: () => zoomTo(MIN_ZOOM),
    moveTo: ({ x, y }) => set({ ...view, x, y }),
  };
}
