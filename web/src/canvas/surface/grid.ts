import type { BackgroundMode, Size, Viewport } from "../../types/canvas.ts";

export const GRID_CELL = 48;
/** Closer lines than this are a haze, and costly to draw: every second one goes, then every second of the rest. */
const CLOSEST = 8;

const DOT = "color-mix(in srgb, var(--grid-dot) 40%, transparent)";
const dotImage = (k: number) => {
  const radius = k < 0.12 ? 0.8 : 1.15;
  return `radial-gradient(circle, ${DOT} ${radius}px, transparent ${radius + 0.2}px)`;
};

/** Lines a cell apart over the whole surface and one cell more, so that a pan only has to shift them. */
function linesPath(cell: number, { width, height }: Size): string {
  let d = "";
  for (let x = 0; x <= width + cell; x += cell) d += `M${x} ${-cell}V${height + cell}`;
  for (let y = 0; y <= height + cell; y += cell) d += `M${-cell} ${y}H${width + cell}`;
  return d;
}

/**
 * Draws the grid into an SVG element that covers the surface. The pattern stands on the world's multiples of 48.
 * The lines are a path: as a repeated background they would cost more than all the nodes in view.
 */
export function drawGrid(svg: SVGSVGElement, mode: BackgroundMode, { x, y, k }: Viewport, size: Size): void {
  let cell = GRID_CELL * k;
  while (cell < CLOSEST) cell *= 2;
  const [left, top] = [x % cell, y % cell];

  const path = svg.querySelector("path");
  const d = mode === "lines" ? linesPath(cell, size) : "";
  if (path?.getAttribute("d") !== d) path?.setAttribute("d", d);
  if (path) path.style.transform = `translate(${left}px,${top}px)`;

  const { style } = svg;
  const image = mode === "dots" ? dotImage(k) : "none";
  if (style.backgroundImage !== image) style.backgroundImage = image;
  if (mode !== "dots") return;
  style.backgroundSize = `${cell}px ${cell}px`;
  style.backgroundPosition = `${left - cell / 2}px ${top - cell / 2}px`;
}
