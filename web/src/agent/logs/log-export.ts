/*
 * Turns log entries and a snapshot of the connection into something to paste elsewhere, either as
 * lines for a reader or as JSON. Both forms take their context from the caller and read no store
 * themselves.
 */
import { translate } from "../../ui/i18n/runtime.ts";
import type { AgentLogEntry } from "../state/conversation-store.ts";

/** What was going on when the log was copied. */
export interface LogContext {
  endpoint: string;
  connected: boolean;
  enabled: boolean;
  activity: string;
  waiting: boolean;
  sending: boolean;
  messages: number;
}

/**
 * Being connected wins; enabled only tells "connecting" from "disabled" while there is no
 * connection.
 */
export const connectionText = ({ connected, enabled }: LogContext): string =>
  translate(connected ? "agent.events.online" : enabled ? "agent.events.connecting" : "agent.events.disabled");

export function formatLogText(entries: readonly AgentLogEntry[], context: LogContext): string {
  const { endpoint, activity: status, messages } = context;
  // A text that merely repeats the title is left out: "t1 开始", but "t2 首字 · 12ms".
  const lines = entries.map(({ time, title, text }) => `${time} ${title}${text && text !== title ? ` · ${text}` : ""}`);
  return [
    translate("agent.events.diagnostics"),
    translate("agent.events.address", { endpoint }),
    translate("agent.events.connection", { connection: connectionText(context), status }),
    translate("agent.events.messageTool", { messages, tool: translate("agent.events.none") }),
    "",
    ...(lines.length > 0 ? lines : [translate("agent.events.noLogs")]),
  ].join("\n");
}

/**
 * The id is left out, and JSON.stringify drops raw where an entry has none.
 */
export const formatLogJson = (entries: readonly AgentLogEntry[], context: LogContext): string =>
  JSON.stringify({ context, logs: entries.map(({ time, title, text, raw }) => ({ time, title, text, raw })) }, null, 2);
