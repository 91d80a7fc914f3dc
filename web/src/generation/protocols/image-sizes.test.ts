/*
 * Pins down which sizes are sent to the image services and which are refused beforehand. The
 * refused sizes are told apart by their translated message, so a row fails if another rule answers
 * first.
 */
import { expect, test } from "vitest";
import { translate } from "../../ui/i18n/runtime.ts";
import { DEFAULT_AI_CONFIG } from "../config/defaults.ts";
import { geminiImageConfig } from "./gemini-image-config.ts";
import { assertImageDimensions, normalizeImageQuality, normalizeImageSize } from "./image-sizes.ts";

// Ratios become pixels whose sides divide by 16, so 9:16 gives 1024x1824, slightly off the exact
// shape. A size in pixels keeps its numbers, and auto sends no size.
test.each([
  ["9:16", "auto", "1024x1824"],
  ["1:1", "auto", "1024x1024"],
  ["3:2", "low", "1248x832"],
  ["16:9", "4K", "3840x2160"],
  ["1536X1024", "", "1536x1024"],
  ["auto", "high", undefined],
])("%s with quality %s is sent as %s", (size, quality, expected) => {
  expect(normalizeImageSize(normalizeImageQuality(quality), size)).toBe(expected);
});

// The later rows are built to reach one rule: 3856x1296 divides by 16 and is flatter than 3:1, so
// its long edge is what fails, while 1024x336 fails for being just over 3:1.
test.each([
  ["4:1", "imageRatioLimit"],
  ["0:1", "positiveImageRatio"],
  [":2", "positiveImageRatio"],
  ["1:2:3", "invalidImageSizeFormat"],
  ["big", "invalidImageSizeFormat"],
  ["0x16", "positiveImageDimensions"],
  ["1000x1000", "imageDimensionStep"],
  ["3856x1296", "imageEdgeLimit"],
  ["1024x336", "imageRatioLimit"],
  ["800x800", "imagePixelLimit"],
] as const)("%s is refused before anything is sent", (size, key) => {
  expect(() => normalizeImageSize(undefined, size)).toThrow(translate(`apiErrors.${key}`));
});

// This picture has 655,360 pixels, while the refused 800x800 has 640,000.
test("a picture of the smallest allowed size passes", () => {
  expect(() => assertImageDimensions(1024, 640)).not.toThrow();
});

// The second case has a long edge of 1920, which alone would give 2K; the quality decides for 4K.
// In the third, high quality is dropped because the model's name has no mark of a newer one.
test("Gemini gets the nearest ratio, and a size only where its model takes one", () => {
  const settings = (model: string, size: string, quality = "auto") =>
    geminiImageConfig({ ...DEFAULT_AI_CONFIG, model, size, quality });
  const image = (value: object) => ({ responseFormat: { image: value } });
  expect(settings("gemini-3-pro-image", "1000x1000")).toEqual(image({ aspectRatio: "1:1", imageSize: "1K" }));
  expect(settings("gemini-3.1-image", "1920x1080", "4k")).toEqual(image({ aspectRatio: "16:9", imageSize: "4K" }));
  expect(settings("gemini-2.5-flash-image", "5:4", "high")).toEqual(image({ aspectRatio: "5:4" }));
  expect(settings("gemini-2.5-flash-image", "auto")).toBeUndefined();
});
