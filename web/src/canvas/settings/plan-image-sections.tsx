/*
 * Shows the ratios a plan's model offers and, below them, its tiers of resolution or quality. A
 * chosen ratio goes out as `size` and a chosen tier as `quality`, whichever axis the tier belongs
 * to. Usual tiers that the model lacks stay visible but disabled, with the reason in their title
 * and in a line underneath.
 */
import { hasTwoAxes, type ImageSpec, ratiosOf, tiersOf } from "../../generation/managed/specs.ts";
import { OptionPill } from "../../ui/controls/option-pill.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { ratioOf } from "./image-options.ts";
import { levelLabel } from "./level-label.ts";
import { type PanelProps, PanelSection, ShapeChoice } from "./panel-parts.tsx";

/**
 * The tiers shown for each axis even where a model doesn't offer them.
 */
const USUAL = { resolutions: ["1K", "2K", "4K"], qualities: ["standard", "fine", "ultra"] };

/** The shapes and sizes of pictures that a model of the user's plan offers. */
export function PlanImageSections({ spec, config, onChange }: PanelProps & { spec: ImageSpec | undefined }) {
  const { t } = useTranslation();
  // A tier is written to the single setting `quality`, which has no room for a choice on two axes,
  // so such a model gets a notice instead of controls.
  if (hasTwoAxes(spec)) {
    return <p className="text-muted-foreground text-xs">{t("settingsPanels.image.twoAxesUnsupported")}</p>;
  }
  const tiers = tiersOf(spec);
  // An empty or absent list of resolutions means that the tiers are read as qualities.
  const axis = spec?.resolutions?.length ? "resolutions" : "qualities";
  // With tiers 1K and 2K on the resolution axis, 4K is left over here and drawn as a disabled pill
  // after them.
  const lacking = USUAL[axis].filter((tier) => !tiers.includes(tier));
  // Takes one tier for a pill's title and all the lacking ones for the line below the grid.
  const refusal = (...values: string[]) => {
    const named = values.map(levelLabel).join(t("settingsPanels.image.axisSeparator"));
    return t("settingsPanels.image.axisUnavailable", { axis: named });
  };
  return (
    <>
      <PanelSection title={t("settingsPanels.image.size")}>
        <div className="grid grid-cols-4 gap-2">
          {ratiosOf(spec).map((ratio) => (
            <ShapeChoice
              key={ratio}
              selected={ratio === config.size}
              ratio={ratioOf(ratio)}
              label={ratio}
              onClick={() => onChange({ size: ratio })}
            />
          ))}
        </div>
      </PanelSection>
      {tiers.length > 0 && (
        <PanelSection
          title={t(axis === "resolutions" ? "settingsPanels.image.resolution" : "settingsPanels.image.quality")}
        >
          <div className="grid grid-cols-3 gap-2">
            {[...tiers, ...lacking].map((tier) => {
              const isOffered = tiers.includes(tier);
              // A stored tier that the model lacks can still be marked as selected, though its
              // pill is disabled.
              const isSelected = tier === config.quality;
              return (
                <OptionPill
                  key={tier}
                  selected={isSelected}
                  disabled={!isOffered}
                  title={isOffered ? undefined : refusal(tier)}
                  onClick={() => !isSelected && onChange({ quality: tier })}
                >
                  {levelLabel(tier)}
                </OptionPill>
              );
            })}
          </div>
          {lacking.length > 0 && <p className="text-muted-foreground text-xs">{refusal(...lacking)}</p>}
        </PanelSection>
      )}
    </>
  );
}
