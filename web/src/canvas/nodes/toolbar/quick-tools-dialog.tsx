/*
 * Shows a modal in which the user ticks toolbar entries, sees them at once in a preview strip and
 * switches their labels on or off. It keeps no draft of its own: the setting comes in as a prop, a
 * tick or a switch sends a whole new setting through onChange, and the parent must pass that back
 * before the dialog shows it. Saving and cancelling are likewise just reported, so storing or
 * dropping the draft is up to the parent.
 */
import { Ellipsis, Image, Settings2 } from "lucide-react";
import { useId } from "react";
import { Button } from "../../../ui/controls/button.tsx";
import { Checkbox } from "../../../ui/controls/checkbox.tsx";
import { Dialog, DialogContent, DialogDescription, DialogTitle } from "../../../ui/controls/dialog.tsx";
import { DIALOG_WIDTHS } from "../../../ui/controls/layers.ts";
import { Switch } from "../../../ui/controls/switch.tsx";
import { Tag } from "../../../ui/controls/tag.tsx";
import { useTranslation } from "../../../ui/i18n/runtime.ts";
import { canonicalToolbarIds, type QuickToolsSetting } from "./quick-tools-setting.ts";
import { ToolStrip } from "./tool-strip.tsx";
import type { ToolbarItem } from "./toolbar-item.ts";

/**
 * Closes the preview strip after the chosen tools. It stands in neither the tools nor the setting,
 * so it has no check box and doesn't count in the tag.
 */
const MORE = {
  id: "more",
  icon: Ellipsis,
  label: "canvas.imageTools.more",
  title: "canvas.imageTools.configure",
  active: true,
} as const;

export interface QuickToolsDialogProps {
  tools: readonly ToolbarItem[];
  setting: QuickToolsSetting;
  onChange: (setting: QuickToolsSetting) => void;
  onCancel: () => void;
  onSave: () => void;
}

/** Lets the user choose what the toolbar of a picture shows, with the bar as it will be. */
export function QuickToolsDialog({ tools, setting, onChange, onCancel, onSave }: QuickToolsDialogProps) {
  const { t } = useTranslation();
  // Ties the switch to its label through htmlFor, with an id that no other instance on the page
  // shares.
  const labelsId = useId();
  const { ids, showLabels } = setting;
  // Filtered from the tools, so the preview follows their order and not that of the ids. A chosen
  // id without a tool here is neither shown nor counted, but toggling another one doesn't drop it.
  const chosen = tools.filter(({ id }) => ids.includes(id));
  // A newly ticked id is put last and then sorted into its fixed place: with "info" and "crop"
  // chosen, ticking "delete" gives "info", "delete", "crop".
  const toggle = (id: string, isChosen: boolean) =>
    onChange({ showLabels, ids: canonicalToolbarIds(isChosen ? [...ids, id] : ids.filter((one) => one !== id)) });
  // Open for as long as it is rendered, so the parent closes it by no longer rendering it. When
  // the dialog itself asks to close, that counts as a cancel.
  return (
    <Dialog open onOpenChange={(open) => !open && onCancel()}>
      <DialogContent className="gap-4 p-5" style={{ maxWidth: DIALOG_WIDTHS.lg }}>
        <div>
          <DialogTitle>{t("canvas.imageTools.customize")}</DialogTitle>
          <DialogDescription>{t("canvas.imageTools.description")}</DialogDescription>
        </div>
        <section className="min-w-0 rounded-xl border border-border bg-background p-3">
          <h3 className="mb-3 flex items-center gap-1.5 text-muted-foreground text-xs">
            <Settings2 className="size-3.5" aria-hidden />
            {t("canvas.imageTools.preview")}
          </h3>
          <ToolStrip tools={[...chosen, MORE]} showLabels={showLabels}>
            <div className="mx-auto my-3 flex h-48 w-full max-w-90 flex-col items-center justify-center gap-2 rounded-2xl border border-border-strong border-dashed text-muted-foreground text-xs">
              <Image className="size-7" strokeWidth={1.5} aria-hidden />
              {t("canvas.imageTools.imageNode")}
            </div>
          </ToolStrip>
        </section>
        <section>
          <h3 className="mb-2 flex items-center gap-2 font-medium text-sm">
            {t("canvas.imageTools.quickTools")}
            <Tag>
              {chosen.length}/{tools.length}
            </Tag>
          </h3>
          <div className="grid grid-cols-2 gap-x-4 gap-y-1 md:grid-cols-3">
            {tools.map(({ id, icon: Icon, label }) => (
              // biome-ignore lint/a11y/noLabelWithoutControl: the check box is a control.
              <label key={id} className="flex items-center gap-2 rounded-lg px-2 py-1.5 text-sm hover:bg-item-hover">
                <Checkbox checked={ids.includes(id)} onCheckedChange={(checked) => toggle(id, checked === true)} />
                <Icon className="size-4 shrink-0 text-muted-foreground" aria-hidden />
                {t(label)}
              </label>
            ))}
          </div>
        </section>
        <div className="flex items-center gap-2">
          <Switch
            id={labelsId}
            checked={showLabels}
            onCheckedChange={(checked) => onChange({ ids, showLabels: checked })}
          />
          <label htmlFor={labelsId} className="mr-auto text-sm">
            {t("canvas.imageTools.showLabels")}
          </label>
          <Button variant="outline" onClick={onCancel}>
            {t("common.cancel")}
          </Button>
          <Button onClick={onSave}>{t("common.save")}</Button>
        </div>
      </DialogContent>
    </Dialog>
  );
}
