/*
 * Shows the agent's log either as a list of rows or as raw JSON, with the state of the connection
 * above. Entries and activity come from the conversation store, the connection from the agent
 * model. The chosen mode decides both what is drawn and the format in which everything is copied,
 * and the same buttons serve both views.
 */
import { Copy, CopyX, Trash2 } from "lucide-react";
import { useMemo, useRef, useState } from "react";
import { cn } from "../../ui/controls/cn.ts";
import { IconButton } from "../../ui/controls/icon-button.tsx";
import { notify } from "../../ui/controls/notify.tsx";
import { SegmentedChoice } from "../../ui/controls/segmented-choice.tsx";
import { translate, useTranslation } from "../../ui/i18n/runtime.ts";
import { useAgentModel } from "../model-source/agent-model.ts";
import { useConversationStore } from "../state/conversation-store.ts";
import { connectionText, formatLogJson, formatLogText, type LogContext } from "./log-export.ts";
import { LogList } from "./log-list.tsx";
import { levelOf } from "./log-rows.ts";

/**
 * JSON mode also changes what a failed copy does, as only there is a text field to select from.
 */
type Mode = "diagnostics" | "json";

/**
 * Gathers the state that the strip shows and that goes into each copied log, so that both say the
 * same.
 */
function useLogContext(): LogContext {
  const { config } = useAgentModel();
  // Taken without a selector, so any change in the store draws the view again and keeps the
  // context current.
  const { phase, activity, transcript } = useConversationStore();
  // Connected means here that the agent model has a config. A message is a prompt or an item of a
  // turn: a turn with a prompt and three items counts as 4, one without a prompt as 3.
  return {
    endpoint: "pi-agent",
    connected: config !== undefined,
    enabled: true,
    activity: translate(activity),
    waiting: phase === "running",
    sending: phase === "sending",
    messages: transcript.reduce((sum, { prompt, items }) => sum + items.length + (prompt ? 1 : 0), 0),
  };
}

/** What happened to the agent in this conversation, for whoever looks for a fault. */
export function LogsView() {
  const { t } = useTranslation();
  const logs = useConversationStore((state) => state.logs);
  const context = useLogContext();
  const [mode, setMode] = useState<Mode>("diagnostics");
  // Null in diagnostics mode, where the text field isn't mounted.
  const field = useRef<HTMLTextAreaElement>(null);
  // The newest entry that is an error as a whole. Judging an entry may mean parsing its text, so
  // the search is repeated only when the logs change, not on every render.
  const latestError = useMemo(() => logs.findLast((entry) => levelOf(entry) === "error"), [logs]);
  // Doesn't reject when the clipboard refuses, so callers may drop the promise. The success
  // message is passed in, since copying everything and copying the last error report differently.
  const copy = async (text: string, done: string) => {
    try {
      await navigator.clipboard.writeText(text);
      notify("success", done);
    } catch {
      // In JSON mode the text is left selected for copying by hand, and the notice says so; in
      // diagnostics mode this does nothing and the notice only tells of the failure.
      field.current?.select();
      notify("warning", t(mode === "json" ? "agent.logs.selectedManual" : "agent.logs.copyFailed"));
    }
  };
  // The last error is copied as plain text in either mode, while copying everything follows the
  // mode. Clearing replaces the array in the store, so the list and both copy buttons work from
  // the empty log at once.
  const actions = (
    <div className="flex shrink-0 items-center">
      <IconButton
        icon={Copy}
        label={t("agent.logs.copyAll")}
        onClick={() =>
          void copy(
            mode === "json" ? formatLogJson(logs, context) : formatLogText(logs, context),
            t("agent.logs.copied"),
          )
        }
      />
      <IconButton
        icon={CopyX}
        label={t("agent.logs.copyLastError")}
        disabled={!latestError}
        onClick={() => latestError && void copy(formatLogText([latestError], context), t("agent.logs.lastErrorCopied"))}
      />
      <IconButton
        icon={Trash2}
        variant="danger"
        label={t("agent.logs.clear")}
        disabled={logs.length === 0}
        onClick={() => useConversationStore.setState({ logs: [] })}
      />
    </div>
  );
  // Only one of the two views is mounted, so going to JSON and back resets the list's filter, its
  // unfolded rows and its scroll position.
  return (
    <div className="flex min-h-0 flex-1 flex-col gap-2.5 px-4 pb-4 text-[13px]">
      <header className="flex items-center justify-between gap-2">
        <h2 className="font-medium text-sm">{t("agent.logs.title")}</h2>
        <SegmentedChoice
          value={mode}
          onChange={setMode}
          options={[
            { value: "diagnostics", label: t("agent.logs.diagnostics") },
            { value: "json", label: t("agent.logs.rawJson") },
          ]}
        />
      </header>
      <ConnectionStrip context={context} />
      {mode === "diagnostics" ? (
        <LogList logs={logs} actions={actions} />
      ) : (
        <>
          <div className="flex items-center justify-between gap-2 text-muted-foreground text-xs">
            {t("agent.logs.fullData", { count: logs.length })}
            {actions}
          </div>
          <textarea
            ref={field}
            readOnly
            aria-label={t("agent.logs.rawJson")}
            value={formatLogJson(logs, context)}
            onFocus={({ target }) => target.select()}
            className="min-h-0 flex-1 resize-none rounded-lg border border-border bg-card p-3 font-mono text-[11.5px] leading-relaxed outline-none focus-visible:border-ring"
          />
        </>
      )}
    </div>
  );
}

/**
 * Draws the context it is given and keeps no state. The dot knows just two colours, so
 * "connecting" and "disabled" look alike and only the words tell them apart.
 */
function ConnectionStrip({ context }: { context: LogContext }) {
  const { t } = useTranslation();
  return (
    <div className="flex flex-wrap items-center gap-x-2 gap-y-1 rounded-lg bg-item-hover px-3 py-1.5 text-muted-foreground text-xs">
      <span className={cn("size-1.5 rounded-full", context.connected ? "bg-success" : "bg-warning")} />
      <span className="text-foreground">{connectionText(context)}</span>
      <span>{context.activity}</span>
      <code className="text-[11px]">{context.endpoint}</code>
      <span className="ml-auto">{t("agent.logs.messages", { count: context.messages })}</span>
      <span>{t("agent.logs.noPendingTool")}</span>
    </div>
  );
}
