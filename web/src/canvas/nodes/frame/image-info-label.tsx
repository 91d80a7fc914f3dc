/*
 * Labels a picture with its size in pixels and, if known, its weight in bytes.
 */
import { formatBytes } from "../../../generation/shared/files.ts";
import type { CanvasNode } from "../../../types/canvas.ts";
import { useCanvasState } from "../../open/canvas-context.ts";

export function imageInfo({ width, height, metadata }: CanvasNode): string {
  const { naturalWidth, naturalHeight, bytes = 0 } = metadata;
  // A missing natural size, or 0, gives way to the node's own: a picture of 1024 by 768 in a node
  // of 512 by 384 reads "1024 x 768".
  const size = `${Math.round(naturalWidth || width)} x ${Math.round(naturalHeight || height)}`;
  return bytes > 0 ? `${size} · ${formatBytes(bytes)}` : size;
}

/** Shown on every picture while the canvas is set to. */
export function ImageInfoLabel({ node }: { node: CanvasNode }) {
  const isShown = useCanvasState((state) => state.showImageInfo);
  if (!isShown) return null;
  return (
    <span className="pointer-events-none absolute right-2 bottom-2 z-10 rounded-md bg-black/60 px-1.5 py-0.5 text-[11px] text-white tabular-nums leading-4">
      {imageInfo(node)}
    </span>
  );
}
