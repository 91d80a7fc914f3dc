/*
 * Puts the settings that hold for a node into one line for its button, with parts joined by a dot.
 * `settingsSummary` picks the wording by mode first and then by the kind of model: fal profile,
 * the user's plan, Autodl workflow, or the general labels. The config passed in must already be
 * resolved for the node, as nothing is looked up in its metadata here.
 */
import { audioFormatLabel, audioSpeedLabel, audioVoiceLabel } from "../../generation/config/audio-options.ts";
import { usesPlan } from "../../generation/config/model-config.ts";
import { selectedVideoSpec, tiersOf } from "../../generation/managed/specs.ts";
import { chooseManagedModel } from "../../generation/sources/managed-catalog.ts";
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

/**
 * Quality "medium", size "16:9" and a count of 3 read "Medium · 16:9 · 3 images" in English.
 */
export function imageSummary(config: AiConfig, count: number): string {
  const { quality, size, model } = config;
  // A plan's model without tiers has no quality to name, so only size and count remain.
  const isSizeless =
    usesPlan(config, "image") && tiersOf(chooseManagedModel(config, "image", model)?.spec).length === 0;
  const parts = [imageSizeLabel(size || "auto"), translate("canvas.controls.images", { count })];
  return join(...(isSizeless ? [] : [levelLabel(quality || "auto")]), ...parts);
}

/** Nothing but a title while the model offers no such film. */
export function planVideoSummary(config: AiConfig): string {
  const spec = selectedVideoSpec(config, chooseManagedModel(config, "video", config.model));
  if (!spec) return translate("settingsPanels.video.title");
  // Without seconds of its own the film takes the spec's default length, as in the plan's panel.
  const seconds = videoSecondsLabel(config.videoSeconds || String(spec.duration.default));
  return join(spec.quality, translate(`settingsPanels.video.sizes.${spec.orientation}`), seconds);
}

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
  // Comes after audio and text, which are told the same way for every model, and before image and
  // video. The parameters of a fal model differ too much for one line, so it gets a fixed title.
  if (getFalProfileForConfig(config)) return translate("fal.settings.parameters");
  if (mode === "image") return imageSummary(config, clampGenerationCount(config.count));
  if (usesPlan(config, "video")) return planVideoSummary(config);
  // Only video is left at this point.
  const workflow = resolveAutodlWorkflow(config);
  if (!workflow) return videoSummary(config);
  const { resolution, duration } = workflow;
  // A workflow without a duration leaves the seconds out instead of showing an empty part.
  const seconds = duration ? [videoSecondsLabel(config.videoSeconds || String(duration.default))] : [];
  // The resolution is shown as stored, even if the workflow doesn't know it: "720" with 6 seconds
  // reads "720 · 6s".
  return join(config.vquality || resolution.default, ...seconds);
}
