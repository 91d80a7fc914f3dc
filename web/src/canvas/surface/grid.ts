import type { BackgroundMode, Viewport } from "../../types/canvas.ts";

export const GRID_CELL = 48;
/** Closer lines than this are a haze, and costly to draw: every second one goes, then every second of the rest. */
const CLOSEST = 8;

const faded = (colour: string) => `color-mix(in srgb, var(${colour}) 40%, transparent)`;
const LINE = faded("--grid-line");
const DOT = faded("--grid-dot");

const imageOf = (mode: BackgroundMode, k: number): string => {
  if (mode === "blank") return "none";
  if (mode === "lines") {
    return `linear-gradient(to right, ${LINE} 1px, transparent 1px), linear-gradient(to bottom, ${LINE} 1px, transparent 1px)`;
  }
  const radius = k < 0.12 ? 0.8 : 1.15;
  return `radial-gradient(circle at 0 0, ${DOT} ${radius}px, transparent ${radius + 0.2}px), radial-gradient(circle at 100% 0, ${DOT} ${radius}px, transparent ${radius + 0.2}px), radial-gradient(circle at 0 100%, ${DOT} ${radius}px, transparent ${radius + 0.2}px), radial-gradient(circle at 100% 100%, ${DOT} ${radius}px, transparent ${radius + 0.2}px)`;
};

/** Draws the grid on an element that covers the surface. The pattern stands on the world's multiples of 48. */
export function drawGrid({ style }: HTMLElement, mode: BackgroundMode, { x, y, k }: Viewport): void {
  let cell = GRID_CELL * k;
  while (cell < CLOSEST) cell *= 2;
  const image = imageOf(mode, k);
  if (style.backgroundImage !== image) style.backgroundImage = image;
  style.backgroundSize = `${cell}px ${cell}px`;
  style.backgroundPosition = `${x % cell}px ${y % cell}px`;
}
