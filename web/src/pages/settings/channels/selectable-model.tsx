import { Info } from "lucide-react";
import { useId } from "react";
import { useTranslation } from "../../../app/i18n/runtime.ts";
import { Checkbox } from "../../../app/ui/checkbox.tsx";
import { cn } from "../../../app/ui/cn.ts";
import { IconButton } from "../../../app/ui/icon-button.tsx";
import { getAutodlWorkflow } from "../../../lib/models/autodl/workflows.ts";
import { getFalProfile } from "../../../lib/models/fal/profiles.ts";
import type { Channel } from "../../../types/ai-config.ts";
import { ModelInferenceSummary } from "./model-inference-summary.tsx";
import type { ModelSelection } from "./use-model-selection.ts";

/** One model with its check box. */
export function SelectableModel({
  name,
  channel,
  selection,
}: {
  name: string;
  channel: Channel;
  selection: ModelSelection;
}) {
  const { t } = useTranslation();
  const id = useId();
  const { isAutodl, isFal, ticked, tick, isAvailable, setDetail, entryOf, metadataOf } = selection;
  const checked = ticked.has(name);
  const disabled = !checked && !isAvailable(name);
  const workflow = isAutodl ? getAutodlWorkflow(name) : undefined;
  const title = entryOf(name)?.displayName ?? name;
  return (
    <li
      className={cn(
        "flex items-start gap-2.5 rounded-xl border border-border p-2.5 transition-colors [contain-intrinsic-height:auto_58px] [content-visibility:auto]",
        checked ? "bg-row-selected" : !disabled && "hover:bg-item-hover",
      )}
    >
      <Checkbox
        id={id}
        checked={checked}
        disabled={disabled}
        onCheckedChange={(next) => {
          tick([name], next === true);
          if (isFal && next === true) setDetail(name);
        }}
        className="mt-0.5"
      />
      <label htmlFor={id} className={cn("flex min-w-0 flex-1 flex-col gap-0.5", disabled && "opacity-60")}>
        {workflow && <span className="font-medium text-[13px] leading-5">{t(workflow.labelKey)}</span>}
        <span className={cn("break-all leading-5", workflow ? "text-muted-foreground text-xs" : "text-[13px]")}>
          {title}
        </span>
        {title !== name && <span className="break-all text-muted-foreground text-xs">{name}</span>}
        <ModelInferenceSummary
          channel={channel}
          modelName={name}
          metadata={metadataOf(name)}
          capability={channel.models.find((model) => model.name === name)?.capability}
        />
      </label>
      {isFal && getFalProfile(name) && (
        <IconButton
          icon={Info}
          label={t("fal.catalog.details")}
          onClick={() => setDetail(name)}
          className="text-muted-foreground"
        />
      )}
    </li>
  );
}
