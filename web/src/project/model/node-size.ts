import type { CanvasNode, Size } from "../../types/canvas.ts";

/** Shrinks a picture into the box, never enlarges it, and keeps its ratio. */
export function fitSizeInBox(width: number, height: number, boxWidth = 640, boxHeight = 640): Size {
  const [w, h] = [Math.max(1, width), Math.max(1, height)];
  const scale = Math.min(1, boxWidth / w, boxHeight / h);
  return { width: w * scale, height: h * scale };
}

/** The largest box of the ratio that a text such as "16:9" or "1024x1536" asks for. */
export function sizeFromAspectSpec(spec: string | undefined, boxWidth: number, boxHeight: number): Size | undefined {
  const found = spec?.match(/^(\d+)[x:](\d+)/);
  if (!found) return undefined;
  const ratio = Number(found[1]) / Math.max(1, Number(found[2]));
  if (ratio < 0.25 || ratio > 4) return { width: boxWidth, height: boxHeight };
  return ratio >= boxWidth / boxHeight
    ? { width: boxWidth, height: boxWidth / ratio }
    : { width: boxHeight * ratio, height: boxHeight };
}

export const resizeAboutCentre = (node: CanvasNode, { width, height }: Size): CanvasNode => ({
  ...node,
  position: { x: node.position.x + (node.width - width) / 2, y: node.position.y + (node.height - height) / 2 },
  width,
  height,
});
