/*
 * Rebuilds the turns of a conversation from the entries of its session. One pass goes through them
 * in stored order: a user message closes the turn before it and opens its own, while other
 * messages and summaries are put into the last turn. A small state travels along: the files that
 * wait for a message, the latest time and whether the last message left work open. The summary
 * that reaches furthest sets where the shown part begins.
 */
import { ATTACHMENTS_ENTRY, messageText } from "../../lib/agent/entries.ts";
import { fieldsOf, isFilledText, isText } from "../../lib/agent/plain.ts";
import { typedPrompt } from "../../lib/agent/prompt-lists.ts";
import type { AgentSessionEntry } from "../../lib/desktop/agent.ts";
import { answerItems, type Message, readableText } from "./message-items.ts";
import { addItem, changeTool, closeTurn, writeMessage } from "./turns.ts";
import type { CompactionItem, PromptItem, Transcript, TranscriptAttachment, Turn } from "./types.ts";

export const messageOf = (entry: AgentSessionEntry): Message =>
  fieldsOf(fieldsOf(entry.raw)?.message) ?? { role: entry.role, content: entry.text };

/**
 * Date.parse gives NaN for a missing or unreadable time. That becomes undefined here, so callers
 * can fall back on an earlier time.
 */
const timeOf = ({ timestamp = "" }: AgentSessionEntry): number | undefined => Date.parse(timestamp) || undefined;

const isMessage = ({ type, role }: AgentSessionEntry) => type === "message" && role !== undefined;

/**
 * An id that isn't found gives -1, raised to 0 here: the summary then hides nothing.
 */
const firstKept = (entries: readonly AgentSessionEntry[], { compaction }: AgentSessionEntry): number =>
  Math.max(
    0,
    entries.findIndex(({ id }) => id === compaction?.firstKeptEntryId),
  );

/** The messages that a summary stands for. */
export function entriesReplacedBy(entries: readonly AgentSessionEntry[], summaryId: string): AgentSessionEntry[] {
  const summary = entries.find(({ id }) => id === summaryId);
  return summary ? entries.slice(0, firstKept(entries, summary)).filter(isMessage) : [];
}

/** The prompt of a turn that a summary has cut in two. */
function promptBefore(entries: readonly AgentSessionEntry[], firstShown: number): number {
  const isPrompt = (entry: AgentSessionEntry) => isMessage(entry) && entry.role === "user";
  const next = entries.slice(firstShown).find(isMessage);
  // A first shown message that is a prompt needs no other, so -1. Else the nearest user message
  // before the cut is wanted: with u0, a, u1, a0, a1, a2 and a cut at 5, that is index 2.
  return next && isPrompt(next) ? -1 : entries.slice(0, firstShown).findLastIndex(isPrompt);
}

/** Whether more was to come after a message: when the program is killed, nothing does. */
const isUnderWay = ({ role, stopReason }: Message): boolean =>
  role === "user" || role === "toolResult" || (role === "assistant" && stopReason === "toolUse");

/** The conversation as it is stored. With `running` its last turn is still being worked on. */
export function buildTranscript(entries: readonly AgentSessionEntry[], { running = false } = {}): Transcript {
  const summaries = entries.filter(({ compaction }) => compaction);
  // The furthest cut counts when there are several summaries; the leading 0 keeps Math.max from
  // giving -Infinity when there are none.
  const firstShown = Math.max(0, ...summaries.map((summary) => firstKept(entries, summary)));
  const prompt = promptBefore(entries, firstShown);
  const turns: Turn[] = [];
  let isCutOff = false;
  let latest: number | undefined;
  let files: { entryId: string; attachments: TranscriptAttachment[] } | undefined;

  const close = () => {
    const turn = turns.pop();
    if (!turn) return;
    const closed = closeTurn(turn, latest ?? 0);
    turns.push(
      isCutOff ? addItem(closed, { role: "error", id: `${turn.id}:stopped`, text: "", aborted: true }) : closed,
    );
  };
  const change = (entry: AgentSessionEntry, update: (turn: Turn) => Turn) =>
    turns.push(update(turns.pop() ?? { id: entry.id, items: [] }));

  for (const [index, entry] of entries.entries()) {
    if (entry.type === "custom") {
      const manifest = attachmentsOf(entry);
      if (manifest?.attachments) files = { entryId: entry.id, attachments: manifest.attachments };
      // Takes back the waiting list with this id alone. Other custom entries give undefined, which
      // equals the id just when nothing waits.
      if (manifest?.abortedEntryId === files?.entryId) files = undefined;
    }
    // Comes before the checks below, so a summary is shown even if it stands before the cut
    // itself.
    if (entry.compaction) change(entry, (turn) => addItem(turn, compactionItem(entry)));
    if (!isMessage(entry)) continue;
    // They belong to the message that follows them, to no other.
    const attachments = files?.attachments ?? [];
    // Cleared before hidden messages are skipped, or the files of a hidden prompt would go to the
    // first one shown.
    files = undefined;
    if (index < firstShown && index !== prompt) continue;
    if (entry.role === "user") {
      // Has to come before latest and isCutOff are set below: both still tell of the turn that
      // ends here, not of the new prompt.
      close();
      turns.push({ id: entry.id, prompt: promptItem(entry, attachments), items: [], startedAt: timeOf(entry) });
    } else {
      change(entry, (turn) => addMessage(turn, entry));
    }
    latest = timeOf(entry) ?? latest;
    isCutOff = isUnderWay(messageOf(entry));
  }
  if (!running) close();
  return turns;
}

