/*
 * Draws log entries as a filterable list that follows its own end. Entries are first merged into
 * rows, then filtered, and the sum of their counts is what tells that something new has come.
 * Scrolling updates whether the end is in sight and how much has been seen; from these two come
 * the decision to follow and the number on the button that leads back down. Unfolding a row
 * changes the height without new entries, so rows report back once their details are drawn.
 */
import { ArrowDown, CircleAlert, CircleCheck, Info, type LucideIcon, TriangleAlert } from "lucide-react";
import { type ReactNode, useLayoutEffect, useMemo, useRef, useState } from "react";
import { cn } from "../../ui/controls/cn.ts";
import { FOCUS_RING } from "../../ui/controls/focus.ts";
import { IconButton } from "../../ui/controls/icon-button.tsx";
import { SegmentedChoice } from "../../ui/controls/segmented-choice.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import type { AgentLogEntry } from "../state/conversation-store.ts";
import { countOf, groupRepeats, type LogLevel, type LogRow } from "./log-rows.ts";

type Filter = "all" | LogLevel;
/**
 * Pixels from the bottom that still count as being at the end, so a small nudge doesn't stop the
 * following.
 */
const NEAR_END = 48;

/** The log in rows. Its end stays in sight unless the user has scrolled up. */
export function LogList({ logs, actions }: { logs: readonly AgentLogEntry[]; actions: ReactNode }) {
  const { t } = useTranslation();
  const [filter, setFilter] = useState<Filter>("all");
  const rows = useMemo(() => groupRepeats(logs), [logs]);
  const shown = filter === "all" ? rows : rows.filter(({ level }) => level === filter);
  // Counts entries rather than rows: a repeat merged into the last row adds no row but still
  // raises the total, and so counts as news.
  const total = countOf(shown);

  const list = useRef<HTMLDivElement>(null);
  const [isAtEnd, setIsAtEnd] = useState(true);
  const [seen, setSeen] = useState(total);
  // With 10 seen and 13 in total the button offers 3 new ones. After a switch to a shorter list
  // the total may be below seen, hence the floor at 0.
  const news = Math.max(0, total - seen);
  // Without a behaviour the jump is immediate, which following needs; only the button scrolls
  // smoothly.
  const toEnd = (behavior?: "smooth") => list.current?.scrollTo({ top: list.current.scrollHeight, behavior });
  const onScroll = () => {
    // The zeros stand in while the element isn't mounted, which then counts as near the end.
    const { scrollHeight = 0, scrollTop = 0, clientHeight = 0 } = list.current ?? {};
    const isNear = scrollHeight - scrollTop - clientHeight <= NEAR_END;
    setIsAtEnd(isNear);
    // Reaching the end marks everything as seen; further up, seen stays where it was and the
    // difference grows.
    if (isNear) setSeen(total);
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: another filter is another list.
  useLayoutEffect(() => void toEnd(), [filter]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only news move the list.
  useLayoutEffect(() => {
    // Someone reading further up isn't moved by additions. A total that has fallen below seen
    // means the list was cleared or narrowed, so the old position is worth nothing and the end is
    // shown again.
    if (!isAtEnd && total >= seen) return;
    toEnd();
    // Goes along with the jump, or entries that were followed would later be counted as new.
    setSeen(total);
  }, [total]);

  const latest = t("agent.logs.latest");
  return (
    <>
      <div className="flex flex-wrap items-center justify-between gap-1">
        <SegmentedChoice
          value={filter}
          onChange={setFilter}
          className="[&>button]:px-2"
          options={[
            { value: "all", label: t("agent.logs.all", { count: countOf(rows) }) },
            { value: "error", label: t("agent.logs.errors", { count: countOf(rows, "error") }) },
            { value: "warning", label: t("agent.logs.warnings", { count: countOf(rows, "warning") }) },
            { value: "info", label: t("agent.logs.info", { count: countOf(rows, "info") }) },
          ]}
        />
        {actions}
      </div>
      <div className="relative min-h-0 flex-1 overflow-hidden rounded-lg border border-border bg-card">
        <div
          ref={list}
          role="log"
          aria-label={t("agent.logs.list")}
          onScroll={onScroll}
          className="size-full overflow-y-auto"
        >
          {shown.map((row) => (
            <Row key={row.id} row={row} onToggled={row === shown.at(-1) && isAtEnd ? toEnd : onScroll} />
          ))}
          {shown.length === 0 && (
            <p className="p-6 text-center text-muted-foreground text-xs">
              {t(rows.length > 0 ? "agent.logs.noFiltered" : "agent.logs.empty")}
            </p>
          )}
        </div>
        {!isAtEnd && (
          <IconButton
            icon={ArrowDown}
            label={news > 0 ? t("agent.logs.newLabel", { count: news }) : latest}
            title={news > 0 ? t("agent.logs.new", { count: news }) : latest}
            onClick={() => toEnd("smooth")}
            className="-translate-x-1/2 absolute bottom-3 left-1/2 rounded-full border border-border bg-popover shadow-menu hover:bg-popover"
          />
        )}
      </div>
    </>
  );
}

/**
 * Icon and colour for each level; success is no level of its own but a look for some info rows.
 */
const LOOKS: Record<LogLevel | "success", [LucideIcon, string]> = {
  error: [CircleAlert, "text-danger"],
  warning: [TriangleAlert, "text-warning"],
  info: [Info, "text-muted-foreground"],
  success: [CircleCheck, "text-success"],
};

/**
 * Keeps its own open state. The list keys rows by id, and a merged row keeps the id of its first
 * entry, so an unfolded row stays open while repeats arrive.
 */
function Row({ row, onToggled }: { row: LogRow; onToggled: () => void }) {
  const { t } = useTranslation();
  const [open, setOpen] = useState(false);
  // Success goes before the level, which is info whenever success is set.
  const [Icon, colour] = LOOKS[row.success ? "success" : row.level];
  return (
    <div className="border-border border-b last:border-b-0">
      <button
        type="button"
        aria-expanded={open}
        onClick={() => {
          // The callback run in the next frame is the one from before the click, so whether the
          // list was at its end is judged before the details push the end away. It is wrapped
          // because requestAnimationFrame would otherwise hand its timestamp to toEnd as the
          // behaviour.
          setOpen(!open);
          // Its details are drawn by then.
          requestAnimationFrame(() => onToggled());
        }}
        className={cn("flex w-full gap-2 px-3 py-1.5 text-left hover:bg-item-hover", FOCUS_RING)}
      >
        <Icon className={cn("mt-0.75 size-3.5 shrink-0", colour)} aria-hidden />
        <span className="min-w-0 flex-1">
          <span className="flex flex-wrap items-baseline gap-x-2">
            <span className="break-words">{row.title}</span>
            {row.count > 1 && (
              <span className="text-muted-foreground text-xs">{t("agent.logs.repeated", { count: row.count })}</span>
            )}
            <time className="ml-auto font-mono text-[11px] text-muted-foreground">{row.time}</time>
          </span>
          {row.text !== row.title && (
            <span className="line-clamp-2 break-words text-muted-foreground text-xs">{row.text}</span>
          )}
        </span>
      </button>
      {open && (
        <div className="px-3 pb-2.5">
          <h4 className="pb-1 text-muted-foreground text-xs">{t("agent.logs.details")}</h4>
          <pre className="max-h-60 select-text overflow-auto whitespace-pre-wrap break-words rounded-md bg-item-hover p-2 font-mono text-[11.5px] leading-relaxed">
            {row.detail}
          </pre>
        </div>
      )}
    </div>
  );
}
