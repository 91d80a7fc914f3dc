import type { PromptItem, ToolItem, Transcript, Turn, TurnItem } from "./types.ts";

export const changeLast = (transcript: Transcript, change: (turn: Turn) => Turn): Transcript => {
  const last = transcript.at(-1) ?? { id: "start", items: [] };
  const changed = change(last);
  return changed === last ? transcript : [...transcript.slice(0, -1), changed];
};

/** One failure gives one line, on however many ways it arrives. */
const isNews = (item: TurnItem, others: readonly TurnItem[]) =>
  item.role !== "error" || !others.some((other) => other.role === "error" && other.text === item.text);

export const addItem = (turn: Turn, item: TurnItem): Turn =>
  isNews(item, turn.items) ? { ...turn, items: [...turn.items, item] } : turn;

/** Puts the items of a message where those that it had so far stand. */
export function writeMessage(turn: Turn, { from, count }: NonNullable<Turn["writing"]>, items: TurnItem[]): Turn {
  const [before, old, after] = [
    turn.items.slice(0, from),
    turn.items.slice(from, from + count),
    turn.items.slice(from + count),
  ];
  const others = [...before, ...after];
  const written = items
    .filter((item) => isNews(item, others))
    .map((item) => {
      const known = old.find(({ id }) => id === item.id);
      // What a call has come to isn't in the message that made it. One that is only written as text comes to nothing.
      return item.role === "tool" && item.toolCallId && known?.role === "tool"
        ? { ...item, status: known.status, output: known.output }
        : item;
    });
  return { ...turn, items: [...before, ...written, ...after], writing: { from, count: written.length } };
}

/** Finds a tool's row by its call. Without one it is made, since results can come alone. */
export function changeTool(turn: Turn, toolCallId: string, change: Partial<ToolItem>): Turn {
  const at = turn.items.findLastIndex((item) => item.role === "tool" && item.toolCallId === toolCallId);
  if (at >= 0) return { ...turn, items: turn.items.with(at, { ...turn.items[at], ...change } as ToolItem) };
  const id = `${turn.id}:${turn.items.length}:result`;
  return addItem(turn, { role: "tool", id, toolName: "", output: "", status: "running", ...change, toolCallId });
}

function ended(item: TurnItem): TurnItem {
  if (item.role === "tool" || item.role === "compaction") {
    if (item.status !== "running") return item;
    return item.role === "tool" ? { ...item, status: "canceled" } : { ...item, status: "aborted" };
  }
  return "running" in item && item.running ? { ...item, running: false } : item;
}

/** The run is over; what still seemed to be under way in it is not. A stopped answer may come after the stop. */
export function closeTurn(turn: Turn, now: number): Turn {
  const items = turn.items.map(ended);
  const isClosed = turn.completedAt !== undefined && items.every((item, index) => item === turn.items[index]);
  return isClosed ? turn : { ...turn, items, completedAt: turn.completedAt ?? now };
}

const closeLast = (transcript: Transcript, now: number): Transcript =>
  transcript.length > 0 ? changeLast(transcript, (turn) => closeTurn(turn, now)) : transcript;

/** What the controller itself does with a transcript; events are applied by `applyAgentEvent`. */
export const transcriptChanges = {
  closeLast,
  openTurn: (
    transcript: Transcript,
    { text, attachments }: Pick<PromptItem, "text" | "attachments">,
    now: number,
  ): Transcript => {
    const id = `live:${transcript.length}:${now}`;
    const prompt: PromptItem = { role: "user", id: `${id}:prompt`, text, attachments };
    return [...closeLast(transcript, now), { id, prompt, items: [], startedAt: now }];
  },
  addError: (transcript: Transcript, text: string): Transcript =>
    changeLast(transcript, (turn) =>
      addItem(turn, { role: "error", id: `${turn.id}:${turn.items.length}:failure`, text, aborted: false }),
    ),
};
