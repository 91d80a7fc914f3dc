import { audioFormatLabel, audioSpeedLabel, audioVoiceLabel } from "../../generation/config/audio-options.ts";
import { resolveAutodlWorkflow } from "../../generation/tasks/autodl-workflow.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import type { GenerationMode } from "../../types/canvas.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { getFalProfileForConfig } from "../node-settings/fal-config.ts";
import { clampGenerationCount } from "../node-settings/node-config.ts";
import { imageSizeLabel } from "./image-options.ts";
import { levelLabel } from "./level-label.ts";
import { videoQualityLabel, videoSecondsLabel, videoSizeLabel } from "./video-options.ts";

const join = (...parts: string[]) => parts.join(" · ");

export const imageSummary = ({ quality, size }: AiConfig, count: number): string =>
  join(levelLabel(quality || "auto"), imageSizeLabel(size || "auto"), translate("canvas.controls.images", { count }));

export const videoSummary = ({ vquality, size, videoSeconds }: AiConfig): string =>
  join(videoQualityLabel(vquality), videoSizeLabel(size), videoSecondsLabel(videoSeconds));

export const audioSummary = ({ audioVoice, audioFormat, audioSpeed }: AiConfig): string =>
  join(audioVoiceLabel(audioVoice), audioFormatLabel(audioFormat), audioSpeedLabel(audioSpeed));

/** The settings of a node in one line, in the words of its model. */
export function settingsSummary(mode: GenerationMode, config: AiConfig): string {
  if (mode === "audio") return audioSummary(config);
  if (mode === "text") {
    const count = clampGenerationCount(config.textCount);
    const effort = levelLabel(config.reasoningEffort || "auto");
    return join(translate("canvas.controls.reasoning"), effort, translate("canvas.controls.generations", { count }));
  }
  if (getFalProfileForConfig(config)) return translate("fal.settings.parameters");
  if (mode === "image") return imageSummary(config, clampGenerationCount(config.count));
  const workflow = resolveAutodlWorkflow(config);
  if (!workflow) return videoSummary(config);
  const { resolution, duration } = workflow;
  const seconds = duration ? [videoSecondsLabel(config.videoSeconds || String(duration.default))] : [];
  return join(config.vquality || resolution.default, ...seconds);
}
