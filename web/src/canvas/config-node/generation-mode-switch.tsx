/*
 * Offers the four generation modes as a row of buttons, each with an icon and a translated name.
 * The switch holds no state: the chosen mode comes in as a prop, and a new choice goes straight
 * out through `onChange`.
 */
import { AudioLines, FileText, Image, type LucideIcon, Video } from "lucide-react";
import type { GenerationMode } from "../../types/canvas.ts";
import { SegmentedChoice } from "../../ui/controls/segmented-choice.tsx";
import { type MessageKey, useTranslation } from "../../ui/i18n/runtime.ts";

export const GENERATION_MODE_OPTIONS: readonly { value: GenerationMode; icon: LucideIcon; labelKey: MessageKey }[] = [
  { value: "image", icon: Image, labelKey: "canvas.configNode.image" },
  { value: "text", icon: FileText, labelKey: "canvas.configNode.text" },
  { value: "video", icon: Video, labelKey: "canvas.configNode.video" },
  { value: "audio", icon: AudioLines, labelKey: "canvas.configNode.audio" },
];

/** What a configuration node makes. */
export function GenerationModeSwitch({
  mode,
  onChange,
}: {
  mode: GenerationMode;
  onChange: (mode: GenerationMode) => void;
}) {
  const { t } = useTranslation();
  // Built on each render, because `t` gives the text of the language in use. The `title` keeps a
  // name within reach of the pointer where a narrow container hides the text of the buttons that
  // aren't pressed.
  const options = GENERATION_MODE_OPTIONS.map(({ value, icon: Icon, labelKey }) => ({
    value,
    label: (
      <span className="flex items-center gap-1" title={t(labelKey)}>
        <Icon className="size-3.5" aria-hidden />
        {/* A narrow node names only what is chosen. */}
        <span className="@max-md:[[aria-pressed=false]_&]:sr-only">{t(labelKey)}</span>
      </span>
    ),
  }));
  return <SegmentedChoice options={options} value={mode} onChange={onChange} className="[&_button]:px-1.5" />;
}
