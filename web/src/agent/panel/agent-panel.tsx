/*
 * Puts together the agent's panel for one canvas: a header over either the logs or the
 * conversation with its composer. AgentPanel creates one controller and one composer ref and hands
 * them down, so that header, request cards and composer act on the same conversation. What is
 * shown comes from the sessions and conversation stores, not through props.
 */
import { Sparkles, X } from "lucide-react";
import { useCallback, useRef, useState } from "react";
import { cn } from "../../ui/controls/cn.ts";
import { EmptyState } from "../../ui/controls/empty-state.tsx";
import { IconButton } from "../../ui/controls/icon-button.tsx";
import { InlineNotice } from "../../ui/controls/inline-notice.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import type { AgentComposerHandle } from "../composer/agent-composer.tsx";
import { useAgentController } from "../controller/use-agent-controller.ts";
import { LogsView } from "../logs/logs-view.tsx";
import { EntriesContext } from "../messages/compaction-card.tsx";
import { failureText } from "../messages/failure-text.ts";
import { MessageList } from "../messages/message-list.tsx";
import { TokenUsageRow } from "../messages/token-usage-row.tsx";
import { PendingCards } from "../requests/pending-cards.tsx";
import { SkillCreatorWatcher } from "../skills/skill-creator-watcher.tsx";
import { useConversationStore } from "../state/conversation-store.ts";
import { activeRequests, useAgentSessionsStore } from "../state/sessions-store.ts";
import { PanelComposer, type PanelComposerProps } from "./panel-composer.tsx";
import { PanelHeader } from "./panel-header.tsx";

/** The conversation with the agent of a canvas. */
export function AgentPanel({ canvasId }: { canvasId: string }) {
  const controller = useAgentController(canvasId);
  const [isGrabbed, setIsGrabbed] = useState(false);
  // The logs take the conversation's place, so switching to them unmounts the message list and the
  // composer. The header and SkillCreatorWatcher stay mounted.
  const [showsLogs, setShowsLogs] = useState(false);
  // Held up here because the header needs it after a new session and the cards after an answer. It
  // is null while the logs are shown, hence the optional calls.
  const composer = useRef<AgentComposerHandle>(null);
  return (
    <section
      className={cn(
        "flex size-full flex-col overflow-hidden border-border bg-background transition-[scale,border-radius,box-shadow] duration-[180ms]",
        isGrabbed && "scale-98 rounded-xl border shadow-overlay",
      )}
    >
      <PanelHeader
        canvasId={canvasId}
        controller={controller}
        showsLogs={showsLogs}
        onToggleLogs={() => setShowsLogs(!showsLogs)}
        onGrab={setIsGrabbed}
        onNewSession={() => composer.current?.focus()}
      />
      <SkillCreatorWatcher canvasId={canvasId} />
      {showsLogs ? <LogsView /> : <Conversation canvasId={canvasId} controller={controller} composer={composer} />}
    </section>
  );
}

function Conversation({ canvasId, controller, composer }: PanelComposerProps) {
  const { t } = useTranslation();
  const sessionId = useAgentSessionsStore((state) => state.activeSessionId);
  const requests = useAgentSessionsStore(activeRequests);
  // The selector gives a boolean, so text streaming into the transcript doesn't render this
  // component again through it. A run that has begun counts as not empty even before its first
  // entry.
  const isEmpty = useConversationStore((state) => state.transcript.length === 0 && state.phase === "idle");
  const tokenUsage = useConversationStore((state) => state.tokenUsage);
  const { readEntries } = controller;
  // Handed to the messages below through EntriesContext. Without a session it resolves to an empty
  // list, so readers need no case of their own; its identity changes with the session, which lets
  // them notice the switch.
  const read = useCallback(
    (summaryId?: string) => (sessionId ? readEntries(sessionId, summaryId) : Promise.resolve([])),
    [sessionId, readEntries],
  );
  // Open requests rule out the empty state, because their cards are drawn inside MessageList. The
  // list is keyed by session, so another session starts with a fresh one and no leftover local
  // state.
  const isAsked = requests.approvals.length + requests.questions.length > 0;
  return (
    <EntriesContext value={read}>
      <Failure />
      {isEmpty && !isAsked ? (
        <EmptyState
          icon={Sparkles}
          description={t("composer.subtitle")}
          className="flex-1 px-8 [animation:fade-in_0.3s_0.4s_both]"
        />
      ) : (
        <MessageList key={sessionId}>
          {isAsked && (
            <PendingCards requests={requests} controller={controller} onAnswered={() => composer.current?.focus()} />
          )}
        </MessageList>
      )}
      {tokenUsage && <TokenUsageRow usage={tokenUsage} />}
      <PanelComposer canvasId={canvasId} controller={controller} composer={composer} />
    </EntriesContext>
  );
}

/**
 * An empty string stands for no error, and closing the notice writes just that back to the store.
 * The notice therefore stays away until something sets an error again.
 */
function Failure() {
  const { t } = useTranslation();
  const error = useConversationStore((state) => state.error);
  if (!error) return null;
  return (
    <InlineNotice kind="error" className="relative mx-3 mb-2 shrink-0 pr-9">
      {failureText(error)}
      <IconButton
        icon={X}
        size="sm"
        label={t("common.close")}
        className="absolute top-1.5 right-1.5"
        onClick={() => useConversationStore.setState({ error: "" })}
      />
    </InlineNotice>
  );
}
