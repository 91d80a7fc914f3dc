/*
 * Draws one turn: the prompt, a line with the time taken, and the items that came of it. A turn
 * with both completedAt and a prompt is split by turnParts, its process going behind the time and
 * its outcome below; any other turn shows its items in full. Each item passes through ItemView,
 * which picks the view for its role and wraps it in AsWritten, so that a view that can't be drawn
 * gives way to the item's text.
 */
import { CircleAlert, CircleSlash } from "lucide-react";
import { memo } from "react";
import { assertNever } from "../../lib/assert-never.ts";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { turnParts } from "../transcript/turn-parts.ts";
import type { ErrorItem, PromptItem, Turn, TurnItem } from "../transcript/types.ts";
import { AsWritten } from "./as-written.tsx";
import { AttachmentStrip } from "./attachments.tsx";
import { CompactionCard } from "./compaction-card.tsx";
import { Disclosure } from "./disclosure.tsx";
import { elapsedText, useNow } from "./elapsed.ts";
import { failureText } from "./failure-text.ts";
import { MessageMarkdown } from "./message-markdown.tsx";
import { ReasoningRow } from "./reasoning-row.tsx";
import { ToolRow } from "./tool-row.tsx";

/** A prompt with what came of it. While the agent works on it everything is seen; then only the answer. */
export const TurnView = memo(function TurnView({ turn }: { turn: Turn }) {
  useTranslation();
  const { prompt, items, startedAt, completedAt } = turn;
  // 0 is a valid time, so the test is for undefined and not for a falsy value.
  const isOver = completedAt !== undefined;
  // Without a prompt there is no time line to open, so whatever was put into process would be out
  // of reach.
  const { process, outcome } = isOver && prompt ? turnParts(turn) : { process: [], outcome: items };
  return (
    <article className="flex flex-col gap-2">
      {prompt && <Prompt item={prompt} />}
      {prompt && startedAt !== undefined && (
        <div className="mt-1 border-border border-b pb-1 text-muted-foreground text-xs">
          {!isOver && <Ticking since={startedAt} />}
          {isOver && <Process text={elapsedText(completedAt - startedAt)} items={process} />}
        </div>
      )}
      <Items items={outcome} />
    </article>
  );
});

const Items = ({ items }: { items: readonly TurnItem[] }) =>
  items.map((item) => <ItemView key={item.id} item={item} />);

function Process({ text, items }: { text: string; items: readonly TurnItem[] }) {
  if (items.length === 0) return <div className="flex min-h-7 items-center">{text}</div>;
  return (
    <Disclosure summary={text} className="text-xs">
      {() => (
        <div className="flex flex-col gap-1 pt-1 pb-2">
          <Items items={items} />
        </div>
      )}
    </Disclosure>
  );
}

/**
 * On its own, so that the ticking of useNow redraws this line and not the items of the turn.
 */
const Ticking = ({ since }: { since: number }) => (
  <div className="flex min-h-7 items-center tabular-nums">{elapsedText(useNow() - since)}</div>
);

const Prompt = ({ item: { text, attachments } }: { item: PromptItem }) => (
  <div className="flex flex-col items-end gap-1.5 pl-[18%]">
    {text && (
      <div className="max-w-full select-text whitespace-pre-wrap rounded-2xl rounded-br-md bg-item-active px-3.5 py-2 text-[13.5px] leading-relaxed [overflow-wrap:anywhere]">
        {text}
      </div>
    )}
    <AttachmentStrip attachments={attachments} />
  </div>
);

/**
 * This is what AsWritten shows when the view fails, and a new text is what makes it try the view
 * again.
 */
const textOf = (item: TurnItem): string =>
  item.role === "tool" ? item.output : item.role === "compaction" ? item.summary : item.text;

/**
 * memo compares the item by reference, so a changed item has to come as a new object to be drawn
 * anew.
 */
const ItemView = memo(function ItemView({ item }: { item: TurnItem }) {
  return <AsWritten text={textOf(item)}>{drawItem(item)}</AsWritten>;
});

function drawItem(item: TurnItem) {
  switch (item.role) {
    case "assistant":
      return <MessageMarkdown text={item.text} />;
    case "reasoning":
      return <ReasoningRow item={item} />;
    case "tool":
      return <ToolRow item={item} />;
    case "error":
      return <Failure item={item} />;
    case "compaction":
      return <CompactionCard item={item} />;
    // A role added to TurnItem without a case here fails the type check.
    default:
      return assertNever(item);
  }
}

/**
 * An aborted turn shows a fixed sentence without the danger colour; the item's own text is then
 * not used.
 */
function Failure({ item: { text, aborted } }: { item: ErrorItem }) {
  const { t } = useTranslation();
  const Icon = aborted ? CircleSlash : CircleAlert;
  return (
    <div className="flex gap-2 py-0.5 text-muted-foreground">
      <Icon className={aborted ? "mt-1 size-3.5 shrink-0" : "mt-1 size-3.5 shrink-0 text-danger"} aria-hidden />
      <div className="min-w-0 flex-1">
        <MessageMarkdown text={aborted ? t("agent.message.stopped") : failureText(text)} />
      </div>
    </div>
  );
}
