import { ArrowDown } from "lucide-react";
import { type ReactNode, useEffect } from "react";
import { useStickToBottom } from "use-stick-to-bottom";
import { IconButton } from "../../ui/controls/icon-button.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { useConversationStore } from "../state/conversation-store.ts";
import { ActivityRow } from "./activity-row.tsx";
import { Turns } from "./turns.tsx";

/**
 * The conversation in the panel, and below it what waits for the user. Its end stays in sight until he scrolls up, and is
 * there again when he sends a prompt.
 */
export function MessageList({ children }: { children?: ReactNode }) {
  const { t } = useTranslation();
  const transcript = useConversationStore((state) => state.transcript);
  const phase = useConversationStore((state) => state.phase);
  const { scrollRef, contentRef, isAtBottom, scrollToBottom, state } = useStickToBottom({
    initial: "instant",
    resize: "instant",
  });
  // The hook follows only what grows. A turn that ends is drawn anew, shorter, and the text box below takes room too.
  useEffect(() => {
    const follow = new ResizeObserver(() => state.isAtBottom && void scrollToBottom("instant"));
    for (const { current } of [scrollRef, contentRef]) if (current) follow.observe(current);
    return () => follow.disconnect();
  }, [scrollRef, contentRef, scrollToBottom, state]);
  // Who sends a prompt wants to see it, and what comes of it, wherever he has been reading.
  useEffect(() => {
    if (phase === "sending") void scrollToBottom("instant");
  }, [phase, scrollToBottom]);
  return (
    <div className="relative min-h-0 flex-1">
      <div ref={scrollRef} className="size-full overflow-y-auto overscroll-contain">
        <div ref={contentRef} className="flex flex-col gap-5 px-4 pt-2 pb-5">
          <Turns turns={transcript} />
          {children}
          {phase !== "idle" && !children && <ActivityRow last={transcript.at(-1)?.items.at(-1)} />}
        </div>
      </div>
      {!isAtBottom && (
        <IconButton
          icon={ArrowDown}
          label={t("agent.chat.latestMessages")}
          onClick={() => void scrollToBottom("smooth")}
          className="-translate-x-1/2 absolute bottom-3 left-1/2 rounded-full border border-border bg-popover text-muted-foreground shadow-menu hover:bg-popover hover:text-foreground"
        />
      )}
    </div>
  );
}
