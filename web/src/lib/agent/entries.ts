import type { AgentSessionEntry } from "../desktop/agent.ts";
import { fieldsOf, isFilledText, isText } from "./plain.ts";

/** The project files sent with the next user message of a session. */
export const ATTACHMENTS_ENTRY = "lumavane.attachments";

/** What a message says: its text, or its text blocks without anything between them. */
export function messageText(content: unknown): string {
  if (isText(content)) return content;
  if (!Array.isArray(content)) return "";
  return content
    .map(fieldsOf)
    .map((block) => (block?.type === "text" && isText(block.text) ? block.text : ""))
    .join("");
}

/** An entry of a session file as the page gets it, from an opened session or from the event "entry_appended". */
export function toSessionEntry(raw: unknown): AgentSessionEntry | undefined {
  const entry = fieldsOf(raw);
  if (!entry || !isFilledText(entry.id) || !isText(entry.type)) return undefined;
  const { id, type, timestamp } = entry;
  const parentId = isText(entry.parentId) ? entry.parentId : null;
  return {
    id,
    parentId,
    type,
    raw,
    ...(type === "message" ? messageFields(entry.message) : {}),
    ...(type === "compaction" ? compactionFields(entry) : {}),
    ...(isFilledText(timestamp) ? { timestamp } : {}),
  };
}

function messageFields(raw: unknown): Pick<AgentSessionEntry, "role" | "text"> {
  const { role, content } = fieldsOf(raw) ?? {};
  if (!isText(role)) return {};
  const text = role === "user" || role === "assistant" ? messageText(content) : "";
  return { role, ...(text ? { text } : {}) };
}

function compactionFields({
  summary,
  firstKeptEntryId,
  tokensBefore,
}: Record<string, unknown>): Pick<AgentSessionEntry, "compaction"> {
  if (!isText(summary) || !isText(firstKeptEntryId) || typeof tokensBefore !== "number") return {};
  return { compaction: { summary, firstKeptEntryId, tokensBefore } };
}
