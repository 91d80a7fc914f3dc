import {
  AGENT_ENVELOPE_KINDS,
  type AgentEnvelopeKind,
  type AgentSessionEnvelope,
  type AgentSessionStatus,
} from "../desktop/agent.ts";
import { fieldsOf } from "./plain.ts";
import { isValidSessionId } from "./session.ts";

const isEnvelopeKind = (value: unknown): value is AgentEnvelopeKind =>
  (AGENT_ENVELOPE_KINDS as readonly unknown[]).includes(value);

/** The payload is left to those who read it: its form follows the kind. */
export function parseSessionEnvelope(raw: unknown): AgentSessionEnvelope | undefined {
  const { sessionId, kind, payload } = fieldsOf(raw) ?? {};
  if (!isValidSessionId(sessionId) || !isEnvelopeKind(kind) || payload === undefined || payload === null) {
    return undefined;
  }
  return { sessionId, kind, payload };
}

/** Whether messages wait in a session's queue; nothing when the event can't be read. */
export function hasQueueItems(payload: unknown): boolean | undefined {
  const { followUp, steering } = fieldsOf(payload) ?? {};
  if (!Array.isArray(followUp) || !Array.isArray(steering)) return undefined;
  return followUp.length + steering.length > 0;
}

/** The status that an event gives its session. Without one the session keeps what it has. */
export function sessionStatusFromAgentEvent(
  kind: AgentEnvelopeKind,
  type: unknown,
  payload: unknown,
): AgentSessionStatus | undefined {
  if (kind === "error" || kind === "session_compact_failed") return "error";
  if (kind !== "agent") return undefined;
  switch (type) {
    case "agent_start":
    case "turn_start":
      return "running";
    case "compaction_start":
      return "compacting";
    case "compaction_end":
    case "agent_settled":
      return "idle";
    case "agent_end":
      return fieldsOf(payload)?.willRetry === true ? "running" : "idle";
    case "queue_update": {
      const waiting = hasQueueItems(payload);
      if (waiting === undefined) return undefined;
      return waiting ? "queued" : "idle";
    }
    default:
      return undefined;
  }
}
