import { useEffect, useState } from "react";
import { LoadingSpinner } from "../../ui/controls/loading-spinner.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import type { TurnItem } from "../transcript/types.ts";
import { activityOf } from "./tool-words.ts";

const PATIENCE = 30_000;

/** Says that the agent is at work, and after a while without news that this is no fault. */
export function ActivityRow({ last }: { last: TurnItem | undefined }) {
  const { t } = useTranslation();
  const [isSlow, setIsSlow] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: every change of the last item is news.
  useEffect(() => {
    setIsSlow(false);
    const timer = setTimeout(() => setIsSlow(true), PATIENCE);
    return () => clearTimeout(timer);
  }, [last]);
  const tool = last?.role === "tool" ? last : undefined;
  const isWaiting = tool?.toolName === "wait" && tool.status === "running";
  return (
    <div role="status" className="flex flex-col gap-1 text-[13px] text-muted-foreground">
      <span className="flex items-center gap-2">
        <LoadingSpinner className="size-3.5" />
        <span className="shimmer truncate">{activityOf(tool)}</span>
      </span>
      {isSlow && !isWaiting && (
        <span className="pl-5.5 text-xs leading-relaxed">{t("agent.message.slowResponse")}</span>
      )}
    </div>
  );
}