export const promptItem = (entry: AgentSessionEntry, attachments: TranscriptAttachment[]): PromptItem => ({
  role: "user",
  id: entry.id,
  entryId: entry.id,
  text: typedPrompt(messageText(messageOf(entry).content)),
  attachments,
});

/** A stored message takes the place of what has been seen of it, and a result that of its call. */
export function addMessage(turn: Turn, entry: AgentSessionEntry): Turn {
  const message = messageOf(entry);
  const { id: entryId } = entry;
  switch (message.role) {
    case "assistant": {
      // An answer seen live has its range in writing and is replaced there under the same ids;
      // else an empty range at the end appends it.
      const place = turn.writing ?? { from: turn.items.length, count: 0 };
      const id = turn.writing ? `${turn.id}:${place.from}` : entryId;
      // Dropping writing ends that range, so the next answer is added behind this one instead of
      // over it.
      const { writing: _, ...written } = writeMessage(turn, place, answerItems(message, id, { entryId }));
      return written;
    }
    case "toolResult":
      // A result without a call id gets the entry's own, which makes a row for it. A blank name is
      // left out, or it would wipe the name known from the call.
      return changeTool(turn, isText(message.toolCallId) ? message.toolCallId : entryId, {
        ...(isFilledText(message.toolName) && { toolName: message.toolName }),
        output: readableText(message.content),
        status: message.isError === true ? "failed" : "completed",
        entryId,
      });
    case "bashExecution":
    case "custom":
      return addItem(turn, {
        role: "tool",
        id: entryId,
        entryId,
        toolName: message.role,
        output: readableText(message.content ?? message.output),
        status: "completed",
      });
    default:
      return turn;
  }
}

export const compactionReason = (reason: unknown): CompactionItem["reason"] =>
  reason === "threshold" || reason === "overflow" ? reason : "manual";

function compactionItem({ id, raw, compaction }: AgentSessionEntry): CompactionItem {
  const { summary = "", tokensBefore = 0 } = compaction ?? {};
  const { reason, estimatedTokensAfter } = fieldsOf(raw) ?? {};
  // Without a finite count the size after is estimated at four characters a token, rounded up: a
  // summary "S" gives 1.
  return {
    role: "compaction",
    id,
    entryId: id,
    status: "completed",
    // The file doesn't tell, and only the program itself compacts conversations.
    reason: compactionReason(reason ?? "threshold"),
    summary,
    tokensBefore,
    tokensAfter: Number.isFinite(estimatedTokensAfter) ? Number(estimatedTokensAfter) : Math.ceil(summary.length / 4),
  };
}

/** The files that went along with the next prompt, or the id of such a list whose prompt was never sent. */
function attachmentsOf({
  id,
  raw,
}: AgentSessionEntry): { attachments?: TranscriptAttachment[]; abortedEntryId?: string } | undefined {
  const { customType, data } = fieldsOf(raw) ?? {};
  const { projectId, files, abortedEntryId } = fieldsOf(data) ?? {};
  if (customType !== ATTACHMENTS_ENTRY) return undefined;
  if (isFilledText(abortedEntryId)) return { abortedEntryId };
  if (!isFilledText(projectId) || !Array.isArray(files)) return undefined;
  const attachments = files.flatMap((file): TranscriptAttachment[] => {
    const { name, assetId, relativePath, kind, mimeType, size, revision } = fieldsOf(file) ?? {};
    if (!isFilledText(name) || !isFilledText(assetId) || !isFilledText(relativePath)) return [];
    return [
      {
        id: `${id}:${assetId}`,
        name,
        kind: (isFilledText(kind) ? kind : "file") as TranscriptAttachment["kind"],
        mimeType: isText(mimeType) ? mimeType : "",
        size: Number(size) || 0,
        assetRef: {
          backend: "project-file",
          assetId,
          projectId,
          relativePath,
          revision: Number.isFinite(revision) ? Number(revision) : 1,
        },
      },
    ];
  });
  // A list with no usable file counts as none, so one that already waits isn't replaced.
  return attachments.length > 0 ? { attachments } : undefined;
}
