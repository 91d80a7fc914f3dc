import { sessionStatusFromAgentEvent } from "../lib/agent/envelope.ts";
import { fieldsOf, isText } from "../lib/agent/plain.ts";
import { parseApprovalPayload, parseUserInputPayload } from "../lib/agent/requests.ts";
import { isUnfinished } from "../lib/agent/session.ts";
import type { AgentSessionEnvelope } from "../lib/desktop/agent.ts";
import type { AgentBridge } from "../lib/desktop/types.ts";
import { type PendingRequests, useAgentSessionsStore } from "./state/sessions-store.ts";

// The page loads this file at once: the agent works on whatever page the user is.

export interface AgentListenerOptions {
  agent: Pick<AgentBridge, "onSessionEvent" | "listSessions">;
  /** Takes what the agent asks of a canvas. */
  routeOps?(envelope: AgentSessionEnvelope): void;
  /** Told when the states of all sessions are known. */
  onListed?(): void;
}

/** Follows the states of all sessions for as long as the page lives, whether a panel shows them or not. */
export function followAgentSessions({ agent, routeOps, onListed }: AgentListenerOptions): () => void {
  const sessions = useAgentSessionsStore.getState;
  let isListing = false;
  const list = async () => {
    if (isListing) return;
    isListing = true;
    const listed = await agent.listSessions().catch(() => undefined);
    isListing = false;
    if (!listed) return;
    sessions().setListed(listed);
    onListed?.();
  };

  // After a reload something may be at work already. Nothing else needs the list before a canvas is opened.
  const later = setTimeout(() => void list(), 3000);
  const unsubscribe = agent.onSessionEvent((envelope) => {
    const { sessionId, kind, payload } = envelope;
    if (kind === "ops" || kind === "attachment_import") {
      routeOps?.(envelope);
      return;
    }
    const event = fieldsOf(payload) ?? {};
    if (isText(event.replacedSessionId)) sessions().rename(event.replacedSessionId, sessionId);
    else if (event.type === "session_info_changed" && isText(event.name)) sessions().setTitle(sessionId, event.name);
    if (kind === "approval_request") followApproval(sessionId, payload);
    if (kind === "user_input") followQuestion(sessionId, payload);
    const status = sessionStatusFromAgentEvent(kind, event.type, payload);
    if (!status) return;
    if (sessions().sessions.some((session) => session.sessionId === sessionId)) sessions().setStatus(sessionId, status);
    // One that the user has just closed tells of its end too, and would come back with the list.
    else if (isUnfinished(status)) void list();
  });
  return () => {
    clearTimeout(later);
    unsubscribe();
  };
}

function followApproval(sessionId: string, payload: unknown): void {
  const { addRequest, setStatus } = useAgentSessionsStore.getState();
  const message = parseApprovalPayload(payload);
  if (message?.type === "resolved") endRequest(sessionId, "approvals", message.requestId);
  if (message?.type !== "request") return;
  addRequest(sessionId, "approvals", { ...message.approval, requestId: message.requestId });
  setStatus(sessionId, "waiting_approval");
}

function followQuestion(sessionId: string, payload: unknown): void {
  const { addRequest, setStatus } = useAgentSessionsStore.getState();
  const message = parseUserInputPayload(payload);
  if (message?.type === "resolved") endRequest(sessionId, "questions", message.requestId);
  if (message?.type !== "request") return;
  addRequest(sessionId, "questions", message.request);
  setStatus(sessionId, "waiting_input");
}

/** The session goes on, unless it waits for something else too. */
function endRequest(sessionId: string, kind: keyof PendingRequests, requestId: string): void {
  useAgentSessionsStore.getState().endRequest(sessionId, kind, requestId);
  const { pending, sessions, setStatus } = useAgentSessionsStore.getState();
  const { approvals = [], questions = [] } = pending[sessionId] ?? {};
  const status = sessions.find((session) => session.sessionId === sessionId)?.status;
  if (status !== "waiting_approval" && status !== "waiting_input") return;
  setStatus(sessionId, approvals.length > 0 ? "waiting_approval" : questions.length > 0 ? "waiting_input" : "running");
}
