import type { Size } from "../../types/canvas.ts";
import { readFileAsDataUrl } from "../shared/files.ts";

export const isMadeOfLines = ({ type }: Pick<Blob, "type">): boolean => type === "image/svg+xml";

/** Drawings made of lines exist for the page alone, which turns them into pixels: as many as are wanted. */
export async function drawLines(file: Blob, sizeFor = (size: Size): Size => size): Promise<OffscreenCanvas> {
  const image = new Image();
  // The pixels of a drawing with HTML inside can be read only when it comes as a data URL.
  image.src = await readFileAsDataUrl(file);
  await image.decode();
  const { width, height } = sizeFor({ width: image.naturalWidth, height: image.naturalHeight });
  const surface = new OffscreenCanvas(width, height);
  surface.getContext("2d")?.drawImage(image, 0, 0, width, height);
  return surface;
}
