import type { Point, Size } from "../../../types/canvas.ts";
import type { CropRect } from "../../images/contract.ts";

export const DEFAULT_CROP_RECT: CropRect = { x: 0.12, y: 0.12, width: 0.76, height: 0.76 };
/** No drag makes a side shorter. */
export const MIN_CROP_SIZE = 0.06;

/** Compass directions: a handle moves the sides that it names. */
export const CROP_HANDLES = ["nw", "n", "ne", "e", "se", "s", "sw", "w"] as const;
export type CropHandle = (typeof CROP_HANDLES)[number];

export const CROP_MODES = ["free", "fixed", "original", "1:1", "4:3", "16:9", "9:16"] as const;
export type CropMode = (typeof CROP_MODES)[number];

const clamp = (value: number, low: number, high: number) => Math.min(high, Math.max(low, value));

const inside = ({ x, y, width, height }: CropRect): CropRect => ({
  x: clamp(x, 0, 1 - width),
  y: clamp(y, 0, 1 - height),
  width,
  height,
});

export const moveCropRect = (rect: CropRect, by: Point): CropRect =>
  inside({ ...rect, x: rect.x + by.x, y: rect.y + by.y });

/** Width by height of the crop in pixels; nothing when every shape is allowed. */
export function cropRatioOf(mode: CropMode, picture: Size, fixed: number | undefined): number | undefined {
  if (mode === "free") return undefined;
  if (mode === "fixed") return fixed;
  if (mode === "original") return picture.width / picture.height;
  const [width = 1, height = 1] = mode.split(":").map(Number);
  return width / height;
}

export const pixelRatioOf = (rect: CropRect, picture: Size): number =>
  (rect.width * picture.width) / (rect.height * picture.height);

/** The rectangle after its handle was pulled that far, in fractions of the picture. */
export function resizeCropRect(
  start: CropRect,
  by: Point,
  handle: CropHandle,
  picture: Size,
  ratio?: number,
): CropRect {
  const has = (side: string) => handle.includes(side);
  const pulled = {
    width: start.width + (has("e") ? by.x : 0) - (has("w") ? by.x : 0),
    height: start.height + (has("s") ? by.y : 0) - (has("n") ? by.y : 0),
  };
  if (!ratio) {
    const width = clamp(pulled.width, MIN_CROP_SIZE, 1);
    const height = clamp(pulled.height, MIN_CROP_SIZE, 1);
    return inside({ x: start.x + (has("w") ? by.x : 0), y: start.y + (has("n") ? by.y : 0), width, height });
  }
  const shape = (ratio * picture.height) / picture.width;
  const isWider = Math.abs(by.x * picture.width) >= Math.abs(by.y * picture.height);
  const widthLeads = handle.length === 2 ? isWider : has("e") || has("w");
  const wanted = widthLeads ? pulled.width : pulled.height * shape;
  // A strip so narrow that it can't have the shortest side is as large as the picture allows.
  const width = Math.min(1, shape, Math.max(MIN_CROP_SIZE, MIN_CROP_SIZE * shape, wanted));
  const height = width / shape;
  return inside({
    x: has("w") ? start.x + start.width - width : start.x,
    y: has("n") ? start.y + start.height - height : start.y,
    width,
    height,
  });
}

/** The largest rectangle of that ratio within the old one, around the same middle. */
export function fitCropToRatio(rect: CropRect, ratio: number, picture: Size): CropRect {
  const shape = (ratio * picture.height) / picture.width;
  const width = Math.min(rect.width, rect.height * shape);
  const height = width / shape;
  return inside({ x: rect.x + (rect.width - width) / 2, y: rect.y + (rect.height - height) / 2, width, height });
}

export function reducedRatioText({ width, height }: Size): string {
  const divisor = (a: number, b: number): number => (b === 0 ? Math.max(1, a) : divisor(b, a % b));
  const common = divisor(width, height);
  return `${width / common}:${height / common}`;
}
