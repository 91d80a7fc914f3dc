import { parsePixelSize } from "../../generation/protocols/image-sizes.ts";
import { videoResolutionName, videoSizeFromRatio } from "../../generation/protocols/video-settings.ts";
import type { AutodlWorkflow } from "../../lib/models/autodl/workflows.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { workflowAllowsSeconds } from "../node-settings/workflow-settings.ts";

export const VIDEO_QUALITIES = ["720", "480"];
export const VIDEO_SECONDS = [6, 10, 12, 16, 20];
export const MOST_VIDEO_SECONDS = 20;

const SHAPES = {
  "1280x720": "landscape",
  "720x1280": "portrait",
  "1024x1024": "square",
  "1792x1024": "widescreen",
  "1024x1792": "tall",
  auto: "auto",
} as const;
export const VIDEO_SIZES = Object.keys(SHAPES) as (keyof typeof SHAPES)[];
const isPreset = (size: string): size is keyof typeof SHAPES => Object.hasOwn(SHAPES, size);

/** The size that a film is asked for: other models leave shapes here that this one has no name for. */
export const normalizeVideoSize = (size: string): string => videoSizeFromRatio(size) ?? "auto";
export const normalizeVideoQuality = (quality: string): string => videoResolutionName(quality).replace(/p$/, "");

/** A width and height that is no preset. */
export const customVideoSize = (size: string) => (isPreset(size) ? undefined : parsePixelSize(size));

export function videoSizeLabel(size: string): string {
  const normalized = normalizeVideoSize(size);
  return isPreset(normalized) ? translate(`settingsPanels.video.sizes.${SHAPES[normalized]}`) : normalized;
}
/** Names such as "768p竖" tell the shape, too, and stand for themselves. */
export const videoQualityLabel = (quality: string): string =>
  /p[竖横(x]/.test(quality) ? quality : `${normalizeVideoQuality(quality)}p`;
export const videoSecondsLabel = (seconds: string): string =>
  seconds === "-1" ? translate("settingsPanels.video.smart") : `${seconds || 6}s`;

/** What a workflow would refuse in the settings of a film, in the user's words. */
export function checkWorkflowSettings(
  { resolution, duration }: AutodlWorkflow,
  { vquality, videoSeconds }: Pick<AiConfig, "vquality" | "videoSeconds">,
): string | undefined {
  if (vquality && !resolution.options.includes(vquality)) return translate("autodlGeneration.invalidResolution");
  if (!duration || !videoSeconds || workflowAllowsSeconds(duration, videoSeconds)) return undefined;
  const { min, max } = duration;
  const integer = duration.integer ? translate("autodlGeneration.integer") : "";
  return translate("autodlGeneration.invalidDuration", { min, max, integer });
}
