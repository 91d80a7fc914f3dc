import type { ManagedModelDescriptor, ManagedVideoSpec } from "../../lib/desktop/managed-models.ts";
import { getAutodlWorkflow } from "../../lib/models/autodl/workflows.ts";
import { parseManagedVideoSpecs } from "../../lib/models/managed-video-specs.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { NOT_ORDERED, RequestError } from "../shared/errors.ts";

export type ImageSpec = NonNullable<ManagedModelDescriptor["spec"]>;

/** The shapes that the plan's models are priced for, when a model names none. */
export const MANAGED_RATIOS = ["1:1", "4:3", "3:4", "16:9", "9:16"];

export const ratiosOf = (spec: ImageSpec | undefined): readonly string[] =>
  spec?.aspectRatios?.length ? spec.aspectRatios : MANAGED_RATIOS;

/** A picture's second property besides its shape: how large, or how fine. No request can name both. */
export const hasTwoAxes = (spec: ImageSpec | undefined): boolean =>
  Boolean(spec?.resolutions?.length && spec.qualities?.length);
export const tiersOf = (spec: ImageSpec | undefined): readonly string[] =>
  (spec?.resolutions?.length ? spec.resolutions : spec?.qualities) ?? [];

type ImageSettings = Pick<AiConfig, "model" | "size" | "quality">;

/** How a picture on the plan is asked for, such as "16:9|2K". */
export function resolveManagedSpecSize({ model, size, quality }: ImageSettings, spec?: ImageSpec): string {
  const ratio = size.trim();
  const refuse = (text: string) => new RequestError(text, { code: NOT_ORDERED });
  if (!/^\d+:\d+$/.test(ratio)) {
    throw refuse(translate("apiErrors.managedImageSpecRequiresRatio", { model, size: ratio }));
  }
  const ratios = ratiosOf(spec);
  if (!ratios.includes(ratio)) {
    const texts = { model, ratio, ratios: ratios.join(", ") };
    throw refuse(translate("apiErrors.managedImageSpecRatioUnsupported", texts));
  }
  if (hasTwoAxes(spec)) {
    const texts = { model, size: ratio, quality: quality.trim() };
    throw refuse(translate("apiErrors.managedImageSpecTwoAxesUnsupported", texts));
  }
  const tiers = tiersOf(spec);
  const tier = tiers.includes(quality.trim()) ? quality.trim() : tiers[0];
  return tier ? `${ratio}|${tier}` : ratio;
}

/** The films that a model makes; none when its list can't be trusted. */
export const managedVideoSpecs = (model: ManagedModelDescriptor | undefined): readonly ManagedVideoSpec[] =>
  parseManagedVideoSpecs(model?.video_specs) ?? [];

/** Workflows that the plan knows by another name. */
const RENAMED: Readonly<Record<string, string>> = {
  minimax_h3_zm_u24: "minimax_h3_lightx2v_v5_15s",
  minimax_h3_zm_u08: "minimax_h3_lightx2v_v5_15s",
};

/** What a model makes when nobody has chosen: its own default, else its first film. */
export function defaultVideoSpec(model: ManagedModelDescriptor | undefined): ManagedVideoSpec | undefined {
  const specs = managedVideoSpecs(model);
  const usual = model && getAutodlWorkflow(RENAMED[model.id] ?? model.id)?.resolution.default;
  return specs.find(({ resolution }) => resolution === usual) ?? specs[0];
}

type VideoSettings = Pick<AiConfig, "vquality" | "videoSeconds">;

export const selectedVideoSpec = (
  { vquality }: Pick<AiConfig, "vquality">,
  model: ManagedModelDescriptor | undefined,
): ManagedVideoSpec | undefined =>
  vquality ? managedVideoSpecs(model).find(({ resolution }) => resolution === vquality) : defaultVideoSpec(model);

export function allowsSeconds({ duration: { min, max, integer } }: ManagedVideoSpec, text: string): boolean {
  const seconds = text.trim() ? Number(text) : Number.NaN;
  return seconds >= min && seconds <= max && (!integer || Number.isInteger(seconds));
}

/** What the plan would refuse in the settings of a film, in the user's words. */
export function checkManagedVideo(settings: VideoSettings, model: ManagedModelDescriptor | undefined) {
  if (managedVideoSpecs(model).length === 0) return translate("settingsPanels.video.managedUnavailable");
  const spec = selectedVideoSpec(settings, model);
  if (!spec) return translate("settingsPanels.video.managedChooseSpec");
  if (!settings.videoSeconds.trim() || allowsSeconds(spec, settings.videoSeconds)) return undefined;
  const { min, max } = spec.duration;
  return translate("settingsPanels.video.managedDuration", { min, max });
}
