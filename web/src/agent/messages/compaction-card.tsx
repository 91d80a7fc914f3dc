/*
 * Draws one card for a compaction of the conversation: its state, the tokens saved, the summary or
 * error text, and on demand the messages the summary replaced. The function that reads those
 * messages comes through a context, so the card doesn't depend on where they are kept; without a
 * provider it gets an empty list. A hook holds the state of the part that opens. It reads at the
 * first opening, keeps what arrived for later openings, and drops an answer that a newer click has
 * overtaken.
 */
import { ChevronDown, FoldVertical } from "lucide-react";
import { createContext, useContext, useEffect, useRef, useState } from "react";
import type { AgentSessionEntry } from "../../lib/desktop/agent.ts";
import { messageOf } from "../../lib/message-of.ts";
import { Button } from "../../ui/controls/button.tsx";
import { cn } from "../../ui/controls/cn.ts";
import { LoadingSpinner } from "../../ui/controls/loading-spinner.tsx";
import { Tag } from "../../ui/controls/tag.tsx";
import { type MessageKey, useTranslation } from "../../ui/i18n/runtime.ts";
import type { CompactionItem } from "../transcript/types.ts";
import { entryAuthor, entryText } from "./compaction-entries.ts";

/**
 * The id may be undefined, since the card passes on an item's entry id as it is. A rejected
 * promise ends up as a message in the opened part of the card.
 */
export type ReadEntries = (summaryId?: string) => Promise<AgentSessionEntry[]>;
/** Reads the messages that a summary of the conversation stands for. */
export const EntriesContext = createContext<ReadEntries>(async () => []);

/**
 * Used for completed items only. As a record over the whole union, it stops compiling when a
 * reason is added without a text.
 */
const REASONS: Record<CompactionItem["reason"], MessageKey> = {
  threshold: "agent.compaction.reasonThreshold",
  overflow: "agent.compaction.reasonOverflow",
  manual: "agent.compaction.reasonManual",
};
/**
 * Any status but `completed` becomes the end of the text key itself: `running` gives
 * `agent.compaction.running`. A new status therefore needs a text of the same name.
 */
const stateOf = ({ status, reason }: CompactionItem): MessageKey =>
  status === "completed" ? REASONS[reason] : `agent.compaction.${status}`;

/** Says that a summary has taken the place of the older conversation, which can still be read here. */
export function CompactionCard({ item }: { item: CompactionItem }) {
  const { t, language } = useTranslation();
  const original = useOriginal(item.entryId);
  const { status, summary, tokensBefore, tokensAfter = 0, error } = item;
  // With 12000 tokens before and 3000 after, 9000 are shown as saved. A summary longer than what
  // it replaced gives 0 instead of a negative number, and the label is then left out.
  const saved = Math.max(0, tokensBefore - tokensAfter);
  return (
    <section className="my-1 rounded-xl border border-border bg-card text-[13px]">
      <header className="flex flex-wrap items-center gap-x-2 gap-y-1 px-3 py-2">
        <FoldVertical className="size-3.5 shrink-0 text-muted-foreground" aria-hidden />
        <span className="font-medium">{t("agent.compaction.title")}</span>
        <span className={cn("text-muted-foreground text-xs", status === "running" && "shimmer")}>
          {t(stateOf(item))}
        </span>
        {status === "completed" && <Tag>{t("agent.compaction.included")}</Tag>}
        {saved > 0 && (
          <span className="text-muted-foreground text-xs tabular-nums">
            {t("agent.compaction.tokensSaved", { count: saved.toLocaleString(language) })}
          </span>
        )}
        {status === "completed" && (
          <Button
            variant="ghost"
            size="sm"
            aria-expanded={original.open}
            onClick={original.toggle}
            className="-mr-1.5 ml-auto text-muted-foreground text-xs"
          >
            {t(original.open ? "agent.compaction.hideOriginal" : "agent.compaction.viewOriginal")}
            {original.loading ? (
              <LoadingSpinner className="size-3.5" />
            ) : (
              <ChevronDown className={cn("size-3.5 transition-transform", original.open && "rotate-180")} aria-hidden />
            )}
          </Button>
        )}
      </header>
      {(summary || error) && (
        <div className="select-text whitespace-pre-wrap border-border border-t px-3 py-2.5 text-muted-foreground text-xs leading-relaxed [overflow-wrap:anywhere]">
          <p className="max-h-45 overflow-y-auto">{summary}</p>
          {error && <p>{error}</p>}
        </div>
      )}
      {original.open && (
        <div className="flex max-h-100 select-text flex-col gap-3 overflow-y-auto border-border border-t px-3 py-2.5 text-xs leading-relaxed">
          {original.error && (
            <p className="text-danger">{t("agent.compaction.readFailed", { message: original.error })}</p>
          )}
          {original.loading && <p className="text-muted-foreground">{t("agent.compaction.loading")}</p>}
          {original.entries?.map((entry) => (
            <div key={entry.id}>
              <h4 className="text-[11px] text-muted-foreground">{entryAuthor(entry)}</h4>
              <p className="whitespace-pre-wrap [overflow-wrap:anywhere]">{entryText(entry)}</p>
            </div>
          ))}
        </div>
      )}
    </section>
  );
}

function useOriginal(summaryId: string | undefined) {
  const read = useContext(EntriesContext);
  const [open, setOpen] = useState(false);
  const [state, setState] = useState<{ loading?: boolean; error?: string; entries?: AgentSessionEntry[] }>({});
  // Number of the latest click. It is a ref because a read that is still waiting must see the
  // present number, not the one from the drawing in which it began.
  const newest = useRef(0);
  // Once the card is gone, no waiting read holds the number -1, so its late answer is ignored.
  useEffect(
    () => () => {
      newest.current = -1;
    },
    [],
  );

  const toggle = async () => {
    newest.current += 1;
    const request = newest.current;
    setOpen(!open);
    // Closing drops `loading` and `error` but keeps the entries. After a failure the next opening
    // therefore reads again, while after a success it shows what is there.
    if (open) setState(({ entries }) => ({ entries }));
    // An empty list counts as read too, since an empty array is truthy.
    if (open || state.entries) return;
    setState({ loading: true });
    // Both outcomes become a plain state object, so a rejection doesn't escape from the click.
    // Opening, closing and opening again makes clicks 1, 2 and 3: the answer to click 1 is
    // dropped, that to click 3 is shown.
    const result = await read(summaryId).then(
      (entries) => ({ entries }),
      (failure) => ({ error: messageOf(failure) }),
    );
    // Closed meanwhile, or asked for again.
    if (newest.current === request) setState(result);
  };
  return { open, ...state, toggle: () => void toggle() };
}
