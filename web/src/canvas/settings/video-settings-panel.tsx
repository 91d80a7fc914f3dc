/*
 * Picks the settings panel that fits the model of a film and draws the plain one itself. The
 * choice is made anew from the config on each render, and the whole props are handed on to the
 * panel that is chosen. In the plain panel, size, quality and seconds are read from the config
 * with fallbacks, shown in normalized form, and sent back through onChange one key at a time.
 */
import { useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import { usesPlan } from "../../generation/config/model-config.ts";
import { parsePixelSize } from "../../generation/protocols/image-sizes.ts";
import { resolveAutodlWorkflow } from "../../generation/tasks/autodl-workflow.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import { NumericChoiceGrid } from "../../ui/controls/numeric-choice-grid.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { getFalProfileForConfig } from "../node-settings/fal-config.ts";
import { DefaultsFooter } from "./defaults-footer.tsx";
import { Choices, DimensionFields, type PanelProps, PanelSection, ShapeChoice, wholeWithin } from "./panel-parts.tsx";
import { ParameterForm } from "./parameter-form.tsx";
import { PlanVideoPanel } from "./plan-video-panel.tsx";
import { videoSummary } from "./settings-summary.ts";
import {
  customVideoSize,
  MOST_VIDEO_SECONDS,
  normalizeVideoQuality,
  normalizeVideoSize,
  VIDEO_QUALITIES,
  VIDEO_SECONDS,
  VIDEO_SIZES,
  videoQualityLabel,
  videoSizeLabel,
} from "./video-options.ts";
import { WorkflowSettingsPanel } from "./workflow-settings-panel.tsx";

/** The settings of films. Endpoints and workflows with parameters of their own have panels of their own. */
export function VideoSettingsPanel(props: PanelProps) {
  // The order decides: a plan wins over a fal profile, and a profile over a workflow. The plain
  // panel is a component of its own because it uses hooks, which may not be called after an early
  // return.
  if (usesPlan(props.config, "video")) return <PlanVideoPanel {...props} />;
  const profile = getFalProfileForConfig(props.config);
  if (profile) return <ParameterForm profile={profile} {...props} />;
  const workflow = resolveAutodlWorkflow(props.config);
  if (workflow) return <WorkflowSettingsPanel workflow={workflow} {...props} />;
  return <PlainPanel {...props} />;
}

/**
 * Fills blank settings, for the config shown here as well as for the general one. Thus an empty
 * vquality and a stored "720" reach the footer as the same value on both sides.
 */
const asDefaults = ({ vquality, size, videoSeconds }: AiConfig) => ({
  vquality: vquality || "720",
  size: size || "1280x720",
  videoSeconds: videoSeconds || "6",
});

function PlainPanel({ config, metadata, onChange }: PanelProps) {
  const { t } = useTranslation();
  const general = useAiConfigStore((state) => state.config);
  const shown = asDefaults(config);
  // A size without a name here becomes "auto", so that the auto shape is selected then. The footer
  // still gets the size as it was stored.
  const size = normalizeVideoSize(shown.size);
  // Undefined for the presets, "auto" among them, so the fields for width and height show only for
  // a pixel size outside the list. Typing there sends a size such as "1000x600", built from both
  // numbers.
  const customSize = customVideoSize(size);
  // Blank, "0" and text that is no number all end up as 6. A stored "-1" is a true value and stays
  // -1, which matches none of the choices. The value is read from videoSeconds, but a change is
  // sent under the key seconds.
  const seconds = Number(shown.videoSeconds) || 6;
  return (
    <div className="flex flex-col gap-4">
      <PanelSection title={t("settingsPanels.video.ratio")}>
        <div className="grid grid-cols-3 gap-2">
          {VIDEO_SIZES.map((preset) => (
            <ShapeChoice
              key={preset}
              selected={preset === size}
              ratio={parsePixelSize(preset)}
              label={videoSizeLabel(preset)}
              detail={preset === "auto" ? t("settingsPanels.video.autoHint") : preset.replace("x", "×")}
              onClick={() => onChange({ size: preset })}
            />
          ))}
        </div>
        {customSize && (
          <DimensionFields
            size={customSize}
            onChange={({ width, height }) => onChange({ size: `${width}x${height}` })}
          />
        )}
      </PanelSection>
      <PanelSection title={t("settingsPanels.video.quality")}>
        <Choices
          choices={VIDEO_QUALITIES.map((value) => ({ value, label: videoQualityLabel(value) }))}
          value={normalizeVideoQuality(shown.vquality)}
          onChange={(vquality) => onChange({ vquality })}
          className="grid-cols-4"
        />
      </PanelSection>
      <PanelSection title={t("settingsPanels.video.seconds")}>
        <NumericChoiceGrid
          values={VIDEO_SECONDS}
          value={seconds}
          format={(value) => `${value}s`}
          min={1}
          max={MOST_VIDEO_SECONDS}
          parse={wholeWithin(1, MOST_VIDEO_SECONDS)}
          onChange={(next) => next !== seconds && onChange({ seconds: String(next) })}
          gridClassName="grid-cols-3"
        />
      </PanelSection>
      <DefaultsFooter
        mode="video"
        summarize={(settings) => videoSummary({ ...config, ...settings })}
        shown={shown}
        general={asDefaults(general)}
        metadata={metadata}
        onChange={onChange}
      />
    </div>
  );
}
