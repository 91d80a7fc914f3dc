/*
 * Draws the speech settings of a node and hands each choice on as a patch of its metadata. The
 * node's settings are normalized first, so that the choices, the speed grid and the footer work on
 * the same form of a value. Instructions take a path of their own: the text goes out as it is
 * typed and is also kept as a draft until the field loses focus. The footer gets the instructions
 * among the shown values but not among the general ones.
 */
import { useId, useState } from "react";
import { useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import {
  AUDIO_FORMATS,
  AUDIO_VOICES,
  audioSpeedLabel,
  normalizeAudioFormat,
  normalizeAudioSpeed,
  normalizeAudioVoice,
} from "../../generation/config/audio-options.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import { NumericChoiceGrid } from "../../ui/controls/numeric-choice-grid.tsx";
import { Textarea } from "../../ui/controls/textarea.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { DefaultsFooter } from "./defaults-footer.tsx";
import { Choices, COUNT_GRID, type PanelProps, PanelSection } from "./panel-parts.tsx";
import { audioSummary } from "./settings-summary.ts";

/**
 * These are shortcuts, not the whole range: the grid is also given 0.25 and 4 as its bounds.
 */
const SPEEDS = ["0.75", "1", "1.25", "1.5"];

/**
 * Both the node's settings and the general ones pass through here, because the footer compares
 * them with `!==`: two spellings of one speed would otherwise count as a difference.
 */
const normalize = ({ audioVoice, audioSpeed, audioFormat }: AiConfig) => ({
  audioVoice: normalizeAudioVoice(audioVoice),
  audioSpeed: normalizeAudioSpeed(audioSpeed),
  audioFormat: normalizeAudioFormat(audioFormat),
});

/** The settings of speech. */
export function AudioSettingsPanel({ config, metadata, onChange }: PanelProps) {
  const { t } = useTranslation();
  // `config` already has the node's own settings in it, so what holds in general must be read from
  // the store.
  const general = useAiConfigStore((state) => state.config);
  const instructionsId = useId();
  // An emptied field means the general instructions: they don't come back under the user's hands.
  const [draft, setDraft] = useState<string | null>(null);
  // This changes only what is displayed; the node's metadata stays as it is until the user picks
  // something.
  const shown = normalize(config);
  return (
    <div className="flex flex-col gap-4">
      <PanelSection title={t("settingsPanels.audio.voice")}>
        <Choices
          choices={AUDIO_VOICES}
          value={shown.audioVoice}
          onChange={(audioVoice) => onChange({ audioVoice })}
          className="grid-cols-3"
        />
      </PanelSection>
      <PanelSection title={t("settingsPanels.audio.speed")}>
        <NumericChoiceGrid
          values={SPEEDS}
          value={shown.audioSpeed}
          format={audioSpeedLabel}
          min={0.25}
          max={4}
          parse={normalizeAudioSpeed}
          gridClassName={COUNT_GRID}
          onChange={(audioSpeed) => audioSpeed !== shown.audioSpeed && onChange({ audioSpeed })}
        />
      </PanelSection>
      <PanelSection title={t("settingsPanels.audio.format")}>
        <Choices
          choices={AUDIO_FORMATS}
          value={shown.audioFormat}
          onChange={(audioFormat) => onChange({ audioFormat })}
          className="grid-cols-3"
        />
      </PanelSection>
      <div className="flex flex-col gap-2">
        <label htmlFor={instructionsId} className="font-medium text-muted-foreground text-xs">
          {t("settingsPanels.audio.instructions")}
        </label>
        <Textarea
          id={instructionsId}
          placeholder={t("settingsPanels.audio.instructionsPlaceholder")}
          value={draft ?? config.audioInstructions}
          onChange={({ target }) => {
            // `??` passes over null alone, so even an emptied draft wins over
            // `config.audioInstructions` until blur sets it back to null.
            setDraft(target.value);
            // Sent at every change rather than on blur, so the node has the text even if the panel
            // closes while the field has focus.
            onChange({ audioInstructions: target.value });
          }}
          onBlur={() => setDraft(null)}
        />
      </div>
      <DefaultsFooter
        mode="audio"
        summarize={(settings) => audioSummary({ ...config, ...settings })}
        shown={{ ...shown, audioInstructions: config.audioInstructions || "" }}
        // Instructions alone are no reason to change what every node starts with.
        general={normalize(general)}
        metadata={metadata}
        onChange={onChange}
      />
    </div>
  );
}
