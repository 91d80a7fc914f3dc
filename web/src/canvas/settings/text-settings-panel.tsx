/*
 * Lets the user choose how hard a text model reasons and how many texts it makes. Both values are
 * read from the config that comes in, and a choice goes out through onChange as a patch with just
 * the changed key; the panel keeps no state of its own. The footer gets the same two values beside
 * those of the general store, under the store's key canvasTextCount instead of textCount.
 */
import { useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import { NumericChoiceGrid } from "../../ui/controls/numeric-choice-grid.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { clampGenerationCount } from "../node-settings/node-config.ts";
import { DefaultsFooter } from "./defaults-footer.tsx";
import { levelLabel } from "./level-label.ts";
import { Choices, COUNT_GRID, type PanelProps, PanelSection, wholeWithin } from "./panel-parts.tsx";

/**
 * Bounds both the number field and its parser, so the two can't drift apart.
 */
const MOST = 15;
/**
 * The grid below has five columns, one for each entry; a sixth would wrap.
 */
const EFFORTS = ["auto", "low", "medium", "high", "xhigh"];

/** The settings of texts. */
export function TextSettingsPanel({ config, metadata, onChange }: PanelProps) {
  const { t } = useTranslation();
  const general = useAiConfigStore((state) => state.config);
  const effort = config.reasoningEffort || "auto";
  // Clamped once, so that the grid, the check for a real change and the footer all work with one
  // number. Choosing the count that is already shown sends no patch.
  const count = clampGenerationCount(config.textCount);
  return (
    <div className="flex flex-col gap-4">
      <PanelSection title={t("settingsPanels.text.reasoning")}>
        <Choices
          choices={EFFORTS.map((value) => ({ value, label: levelLabel(value) }))}
          value={effort}
          onChange={(reasoningEffort) => onChange({ reasoningEffort })}
          className="grid-cols-[repeat(5,auto)]"
        />
      </PanelSection>
      <PanelSection title={t("settingsPanels.text.count")}>
        <NumericChoiceGrid
          values={[1, 2, 3, 4]}
          value={count}
          format={String}
          min={1}
          max={MOST}
          parse={wholeWithin(1, MOST)}
          gridClassName={COUNT_GRID}
          onChange={(textCount) => textCount !== count && onChange({ textCount })}
        />
      </PanelSection>
      <DefaultsFooter
        mode="text"
        summarize={({ reasoningEffort = effort, canvasTextCount }) =>
          `${levelLabel(reasoningEffort)} · ${t("settingsPanels.text.count")} ${canvasTextCount}`
        }
        shown={{ reasoningEffort: effort, canvasTextCount: String(count) }}
        general={{
          reasoningEffort: general.reasoningEffort || "auto",
          canvasTextCount: String(clampGenerationCount(general.canvasTextCount)),
        }}
        metadata={metadata}
        onChange={onChange}
      />
    </div>
  );
}
