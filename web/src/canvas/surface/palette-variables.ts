import type { CSSProperties } from "react";
import type { CanvasPalette } from "../../ui/theme/canvas-palette.ts";

/** The palette as style variables, for what is drawn without React. */
export const paletteVariables = ({ canvas, node }: CanvasPalette): CSSProperties =>
  ({
    "--surface-background": canvas.background,
    "--grid-dot": canvas.dot,
    "--grid-line": canvas.line,
    "--selection-stroke": canvas.selectionStroke,
    "--selection-fill": canvas.selectionFill,
    "--node-fill": node.fill,
    "--node-panel": node.panel,
    "--node-stroke": node.stroke,
    "--node-active-stroke": node.activeStroke,
    "--node-label": node.label,
    "--node-text": node.text,
    "--node-muted": node.muted,
    "--node-faint": node.faint,
    "--node-placeholder": node.placeholder,
  }) as CSSProperties;
