/*
 * Reads the entries of a session, builds a transcript from them and shows it below a header with
 * the way back and a button to continue. The header needs only the summary, so it is there while
 * the entries are still being read. The context lets what is shown inside the turns ask for the
 * entries behind a summary, through the same readEntries and for the same session.
 */
import { ChevronLeft } from "lucide-react";
import { useEffect, useState } from "react";
import type { AgentSessionSummary } from "../../lib/desktop/agent.ts";
import { messageOf } from "../../lib/message-of.ts";
import { Button } from "../../ui/controls/button.tsx";
import { IconButton } from "../../ui/controls/icon-button.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import type { AgentController } from "../controller/contract.ts";
import { EntriesContext } from "../messages/compaction-card.tsx";
import { Turns } from "../messages/turns.tsx";
import { buildTranscript } from "../transcript/from-entries.ts";
import type { Transcript } from "../transcript/types.ts";
import { SESSION_STATUS_LABELS, sessionTime, sessionTitle } from "./session-labels.ts";

/** A look into a conversation without opening it. */
export function SessionPreview({
  session,
  readEntries,
  onBack,
  onContinue,
}: {
  session: AgentSessionSummary;
  /**
   * The effect depends on this function, so it should keep its identity between renders: a new one
   * makes the entries be read again.
   */
  readEntries: AgentController["readEntries"];
  onBack: () => void;
  onContinue: () => void;
}) {
  const { t, language } = useTranslation();
  // An unfinished operation counts as running when the transcript is built. The effect depends on
  // it too, so the entries are read anew when it changes.
  const { sessionId, title, status, updatedAt, hasUnfinishedOperation: running } = session;
  // Empty until the first read settles, which shows the loading text. After that it holds either a
  // transcript or an error, since each call replaces the whole object.
  const [loaded, setLoaded] = useState<{ transcript?: Transcript; error?: string }>({});
  useEffect(() => {
    // The cleanup clears this when the session changes or the preview closes, so that a late
    // answer can't replace that of a newer read.
    let isShown = true;
    readEntries(sessionId).then(
      (entries) => isShown && setLoaded({ transcript: buildTranscript(entries, { running }) }),
      (error) => isShown && setLoaded({ error: messageOf(error) }),
    );
    return () => {
      isShown = false;
    };
  }, [sessionId, running, readEntries]);
  return (
    <div className="flex min-h-0 flex-col">
      <header className="flex items-center gap-1.5 pb-2">
        <IconButton icon={ChevronLeft} label={t("agent.pi.back")} onClick={onBack} />
        <span className="min-w-0 flex-1">
          <span className="block truncate font-medium text-[13px]">{sessionTitle(title)}</span>
          <span className="block truncate text-muted-foreground text-xs">
            {[t(SESSION_STATUS_LABELS[status]), sessionTime(updatedAt, language)].filter(Boolean).join(" · ")}
          </span>
        </span>
        <Button size="sm" onClick={onContinue}>
          {t("agent.history.continue")}
        </Button>
      </header>
      <EntriesContext value={(summaryId) => readEntries(sessionId, summaryId)}>
        <div className="flex min-h-0 flex-col gap-5 overflow-y-auto border-border border-t px-1 pt-3 pb-1">
          {loaded.error && (
            <p className="text-danger text-xs">{t("agent.sessions.readFailed", { message: loaded.error })}</p>
          )}
          {!loaded.error && !loaded.transcript && (
            <p className="text-muted-foreground text-xs">{t("agent.sessions.loading")}</p>
          )}
          {loaded.transcript && <Turns turns={loaded.transcript} />}
        </div>
      </EntriesContext>
    </div>
  );
}
