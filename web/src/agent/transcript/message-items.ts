/*
 * Turns the loose fields of a message into rows and plain text. An answer is read twice: part by
 * part for thoughts and tool calls, then as one text from which written calls are taken out. The
 * rows come out as thoughts, written calls, text, calls and last an error, whatever order the
 * parts had.
 */
import { messageText } from "../../lib/agent/entries.ts";
import { fieldsOf, isFilledText, isText } from "../../lib/agent/plain.ts";
import { extractRawToolCalls } from "./raw-tool-calls.ts";
import type { TurnItem } from "./types.ts";

export type Message = Record<string, unknown>;

/** Any value as a text to read: the text parts of a result, else its JSON. */
export function readableText(value: unknown): string {
  if (value === undefined || value === null) return "";
  if (isText(value)) return value.trim();
  const parts = Array.isArray(value) ? (value as unknown[]) : fieldsOf(value)?.content;
  if (Array.isArray(parts)) {
    const texts = parts.map((part) => fieldsOf(part)?.text).filter(isFilledText);
    if (texts.length > 0) return texts.join("\n");
  }
  // JSON.stringify gives undefined for a function or symbol, so String steps in.
  return JSON.stringify(value) ?? String(value);
}

/** What an answer of the model shows: thoughts, text and tool calls. The same place keeps the same id. */
export function answerItems(message: Message, id: string, { running = false, entryId = "" } = {}): TurnItem[] {
  const stored = entryId ? { entryId } : {};
  const thoughts: TurnItem[] = [];
  const calls: TurnItem[] = [];
  for (const part of Array.isArray(message.content) ? message.content.map(fieldsOf) : []) {
    if (part?.type === "thinking" && isFilledText(part.thinking)) {
      thoughts.push({
        role: "reasoning",
        id: `${id}:thought:${thoughts.length}`,
        text: part.thinking,
        running,
        ...stored,
      });
    }
    if (part?.type === "toolCall" && isFilledText(part.id)) {
      // Stays running in a stored answer too: its result, or the closing of the turn, gives the
      // final status. Ids count within a kind, so text that arrives later doesn't shift them.
      calls.push({
        role: "tool",
        id: `${id}:call:${calls.length}`,
        toolName: isText(part.name) ? part.name : "",
        toolCallId: part.id,
        args: part.arguments,
        output: "",
        status: "running",
        ...(entryId ? { entryId, callEntryId: entryId } : {}),
      });
    }
  }
  const { text, calls: written } = extractRawToolCalls(messageText(message.content));
  const items: TurnItem[] = thoughts;
  for (const [index, { name, input }] of written.entries()) {
    // Without a call id no result can find this row, so its status follows the answer.
    const status = running ? "running" : "completed";
    items.push({
      role: "tool",
      id: `${id}:written:${index}`,
      toolName: name,
      args: input,
      output: "",
      status,
      ...stored,
    });
  }
  if (text) items.push({ role: "assistant", id: `${id}:text`, text, running, ...stored });
  items.push(...calls);
  if (!running && isFilledText(message.errorMessage)) {
    const aborted = message.stopReason === "aborted";
    items.push({ role: "error", id: `${id}:error`, text: message.errorMessage, aborted, ...stored });
  }
  return items;
}
