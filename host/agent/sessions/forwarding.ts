import type { AgentSession, AgentSessionEvent, SessionEntry } from "@earendil-works/pi-coding-agent";
import { fieldsOf, isText } from "#lib/agent/plain.ts";

/** Each piece of an answer brings the whole answer: more often than this nobody sees it, and it would block the way. */
const UPDATE_INTERVAL = 50;
/** The page reads and draws it anew each time. A long one needs its time, and the user his turn between. */
const CHARACTERS_PER_MS = 250;

/**
 * Hands on what happens in a session, with what the page doesn't use left out, and tells of each message and
 * summary once it is stored: the runtime itself reports only the entries of extensions.
 */
export function forwardEvents(session: AgentSession, push: (event: { type: string }) => void): () => void {
  let latest: object | undefined;
  let timer: NodeJS.Timeout | undefined;
  let nextAt = Number.NEGATIVE_INFINITY;
  const forget = () => {
    clearTimeout(timer);
    timer = undefined;
    latest = undefined;
  };
  const flush = () => {
    const message = latest;
    forget();
    nextAt = performance.now() + Math.max(UPDATE_INTERVAL, JSON.stringify(message).length / CHARACTERS_PER_MS);
    push({ type: "message_update", message } as { type: string });
  };
  const unsubscribe = session.subscribe((event) => {
    if (event.type === "message_update") {
      latest = event.message;
      const wait = nextAt - performance.now();
      if (wait <= 0) flush();
      else timer ??= setTimeout(flush, wait);
      return;
    }
    // It brings the whole answer itself.
    if (event.type === "message_end") forget();
    push(forPage(event));
    if (event.type !== "message_end" && event.type !== "compaction_end") return;
    // The runtime stores a message right after its listeners, and goes on only later.
    queueMicrotask(() => {
      const entry = session.sessionManager.getLeafEntry();
      if (entry && tellsOf(event, entry)) {
        push({ type: "entry_appended", entry: asShown(entry) } as { type: string });
      }
    });
  });
  return () => {
    unsubscribe();
    forget();
  };
}

function tellsOf(event: AgentSessionEvent, entry: SessionEntry): boolean {
  if (event.type === "message_end") return entry.type === "message" && entry.message === event.message;
  if (event.type !== "compaction_end") return false;
  return entry.type === "compaction" && entry.summary === event.result?.summary;
}

function forPage(event: AgentSessionEvent): { type: string } {
  const { type } = event;
  // A tool's result goes out when the tool ends and when it is stored, not with all that follows.
  if (type === "turn_end") return { type };
  if ((type === "message_start" || type === "message_end") && event.message.role === "toolResult") {
    return { type, message: { role: event.message.role } } as { type: string };
  }
  // Of a whole run only the last answer is read, for its token counts.
  if (type !== "agent_end") return asShown(event);
  const answer = event.messages.findLast((message) => message.role === "assistant");
  return { ...event, messages: answer ? [{ role: answer.role, usage: answer.usage }] : [] } as { type: string };
}

/** The same value with what the panel shows of it: without pictures, which the page has itself, and with short results. */
export function asShown<T>(value: T): T {
  if (Array.isArray(value)) return value.map(asShown) as T;
  const fields = fieldsOf(value);
  if (!fields || Object.getPrototypeOf(fields) !== Object.prototype) return value;
  if (fields.type === "image" && isText(fields.data) && isText(fields.mimeType)) return { ...fields, data: "" } as T;
  const isResult = Array.isArray(fields.content) && (fields.role === "toolResult" || "details" in fields);
  const shown = Object.entries(isResult ? shortResult(fields) : fields);
  return Object.fromEntries(shown.map(([name, field]) => [name, asShown(field)])) as T;
}

/** A conversation may hold hundreds of looks at a large canvas, with megabytes each. */
const LONGEST_RESULT = 30_000;

function shortResult({ details: _, content, ...fields }: Record<string, unknown>): object {
  const shorten = (part: unknown) => {
    const { text } = fieldsOf(part) ?? {};
    const isLong = isText(text) && text.length > LONGEST_RESULT;
    return isLong ? { ...fieldsOf(part), text: `${text.slice(0, LONGEST_RESULT)}…` } : part;
  };
  return { ...fields, content: (content as unknown[]).map(shorten) };
}
