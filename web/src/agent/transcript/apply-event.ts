/*
 * Folds the events of a running agent into the transcript, returning a new one instead of changing
 * the old. Most events alter the last turn; a user message may open a new one. A message is first
 * written live and later confirmed by an entry_appended event that carries its stored id. Prompts
 * and compactions can thus be announced twice, and the helpers below match the second announcement
 * to what is already shown.
 */
import { messageText, toSessionEntry } from "../../lib/agent/entries.ts";
import { fieldsOf, isFilledText, isText } from "../../lib/agent/plain.ts";
import { typedPrompt } from "../../lib/agent/prompt-lists.ts";
import type { AgentSessionEntry } from "../../lib/desktop/agent.ts";
import { addMessage, compactionReason, promptItem } from "./from-entries.ts";
import { answerItems, readableText } from "./message-items.ts";
import { addItem, changeLast, changeTool, transcriptChanges, writeMessage } from "./turns.ts";
import type { CompactionItem, Transcript, Turn } from "./types.ts";

type Fields = Record<string, unknown>;

/** What an event of the running agent changes. The same transcript when it changes nothing. */
export function applyAgentEvent(transcript: Transcript, event: Fields, now: number): Transcript {
  const message = fieldsOf(event.message);
  switch (event.type) {
    case "message_start":
      if (message?.role === "user") return awaitPrompt(transcript, messageText(message.content), now);
      if (message?.role !== "assistant") return transcript;
      // The turn is at work again, so its completion time goes. Writing starts behind the items
      // present: with three items, from is 3.
      return changeLast(transcript, ({ completedAt: _, ...turn }) =>
        write({ ...turn, writing: { from: turn.items.length, count: 0 } }, message, true),
      );
    case "message_update":
    case "message_end":
      if (message?.role !== "assistant") return transcript;
      // An update leaves the message running; message_end writes it a last time as finished.
      return changeLast(transcript, (turn) => write(turn, message, event.type === "message_update"));
    case "entry_appended": {
      const entry = toSessionEntry(event.entry);
      // Adds just the entry id; the card's other values come from compaction_end.
      if (entry?.type === "compaction") return endCompaction(transcript, { entryId: entry.id });
      if (entry?.type !== "message") return transcript;
      return entry.role === "user"
        ? keepPrompt(transcript, entry, now)
        : changeLast(transcript, (turn) => addMessage(turn, entry));
    }
    case "tool_execution_start":
    case "tool_execution_update":
    case "tool_execution_end":
      return changeLast(transcript, (turn) => followTool(turn, event));
    case "compaction_start":
      return changeLast(transcript, (turn) =>
        addItem(turn, {
          role: "compaction",
          id: `${turn.id}:${turn.items.length}:compaction`,
          status: "running",
          reason: compactionReason(event.reason),
          summary: "",
          tokensBefore: 0,
        }),
      );
    case "compaction_end":
      return endCompaction(transcript, compactionResult(event));
    default:
      return transcript;
  }
}

/** Shows a failed compaction on its card; without a card it is a failure like any other. */
export function failCompaction(transcript: Transcript, error: string): Transcript {
  // Looks in the last turn only, as an earlier card belongs to work that is over.
  const turn = transcript.at(-1);
  const card = turn?.items.findLast((item) => item.role === "compaction");
  if (!card) return transcriptChanges.addError(transcript, error);
  // The card may have got its error or its abort from compaction_end already; that first account
  // is kept.
  return card.error || card.status === "aborted" ? transcript : endCompaction(transcript, { status: "failed", error });
}

/**
 * Without a message_start the message goes behind the present items. The id prefix comes from
 * where the message began, not from the current number of items, which grows during writing.
 */
function write(turn: Turn, message: Fields, running: boolean): Turn {
  const place = turn.writing ?? { from: turn.items.length, count: 0 };
  return writeMessage(turn, place, answerItems(message, `${turn.id}:${place.from}`, { running }));
}

/** The prompt that was just sent stands there already; one that came another way opens its turn. */
function awaitPrompt(transcript: Transcript, text: string, now: number): Transcript {
  // A prompt without an entryId is still waiting for its stored entry, so this event is its echo.
  // Once it has one, the next user message is a new prompt.
  const prompt = transcript.at(-1)?.prompt;
  if (prompt && !prompt.entryId) return transcript;
  return transcriptChanges.openTurn(transcript, { text: typedPrompt(text), attachments: [] }, now);
}

/**
 * Goes through awaitPrompt first, so a stored prompt that was never announced still gets its turn.
 * The prompt on screen is kept with its attachments and gains the entry id, which ends the
 * waiting.
 */
function keepPrompt(transcript: Transcript, entry: AgentSessionEntry, now: number): Transcript {
  const stored = promptItem(entry, []);
  return changeLast(awaitPrompt(transcript, stored.text, now), (turn) => ({
    ...turn,
    prompt: { ...(turn.prompt ?? stored), entryId: entry.id },
  }));
}

/**
 * A call is followed by its id; without one the event cannot be matched and changes nothing.
 */
function followTool(turn: Turn, { type, toolCallId, toolName, args, partialResult, result, isError }: Fields): Turn {
  if (!isFilledText(toolCallId)) return turn;
  // Left out rather than set to undefined, so that the spread cannot overwrite a name already
  // known.
  const name = isText(toolName) ? { toolName } : {};
  if (type === "tool_execution_start") return changeTool(turn, toolCallId, { ...name, args, status: "running" });
  if (type === "tool_execution_update") return changeTool(turn, toolCallId, { output: readableText(partialResult) });
  // Only a literal true counts as failure; a missing flag means completed.
  const status = isError === true ? "failed" : "completed";
  return changeTool(turn, toolCallId, { ...name, output: readableText(result), status });
}

/**
 * An abort wins over a result, and neither of the two means failed. A missing or unreadable
 * tokensBefore becomes 0, whereas tokensAfter and error are left out, so they overwrite nothing on
 * the card.
 */
function compactionResult(event: Fields): Partial<CompactionItem> {
  const { summary, tokensBefore, estimatedTokensAfter } = fieldsOf(event.result) ?? {};
  return {
    status: event.aborted === true ? "aborted" : event.result ? "completed" : "failed",
    reason: compactionReason(event.reason),
    summary: isText(summary) ? summary : "",
    tokensBefore: Number(tokensBefore) || 0,
    ...(Number.isFinite(estimatedTokensAfter) ? { tokensAfter: Number(estimatedTokensAfter) } : {}),
    ...(isFilledText(event.errorMessage) ? { error: event.errorMessage } : {}),
  };
}

/**
 * Updates the last card of the turn or adds a new one when that card is already settled.
 */
function endCompaction(transcript: Transcript, change: Partial<CompactionItem>): Transcript {
  return changeLast(transcript, (turn) => {
    const at = turn.items.findLastIndex((item) => item.role === "compaction");
    const card = turn.items[at];
    // The end event and the stored entry may come in either order. If the end is first, the
    // completed card still lacks an entryId and takes it; if the entry is first, the card is still
    // running and takes the end. With both in, the next compaction gets its own card.
    if (card?.role === "compaction" && (card.status === "running" || !card.entryId)) {
      return { ...turn, items: turn.items.with(at, { ...card, ...change }) };
    }
    const id = `${turn.id}:${turn.items.length}:compaction`;
    // Defaults for a card whose start was never seen; the change overrides them, but not the role
    // or the id.
    const unknown = { status: "completed", reason: "manual", summary: "", tokensBefore: 0 } as const;
    return addItem(turn, { ...unknown, ...change, role: "compaction", id });
  });
}
