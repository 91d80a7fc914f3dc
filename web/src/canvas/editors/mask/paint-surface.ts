import type { MaskStroke } from "../../images/contract.ts";
import type { PictureViewStore } from "../viewport/view.ts";

/** Opaque here, since strokes lie over each other; the whole surface is seen through. */
const PAINT = "rgb(37 99 235)";
/** So many points are drawn anew within a frame. */
const FEW_POINTS = 1000;
/** Milliseconds after which a hand that moves the picture counts as resting. */
const REST = 120;

/** Draws a stroke, or what has come to it since that point. */
function trace(context: CanvasRenderingContext2D, { mode, size, points }: MaskStroke, from = 0): void {
  const [start, ...line] = points.slice(Math.max(0, from - 1));
  if (!start) return;
  context.globalCompositeOperation = mode === "erase" ? "destination-out" : "source-over";
  context.beginPath();
  if (line.length === 0) {
    context.arc(start.x, start.y, size / 2, 0, 2 * Math.PI);
    context.fill();
    return;
  }
  context.lineWidth = size;
  context.moveTo(start.x, start.y);
  for (const { x, y } of line) context.lineTo(x, y);
  context.stroke();
}

export interface PaintSurface {
  /** Shows these strokes and no others. */
  show(strokes: readonly MaskStroke[]): void;
  /** Shows one more, which is growing. */
  begin(stroke: MaskStroke): void;
  /** Shows what the growing stroke has got since that point. */
  extend(stroke: MaskStroke, from: number): void;
  drop(stroke: MaskStroke): void;
  stop(): void;
}

/**
 * The paint on a picture, on a surface that is no larger than the view of it: one as large as a photograph couldn't
 * follow the hand. What was painted is kept as strokes, and drawn anew for each view.
 */
export function createPaintSurface(canvas: HTMLCanvasElement, view: PictureViewStore): PaintSurface {
  const context = canvas.getContext("2d");
  let strokes: readonly MaskStroke[] = [];
  let drawnAt = view.get();
  let resting: ReturnType<typeof setTimeout> | undefined;

  const draw = () => {
    clearTimeout(resting);
    resting = undefined;
    drawnAt = view.get();
    const { picture, viewport, scale, x, y } = drawnAt;
    canvas.width = Math.round(viewport.width * devicePixelRatio);
    canvas.height = Math.round(viewport.height * devicePixelRatio);
    Object.assign(canvas.style, { width: `${viewport.width}px`, height: `${viewport.height}px`, transform: "" });
    if (!context || !picture) return;
    context.scale(devicePixelRatio, devicePixelRatio);
    context.translate(x, y);
    context.scale(scale, scale);
    context.rect(0, 0, picture.width, picture.height);
    context.clip();
    Object.assign(context, { fillStyle: PAINT, strokeStyle: PAINT, lineCap: "round", lineJoin: "round" });
    for (const stroke of strokes) trace(context, stroke);
  };
  const follow = () => {
    const { scale, x, y } = view.get();
    if (drawnAt.scale === 0 || strokes.reduce((sum, { points }) => sum + points.length, 0) <= FEW_POINTS) {
      draw();
      return;
    }
    // The old drawing moves along until there is time for a sharp one.
    const grown = scale / drawnAt.scale;
    canvas.style.transform = `translate(${x - drawnAt.x * grown}px, ${y - drawnAt.y * grown}px) scale(${grown})`;
    clearTimeout(resting);
    resting = setTimeout(draw, REST);
  };
  const unfollow = view.subscribe(follow);
  draw();
  const show = (next: readonly MaskStroke[]) => {
    const isShown = next.length === strokes.length && next.every((stroke, i) => stroke === strokes[i]);
    strokes = next;
    if (!isShown) draw();
  };

  return {
    show,
    drop: (stroke) => show(strokes.filter((one) => one !== stroke)),
    begin(stroke) {
      if (resting !== undefined) draw();
      strokes = [...strokes, stroke];
      if (context) trace(context, stroke);
    },
    extend(stroke, from) {
      if (resting !== undefined) draw();
      else if (context) trace(context, stroke, from);
    },
    stop() {
      unfollow();
      clearTimeout(resting);
    },
  };
}
