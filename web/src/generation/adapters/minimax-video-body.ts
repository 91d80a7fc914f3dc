/*
 * Turns an adapter context into the JSON body of a MiniMax film order. The model's name alone
 * chooses between two shapes of body, and the same choice is exported so that the addresses for
 * submitting and asking can follow it. Values that the interface can't take are not refused here:
 * they are clamped, or replaced by a default or the nearest accepted value.
 */
import { parsePixelSize } from "../protocols/image-sizes.ts";
import { textOf } from "../shared/json.ts";
import type { AdapterContext } from "./contract.ts";

const DEFAULT_SECONDS = 6;
const MAX_SECONDS = 15;
const RATIOS = ["21:9", "16:9", "4:3", "1:1", "3:4", "9:16"] as const;

/** Films come from two generations of the interface; the model's own generation tells which one. */
export function minimaxVideoApiVersion(model: string): "v1" | "v2" {
  // "MiniMax-H3" gives 3 and so v2, "hailuo-2.3" gives 2 and so v1. A name that matches neither
  // pattern becomes NaN, which fails the comparison and ends at v1.
  const name = model.toLowerCase();
  const generation = /^minimax-h(\d+)/.exec(name)?.[1] ?? /hailuo-(\d+)/.exec(name)?.[1];
  return Number(generation) >= 3 ? "v2" : "v1";
}

const OFFICIAL_NAMES: Record<string, string> = {
  "minimax-h3": "MiniMax-H3",
  "minimax-h3-max": "MiniMax-H3-Max",
};

const limitsOf = (model: string) =>
  /h3-max$/i.test(model)
    ? { minSeconds: 5, resolutions: ["480P", "768P"] }
    : { minSeconds: 4, resolutions: ["480P", "768P", "2K"] };

function duration(seconds: unknown, minimum: number): number {
  // With a minimum of 5, "20" becomes 15 and 3 becomes 5. Zero, negative or unreadable values skip
  // the limits and give 6.
  const whole = Math.trunc(Number(seconds));
  if (!(Number.isFinite(whole) && whole > 0)) return DEFAULT_SECONDS;
  return Math.min(MAX_SECONDS, Math.max(minimum, whole));
}

function resolution(wanted: unknown, allowed: readonly string[]): string {
  const name = textOf(wanted).toUpperCase();
  const found = name.includes("480") ? "480P" : name.includes("2K") ? "2K" : "768P";
  return allowed.includes(found) ? found : "768P";
}

function nearestRatio(wanted: unknown): string {
  const text = textOf(wanted).toLowerCase().replace("×", "x");
  const named = RATIOS.find((ratio) => ratio === text);
  const size = parsePixelSize(text);
  if (named || !size?.width || !size.height) return named ?? "16:9";
  // The logarithm makes twice as wide and twice as tall equally far from a ratio; plain quotients
  // would favour the tall ones.
  const distance = (ratio: string) => {
    const [width = 1, height = 1] = ratio.split(":").map(Number);
    return Math.abs(Math.log(size.width / size.height / (width / height)));
  };
  return RATIOS.reduce((best, ratio) => (distance(ratio) < distance(best) ? ratio : best));
}

function currentBody({ config: { model }, prompt, images, params }: AdapterContext): Record<string, unknown> {
  const { minSeconds, resolutions } = limitsOf(model);
  const url = images[0]?.trim();
  const frame = url ? [{ type: "image_url", image_url: url, role: "first_frame" }] : [];
  return {
    model: OFFICIAL_NAMES[model.toLowerCase()] ?? model,
    content: [{ type: "text", text: prompt }, ...frame],
    resolution: resolution(params.resolution, resolutions),
    duration: duration(params.seconds, minSeconds),
    // With a first frame the film has the frame's shape.
    ...(!url && { ratio: nearestRatio(params.ratio) }),
    ...(params.watermark === true && { aigc_watermark: true }),
  };
}

function formerBody({ config: { model }, prompt, images, params }: AdapterContext): Record<string, unknown> {
  // 1080P goes only with the short film: 12 seconds at 1080p is sent as 10 seconds at 768P, while
  // 8 seconds becomes 6 and keeps 1080P.
  const isLong = (Math.trunc(Number(params.seconds)) || DEFAULT_SECONDS) >= 10;
  const isSharp = textOf(params.resolution).includes("1080");
  return {
    model,
    prompt,
    ...(images[0] && { first_frame_image: images[0] }),
    resolution: isSharp && !isLong ? "1080P" : "768P",
    duration: isLong ? 10 : 6,
  };
}

export const minimaxVideoBody = (context: AdapterContext): Record<string, unknown> =>
  minimaxVideoApiVersion(context.config.model) === "v2" ? currentBody(context) : formerBody(context);
