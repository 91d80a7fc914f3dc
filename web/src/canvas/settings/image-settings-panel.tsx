/*
 * Draws the settings of pictures in one of three forms. A model with a fal profile gets a form
 * made from that profile, plus the number of pictures. Otherwise a plan brings its own sections in
 * place of the usual size and quality, while number, transparency and the footer stay the same.
 * Changes leave as patches through `onChange`, and the values shown are worked out again from
 * `config` at each render. A locked number or a size of the place's own is kept out of what can
 * become a general default.
 */
import { ChevronRight } from "lucide-react";
import { useId, useState } from "react";
import { useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import { usesPlan } from "../../generation/config/model-config.ts";
import { chooseManagedModel } from "../../generation/sources/managed-catalog.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import { cn } from "../../ui/controls/cn.ts";
import { FOCUS_RING } from "../../ui/controls/focus.ts";
import { NumericChoiceGrid } from "../../ui/controls/numeric-choice-grid.tsx";
import { OptionPill } from "../../ui/controls/option-pill.tsx";
import { Switch } from "../../ui/controls/switch.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { getFalProfileForConfig } from "../node-settings/fal-config.ts";
import { clampGenerationCount } from "../node-settings/node-config.ts";
import { DefaultsFooter } from "./defaults-footer.tsx";
import {
  alignDimension,
  IMAGE_QUALITIES,
  IMAGE_SIZES,
  imageSizeLabel,
  isCustomImageSize,
  ratioOf,
  resolveImageSize,
} from "./image-options.ts";
import { levelLabel } from "./level-label.ts";
import {
  Choices,
  COUNT_GRID,
  DimensionFields,
  type PanelProps,
  PanelSection,
  ShapeChoice,
  wholeWithin,
} from "./panel-parts.tsx";
import { ParameterForm } from "./parameter-form.tsx";
import { PlanImageSections } from "./plan-image-sections.tsx";
import { imageSummary } from "./settings-summary.ts";

export interface ImageSettingsPanelProps extends PanelProps {
  /** The most pictures that can be asked for at once. */
  most?: number;
  /** There is room for one picture only. */
  isCountLocked?: boolean;
  /** The size that pictures have here by default, in place of the general one. */
  ownSize?: string;
}

/**
 * Run on the node's settings and on the general ones alike, so that an unset quality and "auto"
 * don't count as a difference in the footer.
 */
const asDefaults = ({ quality, size, background }: AiConfig) => ({
  quality: quality || "auto",
  size: size || "1:1",
  background: background || "",
});
/**
 * The general settings keep the number as text under `canvasImageCount`, whereas a node has it
 * under `count`: 3 becomes "3". Clamping both sides the same way keeps the footer's comparison
 * fair.
 */
const asDefaultCount = (count: number | string) => ({ canvasImageCount: String(clampGenerationCount(count)) });

/** The settings of pictures: size, quality, number and background. */
export function ImageSettingsPanel(props: ImageSettingsPanelProps) {
  const { config, metadata, onChange, ownSize, isCountLocked = false } = props;
  const { t } = useTranslation();
  const general = useAiConfigStore((state) => state.config);
  // The hooks of this component stand above the return that follows; one added below it would run
  // for some models only and break React's order of hooks.
  const profile = getFalProfileForConfig(config);
  if (profile) {
    return (
      <div className="flex flex-col gap-4">
        <ParameterForm profile={profile} {...props} />
        {/* An endpoint knows nothing of it: it is asked for each picture, and paid for each. */}
        <CountSection {...props} />
      </div>
    );
  }

  const shown = asDefaults(config);
  const count = countOf(props);
  const isTransparent = shown.background === "transparent";
  const summarize = (settings: Partial<AiConfig>) => {
    // Later entries win: the place's own size covers the one in `config`, and the settings to be
    // told cover both. With `ownSize` the footer's records have no size, so the own one is told.
    const all = { ...config, ...(ownSize && { size: ownSize }), ...settings };
    // A locked number is missing from the footer's records, and the summary then speaks of one
    // picture.
    const summary = imageSummary(all, Number(settings.canvasImageCount ?? 1));
    // Asks `settings` rather than the merged record, so the summary of the general settings
    // doesn't take over the node's transparency.
    return settings.background === "transparent" ? `${summary} · ${t("settingsPanels.image.transparent")}` : summary;
  };
  /** What can't be chosen here, or holds for these pictures alone, is nothing to go by elsewhere. */
  const sharedDefaults = ({ size, ...rest }: ReturnType<typeof asDefaults>, number: number | string) => ({
    ...rest,
    ...(!ownSize && { size }),
    ...(!isCountLocked && asDefaultCount(number)),
  });
  return (
    <div className="flex flex-col gap-4">
      {usesPlan(config, "image") ? (
        <PlanImageSections {...props} spec={chooseManagedModel(config, "image", config.model)?.spec} />
      ) : (
        <>
          <SizeSection {...props} />
          <PanelSection title={t("settingsPanels.image.quality")}>
            <Choices
              choices={IMAGE_QUALITIES.map(({ value, tier }) => ({
                value,
                label: levelLabel(value),
                detail: tier,
              }))}
              value={shown.quality}
              onChange={(quality) => onChange({ quality })}
            />
          </PanelSection>
        </>
      )}
      <CountSection {...props} />
      <LabelledSwitch
        label={t("settingsPanels.image.transparent")}
        hint={t("settingsPanels.image.transparentHint")}
        checked={isTransparent}
        onChange={(checked) => onChange({ background: checked ? "transparent" : "" })}
      />
      <DefaultsFooter
        mode="image"
        summarize={summarize}
        shown={sharedDefaults(shown, count)}
        general={sharedDefaults(asDefaults(general), general.canvasImageCount)}
        metadata={metadata}
        onChange={onChange}
      />
    </div>
  );
}

/**
 * A clamped count of 9 where `most` is 4 gives 4; a locked one gives 1 whatever the settings say.
 * Only the display is limited here: `config.count` keeps its value.
 */
const countOf = ({ config, most = 15, isCountLocked }: ImageSettingsPanelProps): number =>
  isCountLocked ? 1 : Math.min(most, clampGenerationCount(config.count));

function CountSection(props: ImageSettingsPanelProps) {
  // The fallback for `most` must be the same as in `countOf`, or the grid would accept a number
  // that is then shown as another.
  const { onChange, most = 15, isCountLocked } = props;
  const { t } = useTranslation();
  // Worked out here rather than passed in, because the form for fal models uses this section too
  // and returns before the panel has a count.
  const count = countOf(props);
  return (
    <PanelSection title={t("settingsPanels.image.count")}>
      {isCountLocked ? (
        <div className="flex items-center gap-3 text-muted-foreground text-xs">
          <OptionPill selected disabled>
            1 {t("settingsPanels.image.images")}
          </OptionPill>
          {t("settingsPanels.image.countLockedHint")}
        </div>
      ) : (
        <NumericChoiceGrid
          values={[1, 2, 3, 4]}
          value={count}
          format={String}
          min={1}
          max={most}
          parse={wholeWithin(1, most)}
          gridClassName={COUNT_GRID}
          onChange={(next) => next !== count && onChange({ count: next })}
        />
      )}
    </PanelSection>
  );
}

function SizeSection({ config, onChange }: PanelProps) {
  const { t } = useTranslation();
  // A custom size shows the fields whatever this says, so the pixels in force stay in view.
  const [isOpen, setOpen] = useState(false);
  // Kept by the panel alone and not saved with the node. Switching it leaves the present size as
  // it is and acts on the next edge that is typed.
  const [isAligned, setAligned] = useState(true);
  const size = config.size || "auto";
  // "1000x800" is custom, but "2048x1152" is not: it is no longer offered yet still has a name.
  const isCustom = isCustomImageSize(size);
  // For "auto" these are the pixels of a square. They fill the disabled fields, while the line of
  // text says that the model decides.
  const pixels = resolveImageSize(config.quality, size);
  const output = `${pixels.width} × ${pixels.height}`;
  // Rounding up leaves an edge as it is only when it is a whole number of steps, so comparing the
  // two tells whether both edges fit.
  const outputLine =
    pixels.width === alignDimension(pixels.width) && pixels.height === alignDimension(pixels.height)
      ? t("settingsPanels.image.outputSize", { size: output })
      : output;
  return (
    <PanelSection title={t("settingsPanels.image.size")}>
      <div className="grid grid-cols-4 gap-2">
        {IMAGE_SIZES.map((preset) => (
          <ShapeChoice
            key={preset}
            selected={preset === size}
            ratio={ratioOf(preset)}
            label={imageSizeLabel(preset)}
            onClick={() => onChange({ size: preset })}
          />
        ))}
      </div>
      <p className="text-muted-foreground text-xs">
        {size === "auto" ? t("settingsPanels.image.modelDecidesSize") : outputLine}
        {isCustom && ` · ${t("settingsPanels.common.custom")}`}
      </p>
      <button
        type="button"
        aria-expanded={isOpen || isCustom}
        onClick={() => setOpen(!isOpen)}
        className={cn("flex w-fit items-center gap-1 rounded-md text-xs", FOCUS_RING)}
      >
        <ChevronRight
          className={cn("size-3.5 transition-transform", (isOpen || isCustom) && "rotate-90")}
          aria-hidden
        />
        {t("settingsPanels.image.customSize")}
      </button>
      {(isOpen || isCustom) && (
        <>
          <DimensionFields
            size={pixels}
            disabled={size === "auto"}
            onChange={(typed) => {
              // `typed` holds both edges, so the one that wasn't touched is rounded up as well.
              // With a step of 16, 1000 becomes 1008 and 800 stays.
              const [width, height] = [typed.width, typed.height].map((edge) =>
                isAligned ? alignDimension(edge) : edge,
              );
              // Pixels are joined by an x and ratios by a colon, so `ratioOf` doesn't take this
              // for a ratio. If the result is one of the named sizes, it no longer counts as
              // custom.
              onChange({ size: `${width}x${height}` });
            }}
          />
          <LabelledSwitch
            label={t("settingsPanels.image.align16")}
            hint={t("settingsPanels.image.align16Hint")}
            checked={isAligned}
            onChange={setAligned}
          />
        </>
      )}
    </PanelSection>
  );
}

/**
 * Holds no state of its own: the switch moves only when the parent passes a new `checked`.
 */
function LabelledSwitch({
  label,
  hint,
  checked,
  onChange,
}: {
  label: string;
  hint: string;
  checked: boolean;
  onChange: (checked: boolean) => void;
}) {
  // Two of these can be on show at once, for alignment and for transparency, so each needs its own
  // id to tie its label to its switch.
  const id = useId();
  return (
    <div className="flex items-center justify-between gap-4">
      <div className="min-w-0">
        <label htmlFor={id} className="text-[13px]">
          {label}
        </label>
        <p className="text-muted-foreground text-xs">{hint}</p>
      </div>
      <Switch id={id} checked={checked} onCheckedChange={onChange} />
    </div>
  );
}
