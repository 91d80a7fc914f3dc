/*
 * Compares the settings a panel shows with the general ones and offers two ways to make them
 * agree. Setting the default writes the shown values to the config store and leaves the node's
 * metadata alone; resetting sends a patch for the node and leaves the store alone. The two records
 * may have different keys, and that matters: those of `general` decide whether there is a
 * difference, those of `shown` what is saved.
 */
import { useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import type { GenerationMode } from "../../types/canvas.ts";
import { Button } from "../../ui/controls/button.tsx";
import { notify } from "../../ui/controls/notify.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { clearOverridesPatch, nodeOverridesAny } from "../node-settings/settings-keys.ts";
import type { PanelProps } from "./panel-parts.tsx";

/**
 * `config` is left out because the panel passes its values already prepared, as `shown` and
 * `general`.
 */
export interface DefaultsFooterProps extends Omit<PanelProps, "config"> {
  mode: GenerationMode;
  /**
   * Called with the general settings for the line of text and with the shown ones for the toast,
   * so it must cope with either record.
   */
  summarize: (settings: Partial<AiConfig>) => string;
  /** What the panel shows, as the user's general settings keep it. */
  shown: Partial<AiConfig>;
  /** The general settings in the same words. */
  general: Partial<AiConfig>;
}

/** Lets the shown settings hold for every node that has none of its own, or gives up a node's own ones. */
export function DefaultsFooter({ mode, summarize, shown, general, metadata, onChange }: DefaultsFooterProps) {
  const { t } = useTranslation();
  const updateConfig = useAiConfigStore((state) => state.updateConfig);
  const keys = Object.keys(shown) as (keyof AiConfig)[];
  // Speech shows its instructions but has none in `general`: if they alone differ, the button
  // stays disabled. Once the speed differs too, say 1.25 against 1, the button saves both.
  const differs = (Object.keys(general) as (keyof AiConfig)[]).some((key) => shown[key] !== general[key]);

  const setDefault = () => {
    for (const key of keys) updateConfig(key, shown[key] as AiConfig[typeof key]);
    const type = t(`settingsPanels.model.capabilities.${mode}`);
    // The summary is made from `shown`, since `general` still holds the values from before the
    // updates.
    notify("success", t("settingsPanels.common.setDefaultToast", { type, summary: summarize(shown) }));
  };
  const reset = () => {
    onChange(clearOverridesPatch(mode));
    notify("success", t("settingsPanels.common.resetToast"));
  };
  return (
    <footer className="flex flex-col gap-2 border-(--canvas-border) border-t pt-3">
      <p className="text-muted-foreground text-xs">
        {t("settingsPanels.common.defaultSummary", { summary: summarize(general) })}
      </p>
      <div className="flex justify-between gap-2">
        <Button
          variant="ghost"
          size="sm"
          className="-ml-2.5"
          title={t("settingsPanels.common.resetParamsTitle")}
          disabled={!nodeOverridesAny(metadata, mode)}
          onClick={reset}
        >
          {t("settingsPanels.common.resetParams")}
        </Button>
        <Button
          variant="outline"
          size="sm"
          title={t("settingsPanels.common.setAsDefaultTitle")}
          disabled={!differs}
          onClick={setDefault}
        >
          {t("settingsPanels.common.setAsDefault")}
        </Button>
      </div>
    </footer>
  );
}
