/*
 * Turns a size setting, either pixels such as 1024x1024 or a ratio such as 16:9, into the width
 * and height to send, and reduces quality and background to words from fixed sets. A ratio takes
 * its area from the quality, so the quality has to be normalized first and handed in. Computed
 * sizes pass the same checks as typed ones, and a broken rule throws a RequestError with a
 * translated message.
 */
import { translate } from "../../ui/i18n/runtime.ts";
import { RequestError } from "../shared/errors.ts";

export const IMAGE_DIMENSION_STEP = 16;
export const MAX_IMAGE_EDGE = 3840;
export const MAX_IMAGE_RATIO = 3;
export const MIN_IMAGE_PIXELS = 655_360;
export const MAX_IMAGE_PIXELS = 8_294_400;

/**
 * Each number is the side of a square; sizeForRatio keeps about the same area for other shapes.
 */
const QUALITY_EDGES = { low: 1024, medium: 2048, high: 2880, standard: 1024, hd: 2048 } as const;
export type ImageQuality = keyof typeof QUALITY_EDGES;
const QUALITY_ALIASES: Record<string, ImageQuality> = { "1k": "low", "2k": "medium", "4k": "high" };

type ErrorKey = Parameters<typeof translate>[0];
const failure = (key: ErrorKey) => new RequestError(translate(key));

/** What the services accept of a picture's size. */
export function assertImageDimensions(width: number, height: number): void {
  const edges = [width, height];
  const longest = Math.max(...edges);
  const pixels = width * height;
  // Thrown before the ratio is taken, so a zero, negative or fractional edge never gets as far as
  // the division.
  if (!edges.every((edge) => Number.isInteger(edge) && edge > 0)) throw failure("apiErrors.positiveImageDimensions");
  if (edges.some((edge) => edge % IMAGE_DIMENSION_STEP !== 0)) throw failure("apiErrors.imageDimensionStep");
  if (longest > MAX_IMAGE_EDGE) throw failure("apiErrors.imageEdgeLimit");
  if (longest / Math.min(...edges) > MAX_IMAGE_RATIO) throw failure("apiErrors.imageRatioLimit");
  if (pixels < MIN_IMAGE_PIXELS || pixels > MAX_IMAGE_PIXELS) throw failure("apiErrors.imagePixelLimit");
}

/** Nothing for "auto" and for words that no service knows: then none is sent. */
export function normalizeImageQuality(quality: string): ImageQuality | undefined {
  const word = quality.trim().toLowerCase();
  // "4K" becomes high, while hd has no alias and stays hd.
  const name = QUALITY_ALIASES[word] ?? word;
  // Asks for an own key, so an inherited name such as "constructor" is no quality.
  return Object.hasOwn(QUALITY_EDGES, name) ? (name as ImageQuality) : undefined;
}

export const normalizeImageBackground = (background: string): "transparent" | undefined =>
  background.trim().toLowerCase() === "transparent" ? "transparent" : undefined;

export function parsePixelSize(size: string): { width: number; height: number } | undefined {
  // "0x0" matches here as well; it is assertImageDimensions that refuses it.
  const [, width, height] = /^(\d+)x(\d+)$/i.exec(size.trim()) ?? [];
  return width && height ? { width: Number(width), height: Number(height) } : undefined;
}

/** The two sides of a ratio such as 16:9. */
export function parseImageRatio(text: string): { width: number; height: number } {
  const parts = text.split(":");
  if (parts.length !== 2) throw failure("apiErrors.invalidImageSizeFormat");
  // An empty side, as in "16:", becomes NaN and fails the next check.
  const [width = 0, height = 0] = parts.map((part) => (part.trim() ? Number(part) : Number.NaN));
  if (![width, height].every((side) => Number.isFinite(side) && side > 0)) {
    throw failure("apiErrors.positiveImageRatio");
  }
  if (Math.max(width, height) / Math.min(width, height) > MAX_IMAGE_RATIO) throw failure("apiErrors.imageRatioLimit");
  return { width, height };
}

const roundToStep = (edge: number) => Math.round(edge / IMAGE_DIMENSION_STEP) * IMAGE_DIMENSION_STEP;
const floorToStep = (edge: number) => Math.floor(edge / IMAGE_DIMENSION_STEP) * IMAGE_DIMENSION_STEP;

function edgesOf(quality: ImageQuality | undefined, longSide: number, shortSide: number) {
  // Without a quality the short side is fixed: 16:9 gives 1820.4, rounded to 1824, by 1024.
  if (!quality) return { long: roundToStep((1024 * longSide) / shortSide), short: 1024 };
  // Multiplied before it is divided, so that 16:9 comes out whole.
  const long = floorToStep(Math.sqrt((QUALITY_EDGES[quality] ** 2 * longSide) / shortSide));
  // With low, 16:9 gives a long side of 1365.3, cut to 1360, and the short side of 765 rounds to
  // 768. With high it gives exactly 3840 by 2160, which just meets the pixel limit.
  return { long, short: roundToStep((long * shortSide) / longSide) };
}

/** How large a picture of a ratio becomes with a quality. */
export function sizeForRatio(quality: ImageQuality | undefined, ratio: { width: number; height: number }) {
  const { long, short } = edgesOf(quality, Math.max(ratio.width, ratio.height), Math.min(ratio.width, ratio.height));
  return ratio.width >= ratio.height ? { width: long, height: short } : { width: short, height: long };
}

/** A size setting as the width and height that are sent, or nothing when the service may choose. */
export function normalizeImageSize(quality: ImageQuality | undefined, size: string): string | undefined {
  const text = size.trim();
  if (!text || text === "auto") return undefined;
  let pixels = parsePixelSize(text);
  if (!pixels) {
    if (!text.includes(":")) throw failure("apiErrors.invalidImageSizeFormat");
    pixels = sizeForRatio(quality, parseImageRatio(text));
  }
  // A permitted ratio can still fail here: 3:1 with high gives a long side of 4976, over the edge
  // limit.
  assertImageDimensions(pixels.width, pixels.height);
  return `${pixels.width}x${pixels.height}`;
}
