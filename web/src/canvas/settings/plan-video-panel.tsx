/*
 * Lets the user pick quality, ratio and length of a film from the specs of the plan's model, and
 * tells what is wrong with the present choice. Quality and ratio are not stored apart: both are
 * written as one resolution to `vquality`, from which `selectedVideoSpec` finds the spec again on
 * the next render. The footer can turn the choice into a default only while a spec is selected and
 * there is no fault.
 */
import { useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import { checkManagedVideo, managedVideoSpecs, selectedVideoSpec } from "../../generation/managed/specs.ts";
import { chooseManagedModel } from "../../generation/sources/managed-catalog.ts";
import { reloadManagedModels } from "../../generation/sources/managed-models.ts";
import { Button } from "../../ui/controls/button.tsx";
import { InlineNotice } from "../../ui/controls/inline-notice.tsx";
import { NumberField } from "../../ui/controls/number-field.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { DefaultsFooter } from "./defaults-footer.tsx";
import { Choices, type PanelProps, PanelSection } from "./panel-parts.tsx";
import { planVideoSummary } from "./settings-summary.ts";

/** The films that a model of the user's plan offers. */
export function PlanVideoPanel({ config, metadata, onChange }: PanelProps) {
  const { t } = useTranslation();
  // The user's defaults as stored, apart from `config`, which holds what applies to this node.
  const general = useAiConfigStore((state) => state.config);
  const model = chooseManagedModel(config, "video", config.model);
  const specs = managedVideoSpecs(model);
  // Sets the limits of the seconds field, which is absent without a selected spec. Where the
  // duration must be whole, a typed 5.6 that reaches the handler is stored as "6".
  const selected = selectedVideoSpec(config, model);
  const fault = checkManagedVideo(config, model);
  // Blank seconds give way to the spec's default. Without a spec this may be the empty text, but
  // then neither the field nor the footer uses it.
  const seconds = config.videoSeconds.trim() || String(selected?.duration.default ?? "");
  // Several specs can share a quality and differ in orientation. The set leaves one choice for
  // each quality, in the order of first appearance.
  const qualities = [...new Set(specs.map(({ quality }) => quality))];
  // Without a selected spec the stored text itself is used, so the ratios below appear only if it
  // happens to name a quality.
  const quality = selected?.quality ?? config.vquality;
  const ofQuality = specs.filter((spec) => spec.quality === quality);

  // Keeps the orientation when the quality changes: from a landscape film it goes to the landscape
  // spec of the new quality, or to that quality's first spec if there is none. What is stored is
  // that spec's resolution, not the quality's name.
  const chooseQuality = (next: string) => {
    const shapes = specs.filter((spec) => spec.quality === next);
    const spec = shapes.find(({ orientation }) => orientation === selected?.orientation) ?? shapes[0];
    onChange({ vquality: spec?.resolution ?? next });
  };
  return (
    <div className="flex flex-col gap-4">
      {specs.length > 0 && (
        <PanelSection title={t("settingsPanels.video.resolution")}>
          <Choices
            choices={qualities.map((value) => ({ value, label: value }))}
            value={quality}
            onChange={chooseQuality}
            className="grid-cols-4"
          />
        </PanelSection>
      )}
      {ofQuality.length > 0 && (
        <PanelSection title={t("settingsPanels.video.ratio")}>
          <Choices
            choices={ofQuality.map(({ resolution, orientation }) => ({
              value: resolution,
              label: t(`settingsPanels.video.sizes.${orientation}`),
            }))}
            value={selected?.resolution ?? ""}
            onChange={(vquality) => onChange({ vquality })}
            className="grid-cols-3"
          />
        </PanelSection>
      )}
      {selected && (
        <PanelSection title={t("settingsPanels.video.seconds")}>
          <NumberField
            label={t("settingsPanels.video.seconds")}
            suffix="s"
            min={selected.duration.min}
            max={selected.duration.max}
            value={Number(seconds)}
            onChange={(typed) => onChange({ seconds: String(selected.duration.integer ? Math.round(typed) : typed) })}
          />
          <p className="text-muted-foreground text-xs">
            {t("settingsPanels.video.managedDurationRange", {
              min: selected.duration.min,
              max: selected.duration.max,
            })}
          </p>
        </PanelSection>
      )}
      {fault && (
        <InlineNotice
          kind="error"
          action={
            specs.length === 0 && (
              <Button variant="link" size="sm" onClick={() => void reloadManagedModels().catch(() => undefined)}>
                {t("settingsPanels.video.managedRefresh")}
              </Button>
            )
          }
        >
          {fault}
        </InlineNotice>
      )}
      <DefaultsFooter
        mode="video"
        summarize={(settings) => planVideoSummary({ ...config, ...settings })}
        // What would be refused here becomes no default.
        shown={selected && !fault ? { vquality: selected.resolution, videoSeconds: seconds } : {}}
        general={selected && !fault ? { vquality: general.vquality, videoSeconds: general.videoSeconds } : {}}
        metadata={metadata}
        onChange={onChange}
      />
    </div>
  );
}
