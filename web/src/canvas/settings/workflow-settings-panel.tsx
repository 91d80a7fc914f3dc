/*
 * Offers the resolution and duration that a workflow allows and lists the media it takes. Limits,
 * defaults and slots come from the workflow, the chosen values from the config, and changes leave
 * through onChange. The config is also checked against the workflow on each render, because it may
 * hold values that the workflow doesn't accept; the result is shown as a notice and changes
 * nothing.
 */
import type { AutodlMediaSlot, AutodlWorkflow } from "../../lib/models/autodl/workflows.ts";
import { InlineNotice } from "../../ui/controls/inline-notice.tsx";
import { NumericChoiceGrid } from "../../ui/controls/numeric-choice-grid.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { Choices, type PanelProps, PanelSection, wholeWithin } from "./panel-parts.tsx";
import { checkWorkflowSettings } from "./video-options.ts";

/**
 * Only suggestions: those outside the workflow's range are dropped. With a range of 4 to 12, 5 and
 * 10 remain.
 */
const SECONDS = [5, 10, 15];

/** What a workflow leaves open, and the inputs that it needs. */
export function WorkflowSettingsPanel({
  workflow,
  config,
  onChange,
}: Omit<PanelProps, "metadata"> & { workflow: AutodlWorkflow }) {
  const { t } = useTranslation();
  const { resolution, duration, prompt, media } = workflow;
  // Checks the stored values, not the defaults shown in their place. A blank resolution or
  // duration passes, while the controls show the workflow's default.
  const error = checkWorkflowSettings(workflow, config);
  // A message key, translated where it is used. Without a duration it goes unused, as a note
  // stands in place of the choice.
  const title =
    duration?.field === "audio_duration" ? "autodlGeneration.audioDuration" : "settingsPanels.video.seconds";
  return (
    <div className="flex flex-col gap-4">
      <PanelSection title={t("settingsPanels.video.quality")}>
        <Choices
          choices={resolution.options.map((value) => ({ value, label: value }))}
          value={config.vquality || resolution.default}
          onChange={(vquality) => onChange({ vquality })}
          className="grid-cols-2"
        />
      </PanelSection>
      {duration ? (
        <PanelSection title={t(title)}>
          <Seconds duration={duration} text={config.videoSeconds} onChange={(seconds) => onChange({ seconds })} />
        </PanelSection>
      ) : (
        <p className="text-muted-foreground text-xs">{t("autodlGeneration.workflowDuration")}</p>
      )}
      {!prompt && <p className="text-muted-foreground text-xs">{t("autodlGeneration.promptUnused")}</p>}
      {media.length > 0 && <RequiredInputs media={media} />}
      {error && <InlineNotice kind="error">{error}</InlineNotice>}
    </div>
  );
}

function Seconds({
  duration: { min, max, integer, default: initial },
  text,
  onChange,
}: {
  duration: NonNullable<AutodlWorkflow["duration"]>;
  text: string;
  onChange: (seconds: string) => void;
}) {
  // Blank text and "0" both give 0 and so fall back to the workflow's default.
  const value = Number(text) || initial;
  // For workflows that take fractions. With a range of 2 to 12, "20" becomes 12, "1" becomes 2 and
  // "7.5" stays. Text that is no number runs through min and max as NaN and comes out as null.
  const clamp = (typed: string) => {
    const seconds = Math.min(max, Math.max(min, Number(typed)));
    return Number.isFinite(seconds) ? seconds : null;
  };
  return (
    <NumericChoiceGrid
      values={SECONDS.filter((seconds) => seconds >= min && seconds <= max)}
      value={value}
      format={(seconds) => `${seconds}s`}
      min={min}
      max={max}
      parse={integer ? wholeWithin(min, max) : clamp}
      onChange={(next) => next !== value && onChange(String(next))}
      gridClassName="grid-cols-[repeat(4,auto)]"
    />
  );
}

function RequiredInputs({ media }: Pick<AutodlWorkflow, "media">) {
  const { t } = useTranslation();
  const nameOf = (slot: AutodlMediaSlot) => {
    if (slot.field === "first_frame") return t("autodlGeneration.firstFrame");
    if (slot.field === "last_frame") return t("autodlGeneration.lastFrame");
    // Counts within the slot's own kind, from 1: for image, audio, image, the last one is image 2.
    // indexOf compares by identity, so the slot must be an object out of this same media list.
    // First and last frames have names of their own but still take up a number in their kind.
    const index = media.filter(({ kind }) => kind === slot.kind).indexOf(slot) + 1;
    return t(`autodlGeneration.${slot.kind}`, { index });
  };
  return (
    <PanelSection title={t("autodlGeneration.requirements")}>
      <ul className="flex flex-wrap gap-x-4 gap-y-1 text-xs">
        {media.map((slot) => (
          <li key={slot.field} className={slot.required ? "" : "text-muted-foreground"}>
            {nameOf(slot)} · {t(slot.required ? "autodlGeneration.required" : "autodlGeneration.optional")}
          </li>
        ))}
      </ul>
    </PanelSection>
  );
}
