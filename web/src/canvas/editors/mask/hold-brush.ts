import type { Point } from "../../../types/canvas.ts";
import type { MaskStroke } from "../../images/contract.ts";
import type { PictureViewStore } from "../viewport/view.ts";
import type { PaintSurface } from "./paint-surface.ts";
import { type Brush, brushPixels, normaliseBrushSize } from "./strokes.ts";

/** Points that are nearer to each other, in pixels of the screen, can't be told apart. */
const NEAR = 0.5;
const SMALLEST_RING = 4;

interface BrushOptions {
  view: PictureViewStore;
  surface: PaintSurface;
  /** The circle that shows the brush. */
  ring: HTMLElement;
  /** What the hand holds now. */
  brush(): Brush;
  onStroke(stroke: MaskStroke): void;
  onSize(size: number): void;
}

/** What the hand is doing: painting, or pulling the brush to another size. */
type Gesture = { pointerId: number } & (
  | { stroke: MaskStroke & { points: Point[] } }
  | { stroke?: undefined; startX: number; startSize: number; size: number }
);

export interface HeldBrush {
  isBusy(): boolean;
  /** Drops what the hand is doing; tells whether there was anything. */
  giveUp(): boolean;
  /** The brush in the hand has changed. */
  refresh(): void;
  stop(): void;
}

/** Lets the pointer paint on a layer that covers the viewport. With Alt it changes the size of the brush. */
export function holdBrush(layer: HTMLElement, options: BrushOptions): HeldBrush {
  const { view, surface, ring, brush, onStroke, onSize } = options;
  const listening = new AbortController();
  const { signal } = listening;
  let gesture: Gesture | undefined;
  /** Where the ring stands on the layer. */
  let at: Point | undefined;
  /** Measured when the hand comes, not with each of its movements: they change the page. */
  let corner: Point = { x: 0, y: 0 };

  const measure = () => {
    corner = layer.getBoundingClientRect();
  };
  const pointOf = ({ clientX, clientY }: PointerEvent): Point => ({ x: clientX - corner.x, y: clientY - corner.y });
  const showRing = () => {
    const { picture, scale } = view.get();
    ring.hidden = !at || !picture;
    if (!at || !picture) return;
    const pulled = gesture?.stroke ? undefined : gesture?.size;
    const pixels = brushPixels(pulled ?? brush().size, picture);
    const diameter = Math.max(SMALLEST_RING, pixels * scale);
    Object.assign(ring.style, { width: `${diameter}px`, height: `${diameter}px` });
    ring.style.transform = `translate(${at.x - diameter / 2}px, ${at.y - diameter / 2}px)`;
    ring.dataset.size = pulled ? sizeText(pixels) : "";
    ring.toggleAttribute("data-pulled", pulled !== undefined);
  };
  const moveRing = (event: PointerEvent) => {
    at = pointOf(event);
    showRing();
  };

  const paint = (stroke: MaskStroke & { points: Point[] }, events: readonly PointerEvent[]) => {
    const { x, y, scale } = view.get();
    const from = stroke.points.length;
    for (const event of events) {
      const onLayer = pointOf(event);
      const point = { x: (onLayer.x - x) / scale, y: (onLayer.y - y) / scale };
      const last = stroke.points.at(-1);
      if (last && Math.hypot(point.x - last.x, point.y - last.y) * scale < NEAR) continue;
      stroke.points.push(point);
    }
    if (from > 0 && stroke.points.length > from) surface.extend(stroke, from);
  };

  layer.addEventListener(
    "pointerdown",
    (event) => {
      const { button, altKey, pointerId, clientX } = event;
      const { picture } = view.get();
      if (!picture || !(button === 0 || (button === 2 && altKey))) return;
      event.preventDefault();
      event.stopPropagation();
      if (gesture) return;
      measure();
      layer.setPointerCapture(pointerId);
      const { mode, size } = brush();
      if (altKey) gesture = { pointerId, startX: clientX, startSize: size, size };
      else {
        const stroke = { mode, size: brushPixels(size, picture), points: [] };
        gesture = { pointerId, stroke };
        paint(stroke, [event]);
        surface.begin(stroke);
      }
      moveRing(event);
    },
    { signal },
  );
  layer.addEventListener(
    "pointermove",
    (event) => {
      if (gesture && event.pointerId !== gesture.pointerId) return;
      if (gesture && !gesture.stroke) {
        gesture.size = normaliseBrushSize(gesture.startSize + event.clientX - gesture.startX);
        onSize(gesture.size);
        showRing();
        return;
      }
      if (gesture) {
        // Between two frames the hand has gone further than a straight line.
        // Pages without HTTPS aren't told.
        const passed = event.getCoalescedEvents?.() ?? [];
        paint(gesture.stroke, passed.length > 0 ? passed : [event]);
      }
      moveRing(event);
    },
    { signal },
  );
  // Told at the end of every press, also of one that the system has taken away.
  layer.addEventListener(
    "lostpointercapture",
    (event) => {
      if (event.pointerId !== gesture?.pointerId) return;
      const { stroke } = gesture;
      gesture = undefined;
      if (stroke) onStroke(stroke);
      moveRing(event);
    },
    { signal },
  );
  layer.addEventListener(
    "pointerenter",
    (event) => {
      measure();
      if (!gesture) moveRing(event);
    },
    { signal },
  );
  layer.addEventListener(
    "pointerleave",
    () => {
      if (gesture) return;
      at = undefined;
      showRing();
    },
    { signal },
  );
  layer.addEventListener("contextmenu", (event) => event.preventDefault(), { signal });
  const unfollow = view.subscribe(() => {
    measure();
    showRing();
  });

  return {
    isBusy: () => gesture !== undefined,
    giveUp() {
      if (!gesture) return false;
      const dropped = gesture;
      gesture = undefined;
      if (dropped.stroke) surface.drop(dropped.stroke);
      else onSize(dropped.startSize);
      if (layer.hasPointerCapture(dropped.pointerId)) layer.releasePointerCapture(dropped.pointerId);
      showRing();
      return true;
    },
    refresh: showRing,
    stop() {
      unfollow();
      listening.abort();
    },
  };
}

/** The size as it is told to the user. */
export const sizeText = (pixels: number): string => `${Math.max(1, Math.round(pixels))}px`;
