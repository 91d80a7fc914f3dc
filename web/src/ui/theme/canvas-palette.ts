/*
 * Holds the colours of the canvas for both themes and offers them by the name of the theme. The
 * light palette sets the shape and the dark one is typed by it, so a colour added to one must be
 * added to the other before the code compiles.
 */
import type { Theme } from "./theme-store.ts";

/**
 * The dots, the lines, the selection's fill and the toolbar's panel are translucent in both
 * palettes, so what lies beneath them shows through.
 */
const LIGHT = {
  canvas: {
    background: "#ffffff",
    dot: "rgba(68,64,60,.28)",
    line: "rgba(68,64,60,.12)",
    selectionStroke: "#1c1917",
    selectionFill: "rgba(28,25,23,.06)",
  },
  node: {
    label: "#57534e",
    fill: "#ffffff",
    panel: "#fbfaf7",
    stroke: "#d6d3d1",
    activeStroke: "#1c1917",
    placeholder: "#78716c",
    text: "#292524",
    muted: "#78716c",
    faint: "#a8a29e",
  },
  toolbar: {
    panel: "rgba(255,255,255,.96)",
    border: "#d6d3d1",
    item: "#57534e",
    itemHover: "#e7e5e4",
    activeBg: "#e7e5e4",
    activeText: "#292524",
  },
};
/**
 * The colours are typed as string because LIGHT isn't declared "as const"; with literal types DARK
 * couldn't have values of its own.
 */
export type CanvasPalette = typeof LIGHT;

const DARK: CanvasPalette = {
  canvas: {
    background: "#181715",
    dot: "rgba(245,245,244,.24)",
    line: "rgba(245,245,244,.10)",
    selectionStroke: "#fafaf9",
    selectionFill: "rgba(250,250,249,.10)",
  },
  node: {
    label: "#d6d3d1",
    fill: "#292524",
    panel: "#1f1d1a",
    stroke: "#44403c",
    activeStroke: "#fafaf9",
    placeholder: "#a8a29e",
    text: "#f5f5f4",
    muted: "#d6d3d1",
    faint: "#78716c",
  },
  toolbar: {
    panel: "rgba(31,29,26,.96)",
    border: "#44403c",
    item: "#d6d3d1",
    itemHover: "#292524",
    activeBg: "#3a3631",
    activeText: "#f5f5f4",
  },
};

/** What the canvas, its nodes and the plug-ins draw with. */
export const CANVAS_THEME_PALETTE: Record<Theme, CanvasPalette> = { light: LIGHT, dark: DARK };
