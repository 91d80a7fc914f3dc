import {
  IMAGE_DIMENSION_STEP,
  normalizeImageQuality,
  parsePixelSize,
  sizeForRatio,
} from "../../generation/protocols/image-sizes.ts";
import type { Size } from "../../types/canvas.ts";
import { translate } from "../../ui/i18n/runtime.ts";

export const IMAGE_QUALITIES = [
  { value: "auto" },
  { value: "low", tier: "1K" },
  { value: "medium", tier: "2K" },
  { value: "high", tier: "4K" },
];
export const IMAGE_SIZES = ["1:1", "3:2", "2:3", "4:3", "3:4", "16:9", "9:16", "auto"];
/** Sizes that are no longer offered but may still be chosen. */
const NAMED_SIZES: Record<string, string> = {
  "2048x2048": "1:1(2k)",
  "2048x1152": "16:9(2k)",
  "1152x2048": "9:16(2k)",
  "3840x2160": "16:9(4k)",
  "2160x3840": "9:16(4k)",
};

/** The two sides of a size such as 16:9. */
export function ratioOf(size: string): Size | undefined {
  const [, width, height] = /^(\d+(?:\.\d+)?):(\d+(?:\.\d+)?)$/.exec(size) ?? [];
  return Number(width) && Number(height) ? { width: Number(width), height: Number(height) } : undefined;
}

/** How large a picture becomes; where the model decides, as large as a square one. */
export const resolveImageSize = (quality: string, size: string): Size =>
  parsePixelSize(size) ?? sizeForRatio(normalizeImageQuality(quality), ratioOf(size) ?? { width: 1, height: 1 });

export const isCustomImageSize = (size: string): boolean =>
  !IMAGE_SIZES.includes(size) && !Object.hasOwn(NAMED_SIZES, size);

export function imageSizeLabel(size: string): string {
  if (size === "auto") return translate("settingsPanels.common.auto");
  return NAMED_SIZES[size] ?? size;
}

/** Most models make edges of whole steps: never less than what was asked for. */
export const alignDimension = (edge: number): number => Math.ceil(edge / IMAGE_DIMENSION_STEP) * IMAGE_DIMENSION_STEP;
