/*
 * Turns the status, title and time of a session into what the session list and the preview show.
 */
import { UNNAMED_SESSION } from "../../lib/agent/session.ts";
import type { AgentSessionStatus } from "../../lib/desktop/agent.ts";
import { type MessageKey, translate } from "../../ui/i18n/runtime.ts";
import { formatSyncTime } from "../../ui/shared/format.ts";

/**
 * Holds keys, not words, so that callers translate them while rendering. A status without an entry
 * fails to compile.
 */
export const SESSION_STATUS_LABELS: Record<AgentSessionStatus, MessageKey> = {
  idle: "agent.sessions.statusIdle",
  running: "agent.sessions.statusRunning",
  queued: "agent.sessions.statusQueued",
  waiting_approval: "agent.sessions.statusWaiting",
  waiting_input: "agent.sessions.statusWaitingInput",
  compacting: "agent.sessions.statusCompacting",
  interrupted: "agent.sessions.statusInterrupted",
  error: "agent.sessions.statusError",
};

export const sessionTitle = (title: string): string =>
  title && title !== UNNAMED_SESSION ? title : translate("agent.history.untitled");

/**
 * A time that is zero, negative or not finite gives an empty string, which callers filter out
 * before they join the details.
 */
export const sessionTime = (time: number, language: string): string =>
  Number.isFinite(time) && time > 0 ? formatSyncTime(time, language) : "";
