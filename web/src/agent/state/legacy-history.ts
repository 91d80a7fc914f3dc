/*
 * Reads old conversations from localStorage and checks every value, since anything may be stored
 * there. Damaged parts are dropped or given defaults, and nothing is thrown while reading.
 */
import { fieldsOf, isSize, isText } from "../../lib/agent/plain.ts";
import { isValidSessionId } from "../../lib/agent/session.ts";
import type { LegacyAgentSession } from "../../lib/desktop/agent.ts";
import { randomId } from "../../lib/ids.ts";

const KEY = "lumavane:pi-agent-history";

/** The conversations of the time when the page kept them itself. */
export function readLegacyHistory(): LegacyAgentSession[] {
  try {
    // A missing key is parsed as null and ends up as an empty list.
    const stored = fieldsOf(JSON.parse(localStorage.getItem(KEY) ?? "null"));
    const sessions = fieldsOf(stored?.state)?.sessions;
    return Array.isArray(sessions) ? sessions.flatMap(readSession) : [];
  } catch {
    return [];
  }
}

/** Only for what the host has taken over. */
export const forgetLegacyHistory = (): void => localStorage.removeItem(KEY);

/**
 * Returns a list so that flatMap can drop an unusable session.
 */
function readSession(raw: unknown): LegacyAgentSession[] {
  const session = fieldsOf(raw);
  if (!session || !Array.isArray(session.messages)) return [];
  const updatedAt = isSize(session.updatedAt) ? session.updatedAt : Date.now();
  // Never later than the last update: created 200 with updated 100 gives 100.
  const createdAt = isSize(session.createdAt) ? Math.min(session.createdAt, updatedAt) : updatedAt;
  const messages = session.messages.flatMap((message) => {
    const { role, text } = fieldsOf(message) ?? {};
    // Other roles and messages without text are left out.
    return (role === "user" || role === "assistant") && isText(text) ? [{ role, text }] : [];
  });
  return [
    {
      id: isValidSessionId(session.id) ? session.id : `legacy-${randomId(12).replace(/[^a-z0-9]/gi, "0")}`,
      scope: isText(session.scope) ? session.scope : "default",
      title: isText(session.title) ? session.title : "",
      createdAt,
      updatedAt,
      messages,
    },
  ];
}
