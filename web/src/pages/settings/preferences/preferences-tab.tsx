/*
 * Renders the preferences panel: the agent's model, the side of the chat panel, the default models
 * and the options for generation. The controls outside the model fields read one configuration
 * value each and write it back through updateConfig on every change, so there is no form state and
 * nothing to submit. The two number inputs store the raw text while the user types and correct it
 * when they lose the focus. Whatever removes them from the page has to take the focus away first,
 * or the uncorrected text stays in the configuration.
 */
import type { ReactNode } from "react";
import { useAiConfigStore } from "../../../generation/config/ai-config-store.ts";
import { AUDIO_FORMATS, AUDIO_VOICES, normalizeAudioSpeed } from "../../../generation/config/audio-options.ts";
import { normalizeChatPanelSide } from "../../../generation/config/normalize.ts";
import { Field } from "../../../ui/controls/field.tsx";
import { Input } from "../../../ui/controls/input.tsx";
import { RadioGroup, RadioGroupItem } from "../../../ui/controls/radio-group.tsx";
import { OptionSelect } from "../../../ui/controls/select.tsx";
import { SettingsRow, SettingsSection } from "../../../ui/controls/settings-section.tsx";
import { Switch } from "../../../ui/controls/switch.tsx";
import { Textarea } from "../../../ui/controls/textarea.tsx";
import { useTranslation } from "../../../ui/i18n/runtime.ts";
import { clampCanvasImageCount } from "../../../ui/shared/format.ts";
import { AgentModelField, DefaultModelFields } from "./model-fields.tsx";

/** How new work starts. Every control keeps its value at once. */
export function PreferencesTab({ onManageProviders }: { onManageProviders: () => void }) {
  const { t } = useTranslation();
  // Both model sections get onManageProviders, so that a picker that lacks a configured provider
  // can lead the user to where one is set up.
  return (
    <div className="flex flex-col gap-8">
      <SettingsSection title={t("config.preferences.agent")}>
        <AgentModelField onManageProviders={onManageProviders} />
      </SettingsSection>
      <SettingsSection title={t("config.preferences.interface")}>
        <ChatPanelSide />
      </SettingsSection>
      <SettingsSection title={t("config.preferences.defaultModels")}>
        <DefaultModelFields onManageProviders={onManageProviders} />
      </SettingsSection>
      <SettingsSection title={t("config.preferences.generation")}>
        <GenerationFields />
      </SettingsSection>
    </div>
  );
}

/**
 * Subscribes to the side alone, so changes to other settings don't render it again.
 */
function ChatPanelSide() {
  const { t } = useTranslation();
  const side = useAiConfigStore((state) => state.config.chatPanelSide);
  const update = useAiConfigStore((state) => state.updateConfig);
  // The value serves twice, as what is stored and as the end of the message key: left gives
  // common.left. The label wraps the radio button, so a click on the text chooses it too.
  const option = (value: "left" | "right"): ReactNode => (
    // biome-ignore lint/a11y/noLabelWithoutControl: the radio button is a control
    <label className="flex items-center gap-2 text-sm">
      <RadioGroupItem value={value} />
      {t(`common.${value}`)}
    </label>
  );
  // The radio group reports a plain string; normalizeChatPanelSide turns it into a side before it
  // is stored.
  return (
    <SettingsRow
      label={t("config.preferences.chatPanelSide")}
      description={t("config.preferences.chatPanelSideDescription")}
    >
      <RadioGroup
        value={side}
        onValueChange={(next) => update("chatPanelSide", normalizeChatPanelSide(next))}
        aria-label={t("config.preferences.chatPanelSide")}
        className="flex gap-4"
      >
        {option("left")}
        {option("right")}
      </RadioGroup>
    </SettingsRow>
  );
}

/**
 * Takes each field with a selector of its own. One selector that built an object of them all would
 * return a new object at every change of the store, and the whole block would render again for
 * settings it doesn't show.
 */
function GenerationFields() {
  const { t } = useTranslation();
  const update = useAiConfigStore((state) => state.updateConfig);
  const compress = useAiConfigStore((state) => state.config.compressReferenceImages);
  // Holds what was typed, which may be empty or too large for a while: min and max on the input
  // guide the arrows but don't stop typing. Typing 40 stores the text 40, and leaving the field
  // stores what clampCanvasImageCount makes of it.
  const count = useAiConfigStore((state) => state.config.canvasImageCount);
  const voice = useAiConfigStore((state) => state.config.audioVoice);
  const format = useAiConfigStore((state) => state.config.audioFormat);
  // Corrected on leaving, like the image count. Doing it at each key would disturb the typing: on
  // the way to 0.5 the text is first 0, which lies below the minimum of 0.25.
  const speed = useAiConfigStore((state) => state.config.audioSpeed);
  const instructions = useAiConfigStore((state) => state.config.audioInstructions);
  // Free text, like the audio instructions: it is stored as typed, with no correction on leaving
  // the field.
  const systemPrompt = useAiConfigStore((state) => state.config.systemPrompt);
  return (
    <>
      <SettingsRow
        label={t("config.preferences.compressReferenceImages")}
        description={t("config.preferences.compressReferenceImagesDescription")}
      >
        <Switch
          aria-label={t("config.preferences.compressReferenceImages")}
          checked={compress}
          onCheckedChange={(on) => update("compressReferenceImages", on)}
        />
      </SettingsRow>
      <div className="grid gap-4 sm:grid-cols-2">
        <Field
          label={t("config.preferences.canvasImageCount")}
          hint={t("config.preferences.canvasImageCountDescription")}
        >
          <Input
            type="number"
            min={1}
            max={15}
            value={count}
            onChange={(event) => update("canvasImageCount", event.target.value)}
            onBlur={(event) => update("canvasImageCount", clampCanvasImageCount(event.target.value))}
          />
        </Field>
        <Field label={t("config.preferences.audioVoice")}>
          <OptionSelect
            value={voice}
            options={AUDIO_VOICES}
            onChange={(next) => update("audioVoice", next)}
            label={t("config.preferences.audioVoice")}
            className="w-full"
          />
        </Field>
        <Field label={t("config.preferences.audioFormat")}>
          <OptionSelect
            value={format}
            options={AUDIO_FORMATS}
            onChange={(next) => update("audioFormat", next)}
            label={t("config.preferences.audioFormat")}
            className="w-full"
          />
        </Field>
        <Field label={t("config.preferences.audioSpeed")}>
          <Input
            type="number"
            min={0.25}
            max={4}
            step={0.05}
            value={speed}
            onChange={(event) => update("audioSpeed", event.target.value)}
            onBlur={(event) => update("audioSpeed", normalizeAudioSpeed(event.target.value))}
          />
        </Field>
      </div>
      <Field label={t("config.preferences.audioInstructions")}>
        <Textarea
          rows={2}
          value={instructions}
          onChange={(event) => update("audioInstructions", event.target.value)}
          placeholder={t("config.preferences.audioInstructionsPlaceholder")}
        />
      </Field>
      <Field label={t("config.preferences.systemPrompt")}>
        <Textarea
          rows={4}
          value={systemPrompt}
          onChange={(event) => update("systemPrompt", event.target.value)}
          placeholder={t("config.preferences.systemPromptPlaceholder")}
          className="min-h-24"
        />
      </Field>
    </>
  );
}
