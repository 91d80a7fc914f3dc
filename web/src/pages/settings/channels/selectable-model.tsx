/*
 * Draws one row of the model list: check box, names, a summary of how the model is called and, for
 * fal models with a profile, a details button. It keeps no choice of its own; ticks and detail
 * requests go up through the two callbacks, and the new state comes back as props.
 */
import { Info } from "lucide-react";
import { memo, useId } from "react";
import { isAutodlChannel } from "../../../generation/config/model-routes.ts";
import { getAutodlWorkflow } from "../../../lib/models/autodl/workflows.ts";
import { getFalProfile } from "../../../lib/models/fal/profiles.ts";
import type { Channel } from "../../../types/ai-config.ts";
import { Checkbox } from "../../../ui/controls/checkbox.tsx";
import { cn } from "../../../ui/controls/cn.ts";
import { IconButton } from "../../../ui/controls/icon-button.tsx";
import { useTranslation } from "../../../ui/i18n/runtime.ts";
import { ModelInferenceSummary } from "./model-inference-summary.tsx";

interface Props {
  name: string;
  channel: Channel;
  title?: string;
  metadata?: Record<string, unknown>;
  checked: boolean;
  available: boolean;
  /**
   * Both callbacks must keep their identity between renders, as must metadata, or memo finds
   * changed props and draws every row again.
   */
  onTick: (names: readonly string[], on: boolean) => void;
  onDetail: (name: string) => void;
}

/** One model with its check box. Lists hold hundreds: only the ones that change are drawn again. */
export const SelectableModel = memo(function SelectableModel(props: Props) {
  // Without a title the name takes its place, and the second line with the name is then left out,
  // as the two are equal.
  const { name, channel, title = name, metadata, checked, available, onTick, onDetail } = props;
  const { t } = useTranslation();
  const id = useId();
  const isFal = channel.provider === "fal";
  // A ticked model stays enabled even if it is unavailable, so that it can be unticked; after that
  // it can't be ticked again.
  const disabled = !checked && !available;
  const workflow = isAutodlChannel(channel) ? getAutodlWorkflow(name) : undefined;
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
          // Only an exact true counts as a tick. For fal, ticking also opens the details, while
          // unticking leaves the panel as it was.
          onTick([name], next === true);
          if (isFal && next === true) onDetail(name);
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
          metadata={metadata}
          capability={channel.models.find((model) => model.name === name)?.capability}
        />
      </label>
      {isFal && getFalProfile(name) && (
        <IconButton
          icon={Info}
          label={t("fal.catalog.details")}
          onClick={() => onDetail(name)}
          className="text-muted-foreground"
        />
      )}
    </li>
  );
});
