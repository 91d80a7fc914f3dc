/*
 * Lists the sessions that belong to one canvas, with a hint and a button when there are none. The
 * sessions, the active one and the unreadable files come from the sessions store, and each part
 * subscribes to just what it shows. Presses change nothing here: they go to the callbacks of the
 * parent, together with the session of the row.
 */
import { MessageSquarePlus, MessagesSquare, Play, X } from "lucide-react";
import { useShallow } from "zustand/react/shallow";
import type { AgentSessionSummary } from "../../lib/desktop/agent.ts";
import { Button } from "../../ui/controls/button.tsx";
import { cn } from "../../ui/controls/cn.ts";
import { EmptyState } from "../../ui/controls/empty-state.tsx";
import { FOCUS_RING } from "../../ui/controls/focus.ts";
import { IconButton } from "../../ui/controls/icon-button.tsx";
import { InlineNotice } from "../../ui/controls/inline-notice.tsx";
import { Tag } from "../../ui/controls/tag.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { useAgentSessionsStore } from "../state/sessions-store.ts";
import { SESSION_STATUS_LABELS, sessionTime, sessionTitle } from "./session-labels.ts";

/**
 * Pressing the text of a row calls onOpen, its play button onContinue and its cross onClose. The
 * button for onNew appears only while the list is empty.
 */
export interface SessionListProps {
  canvasId: string;
  onOpen: (session: AgentSessionSummary) => void;
  onContinue: (session: AgentSessionSummary) => void;
  onClose: (session: AgentSessionSummary) => void;
  onNew: () => void;
}

/** The conversations of a canvas. */
export function SessionList({ canvasId, onNew, ...actions }: SessionListProps) {
  const { t } = useTranslation();
  // The filter makes a new array each time it runs. useShallow compares the elements instead, so
  // that a store update which leaves these sessions alone doesn't render the list again.
  const sessions = useAgentSessionsStore(
    useShallow((state) => state.sessions.filter(({ scope }) => scope.canvasId === canvasId)),
  );
  return (
    <>
      <Unreadable />
      {sessions.length === 0 ? (
        <EmptyState
          icon={MessagesSquare}
          title={t("agent.pi.historyEmpty")}
          description={t("agent.pi.historyHint")}
          action={
            <Button size="sm" variant="outline" className="mt-1" onClick={onNew}>
              <MessageSquarePlus aria-hidden />
              {t("agent.history.newThread")}
            </Button>
          }
        />
      ) : (
        <ul className="flex flex-col">
          {sessions.map((session) => (
            <Row key={session.sessionId} session={session} {...actions} />
          ))}
        </ul>
      )}
    </>
  );
}

/**
 * What couldn't be read isn't filtered by canvas, so the warning is the same whichever canvas the
 * list is for. It also appears above an empty list.
 */
function Unreadable() {
  const { t } = useTranslation();
  const unreadable = useAgentSessionsStore((state) => state.unreadable);
  if (unreadable.length === 0) return null;
  // The notice has room for the number and the first error only. The tooltip names every file with
  // its error, one on each line.
  return (
    <div title={unreadable.map(({ file, error }) => `${file}: ${error}`).join("\n")} className="px-1 pb-2">
      <InlineNotice kind="warning" className="text-xs">
        {t("agent.sessions.unreadable", { count: unreadable.length, message: unreadable[0]?.error ?? "" })}
      </InlineNotice>
    </div>
  );
}

function Row({
  session,
  onOpen,
  onContinue,
  onClose,
}: { session: AgentSessionSummary } & Pick<SessionListProps, "onOpen" | "onContinue" | "onClose">) {
  const { t, language } = useTranslation();
  // Selects a boolean rather than the active id, so that a change of the active session concerns
  // only the rows for which the answer differs.
  const isActive = useAgentSessionsStore((state) => state.activeSessionId === session.sessionId);
  const { title, status, hasUnfinishedOperation, updatedAt } = session;
  // The middle part is false without an unfinished operation, and the time may be empty. Both are
  // filtered out before joining, so an idle session without a valid time shows its status alone,
  // with no stray separator.
  const details = [
    t(SESSION_STATUS_LABELS[status]),
    hasUnfinishedOperation && t("agent.sessions.unfinished"),
    sessionTime(updatedAt, language),
  ];
  return (
    <li className="group flex items-center gap-0.5 rounded-lg pr-1 hover:bg-item-hover">
      <button
        type="button"
        onClick={() => onOpen(session)}
        className={cn("min-w-0 flex-1 rounded-lg px-2 py-1.5 text-left", FOCUS_RING)}
      >
        <span className="flex items-center gap-1.5 text-[13px]">
          <span className="truncate">{sessionTitle(title)}</span>
          {isActive && <Tag>{t("agent.history.current")}</Tag>}
        </span>
        <span className="block truncate text-muted-foreground text-xs">{details.filter(Boolean).join(" · ")}</span>
      </button>
      <IconButton
        icon={Play}
        label={t("agent.history.continue")}
        className="text-muted-foreground"
        onClick={() => onContinue(session)}
      />
      <IconButton
        icon={X}
        label={t("agent.sessions.close")}
        className="text-muted-foreground"
        onClick={() => onClose(session)}
      />
    </li>
  );
}
