/*
 * Maps the app's free size and quality settings to the fixed ratios and size names that Gemini
 * knows. A size in pixels supplies both a ratio and, when no quality is set, a size name; a size
 * given as a ratio supplies the ratio alone.
 */
import type { AiConfig } from "../../types/ai-config.ts";
import { type ImageQuality, normalizeImageQuality, parseImageRatio, parsePixelSize } from "./image-sizes.ts";

export const GEMINI_IMAGE_RATIOS = [
  "1:1",
  "1:4",
  "1:8",
  "2:3",
  "3:2",
  "3:4",
  "4:1",
  "4:3",
  "4:5",
  "5:4",
  "8:1",
  "9:16",
  "16:9",
  "21:9",
] as const;

const SIZES: Record<ImageQuality, string> = { low: "1K", medium: "2K", high: "4K", standard: "1K", hd: "2K" };

const quotient = (ratio: string): number => {
  const [width = 1, height = 1] = ratio.split(":").map(Number);
  return width / height;
};

/**
 * Compares the quotients of width and height: 1920:1080 gives 1.778 and meets 16:9 exactly. On a
 * tie the ratio listed earlier stays.
 */
function nearestRatio(text: string): string {
  const { width, height } = parseImageRatio(text);
  const distance = (ratio: string) => Math.abs(quotient(ratio) - width / height);
  return GEMINI_IMAGE_RATIOS.reduce((best, ratio) => (distance(ratio) < distance(best) ? ratio : best));
}

/**
 * The limits lie halfway between neighbouring sizes: 1536 is midway between 1024 and 2048, so an
 * edge of 1536 is still 1K and 1537 is 2K.
 */
function sizeOfEdge(edge: number): string {
  if (edge <= 768) return "512";
  if (edge <= 1536) return "1K";
  return edge <= 3072 ? "2K" : "4K";
}

/** Only the newer models take a size beside the ratio. */
const takesSize = (model: string) => ["gemini-3", "3.1", "3-pro"].some((part) => model.toLowerCase().includes(part));

/** The settings of a picture in the words of this interface, or nothing when the model may choose. */
export function geminiImageConfig(config: AiConfig): { responseFormat: { image: object } } | undefined {
  const size = config.size.trim();
  const pixels = parsePixelSize(size);
  const ratio = pixels ? `${pixels.width}:${pixels.height}` : size;
  const aspectRatio = ratio && ratio !== "auto" ? nearestRatio(ratio) : undefined;
  const quality = normalizeImageQuality(config.quality);
  const bySize = pixels && sizeOfEdge(Math.max(pixels.width, pixels.height));
  // A chosen quality outranks the pixels: 1920x1080 alone means 2K, but with high quality it is
  // 4K.
  const imageSize = takesSize(config.model) ? (quality ? SIZES[quality] : bySize) : undefined;
  if (!aspectRatio && !imageSize) return undefined;
  return { responseFormat: { image: { aspectRatio, imageSize } } };
}
