/*
 * Puts a canvas for the paint and a ring for the brush over the picture, and drives both from
 * effects. The first layout effect makes the paint surface and hands it to the held brush, so both
 * last as long as the same view; the second gives the surface the strokes to show. Effect events
 * let that long-lived brush call the newest props without being set up again.
 */
import { type RefObject, useEffect, useEffectEvent, useLayoutEffect, useRef } from "react";
import type { MaskStroke } from "../../images/contract.ts";
import type { PictureViewStore } from "../viewport/view.ts";
import { type HeldBrush, holdBrush } from "./hold-brush.ts";
import { createPaintSurface, type PaintSurface } from "./paint-surface.ts";
import type { Brush } from "./strokes.ts";
import "./mask.css";

interface MaskLayerProps {
  view: PictureViewStore;
  strokes: readonly MaskStroke[];
  brush: Brush;
  /** The brush as long as the layer is there. */
  held: RefObject<HeldBrush | null>;
  onStroke(stroke: MaskStroke): void;
  onSize(size: number): void;
}

/** The paint on the picture, and the brush over it. Neither waits for a render. */
export function MaskLayer({ view, strokes, brush, held, onStroke, onSize }: MaskLayerProps) {
  const layer = useRef<HTMLDivElement>(null);
  const canvas = useRef<HTMLCanvasElement>(null);
  const ring = useRef<HTMLDivElement>(null);
  const surface = useRef<PaintSurface | null>(null);
  const now = useEffectEvent(() => brush);
  const addStroke = useEffectEvent(onStroke);
  const setSize = useEffectEvent(onSize);

  useLayoutEffect(() => {
    if (!layer.current || !canvas.current || !ring.current) return;
    const paint = createPaintSurface(canvas.current, view);
    const hand = holdBrush(layer.current, {
      view,
      surface: paint,
      ring: ring.current,
      brush: () => now(),
      onStroke: (stroke) => addStroke(stroke),
      onSize: (size) => setSize(size),
    });
    surface.current = paint;
    held.current = hand;
    return () => {
      // The ref is emptied first, so nobody reaches a brush that has stopped; the brush stops
      // before the surface it was given.
      held.current = null;
      hand.stop();
      paint.stop();
    };
  }, [view, held]);
  // Must stand below the effect that makes the surface, since effects run in the order they are
  // written.
  useLayoutEffect(() => surface.current?.show(strokes), [strokes]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the brush is read when the ring is drawn
  useEffect(() => held.current?.refresh(), [brush, held]);

  return (
    <div ref={layer} className="mask-layer">
      <canvas ref={canvas} className="mask-paint" />
      <div ref={ring} className="mask-ring" hidden />
    </div>
  );
}
