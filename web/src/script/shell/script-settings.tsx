/*
 * Draws the settings button of the studio and the popover behind it, which has a single switch.
 * The switch shows the value from the studio's script and writes back through its update, so no
 * copy of the setting is held here.
 */
import { Settings2 } from "lucide-react";
import { useId } from "react";
import { IconButton } from "../../ui/controls/icon-button.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "../../ui/controls/popover.tsx";
import { Switch } from "../../ui/controls/switch.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { useStudio } from "../studio-context.ts";

export function ScriptSettings() {
  const { t } = useTranslation();
  const { script, update } = useStudio();
  const id = useId();
  // Builds on the script handed in as now, not on the one last rendered, and keeps the other
  // fields of the template, such as lastStep. A missing template is fine: spreading undefined adds
  // nothing.
  const setStoryboardFirst = (storyboardFirst: boolean) =>
    update((now) => ({ ...now, template: { ...now.template, storyboardFirst } }));
  return (
    <Popover>
      <PopoverTrigger asChild>
        <IconButton icon={Settings2} label={t("canvas.scriptStudio.settings")} size="lg" />
      </PopoverTrigger>
      <PopoverContent align="end">
        <div className="flex items-center justify-between gap-3">
          <label htmlFor={id} className="font-medium">
            {t("canvas.scriptStudio.storyboardFirst")}
          </label>
          <Switch id={id} checked={script.template?.storyboardFirst ?? false} onCheckedChange={setStoryboardFirst} />
        </div>
        <p className="mt-1.5 text-muted-foreground text-xs leading-relaxed">
          {t("canvas.scriptStudio.storyboardFirstHint")}
        </p>
      </PopoverContent>
    </Popover>
  );
}
