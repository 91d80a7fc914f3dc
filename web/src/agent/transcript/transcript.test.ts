/*
 * Checks both ways to a transcript: built at once from stored entries, and grown event by event
 * through play. The helper seen flattens the turns to the prompt's text and one string for each
 * item, so whole conversations compare as plain arrays. Ids, times and object identity are checked
 * apart, since these strings leave them out.
 */
import { expect, test } from "vitest";
import { entriesOf, storedEntry, storedMessage } from "../played-agent.ts";
import { applyAgentEvent, failCompaction } from "./apply-event.ts";
import { buildTranscript, entriesReplacedBy } from "./from-entries.ts";
import { extractRawToolCalls } from "./raw-tool-calls.ts";
import { turnParts } from "./turn-parts.ts";
import { transcriptChanges } from "./turns.ts";
import type { Transcript, TurnItem } from "./types.ts";

const text = (value: string) => [{ type: "text", text: value }];
const call = (id: string, name = "bash") => ({ type: "toolCall", id, name, arguments: { command: "ls" } });
const toolResult = (id: string, callId: string, output: string, isError = false, second = 0) =>
  storedMessage(id, "toolResult", text(output), { toolCallId: callId, toolName: "bash", isError }, second);

/** What a reader sees, one word an item. */
const line = (item: TurnItem): string => {
  if (item.role === "tool") return `${item.toolName}:${item.status}:${item.output}`;
  return item.role === "compaction" ? `compaction:${item.status}` : `${item.role}:${item.text}`;
};
const seen = (transcript: Transcript) => transcript.map(({ prompt, items }) => [prompt?.text, ...items.map(line)]);
/**
 * Each event gets the transcript the one before it left, at a fixed time of 5000, later than the
 * 1000 at which sent opens its turn.
 */
const play = (transcript: Transcript, ...events: object[]) =>
  events.reduce<Transcript>((now, event) => applyAgentEvent(now, event as Record<string, unknown>, 5000), transcript);
const sent = (prompt: string) => transcriptChanges.openTurn([], { text: prompt, attachments: [] }, 1000);
const assistant = (content: unknown, more: object = {}) => ({ role: "assistant", content, ...more });

test("a stored conversation shows what was typed, one row for each call, and how long each turn took", () => {
  const typed =
    "Look\n\nMentioned canvas nodes:\n- @Image 1: n1\n\nAttached project files:\n- a.png (image, image/png, 9 bytes)";
  // a3 calls c3 and no result follows. It has no stopReason either, so closing cancels the call
  // but adds no stopped line.
  const transcript = buildTranscript(
    entriesOf(
      storedMessage("u1", "user", text(typed), {}, 1),
      storedMessage("a1", "assistant", [
        { type: "thinking", thinking: "hm" },
        call("c1"),
        call("c2"),
        ...text("I look"),
      ]),
      toolResult("r1", "c1", "file", false, 3),
      toolResult("r2", "c2", "no", true, 4),
      storedMessage("a2", "assistant", text("Done"), {}, 9),
      storedMessage("u2", "user", "More", {}, 20),
      storedMessage("a3", "assistant", [call("c3")], {}, 21),
    ),
  );
  // Text stands before the calls although a1 holds it last, and each result fills the row of its
  // call, even the failed r2.
  expect(seen(transcript)).toEqual([
    ["Look", "reasoning:hm", "assistant:I look", "bash:completed:file", "bash:failed:no", "assistant:Done"],
    ["More", "bash:canceled:"],
  ]);
  const [first] = transcript;
  // The turn ends with its own last message, not with the next prompt: a2 at second 9 less u1 at
  // second 1 is 8000 ms, where u2 at 20 would give 19000.
  expect((first?.completedAt ?? 0) - (first?.startedAt ?? 0)).toBe(8000);
  expect(turnParts(first as never).outcome.map(line)).toEqual(["assistant:Done"]);
});

test("a live answer becomes the stored one without a change of keys, and untouched turns stay as they are", () => {
  const before = [
    ...buildTranscript(entriesOf(storedMessage("u0", "user", "Old"), storedMessage("a0", "assistant", "x"))),
  ];
  const opened = transcriptChanges.openTurn(before, { text: "New", attachments: [] }, 1000);
  const live = play(
    opened,
    { type: "message_start", message: { role: "user", content: "New" } },
    { type: "entry_appended", entry: storedMessage("u1", "user", "New") },
    { type: "message_start", message: assistant([]) },
    { type: "message_update", message: assistant(text("Hel")) },
    { type: "message_update", message: assistant([...text("Hello"), call("c1")]) },
  );
  expect(seen(live).at(-1)).toEqual(["New", "assistant:Hello", "bash:running:"]);
  const stored = play(
    live,
    { type: "message_end", message: assistant([...text("Hello"), call("c1")]) },
    { type: "entry_appended", entry: storedMessage("a1", "assistant", [...text("Hello"), call("c1")]) },
    { type: "tool_execution_start", toolCallId: "c1", toolName: "bash", args: {} },
    { type: "tool_execution_end", toolCallId: "c1", toolName: "bash", result: { content: text("out") } },
    { type: "message_end", message: { role: "toolResult" } },
    { type: "entry_appended", entry: toolResult("r1", "c1", "out") },
    { type: "message_start", message: assistant([]) },
    { type: "message_update", message: assistant(text("End")) },
  );
  expect(seen(stored).at(-1)).toEqual(["New", "assistant:Hello", "bash:completed:out", "assistant:End"]);
  // toBe asks for the same object: a change to the last turn has to hand on the earlier ones as
  // they are, not as copies.
  expect(stored[0]).toBe(before[0]);
  // The rows keep the ids they had while live, since the stored answer is written under the turn's
  // id and its place, not under a1.
  expect(
    stored
      .at(-1)
      ?.items.slice(0, 2)
      .map(({ id }) => id),
  ).toEqual(live.at(-1)?.items.map(({ id }) => id));
  // The result's entry replaces that of the call on its row, so r1 stands where a1 was; the answer
  // still being written has no entry.
  expect(stored.at(-1)?.items.map(({ entryId }) => entryId)).toEqual(["a1", "r1", undefined]);
});

test("one failure gives one line, on however many ways it arrives", () => {
  const failed = assistant([], { errorMessage: "wrong key", stopReason: "error" });
  const transcript = play(
    sent("Hi"),
    { type: "message_start", message: failed },
    { type: "message_end", message: failed },
    { type: "entry_appended", entry: storedMessage("a1", "assistant", [], failed) },
    { type: "message_start", message: failed },
    { type: "message_end", message: failed },
  );
  // addError finds an error with the same text in the turn and leaves it as it is. Comparing is by
  // text, so ids don't matter.
  expect(seen(transcriptChanges.addError(transcript, "wrong key"))).toEqual([["Hi", "error:wrong key"]]);
});

test("files belong to the next prompt alone", () => {
  const file = { name: "a.pdf", assetId: "f1", relativePath: "files/a.pdf", kind: "pdf", size: 9 };
  const manifest = (id: string, data: object) =>
    storedEntry(id, { type: "custom", customType: "lumavane.attachments", data });
  // The second file lacks an asset id and a path and is dropped, so the list holds one.
  const files = { projectId: "p", files: [file, { name: "no place" }] };
  const transcript = buildTranscript(
    entriesOf(
      manifest("m1", files),
      storedMessage("u1", "user", "with"),
      storedMessage("u2", "user", "without"),
      manifest("m2", files),
      storedMessage("a1", "assistant", "x"),
      storedMessage("u3", "user", "not after an answer"),
      manifest("m3", files),
      manifest("m4", { abortedEntryId: "m3" }),
      storedMessage("u4", "user", "taken back"),
    ),
  );
  // u1 takes m1, and nothing is left for u2. The answer a1 uses up m2, so u3 gets none, and m4
  // takes back m3 before u4.
  expect(transcript.map(({ prompt }) => prompt?.attachments.length)).toEqual([1, 0, 0, 0]);
  expect(transcript[0]?.prompt?.attachments[0]).toMatchObject({
    kind: "pdf",
    assetRef: { assetId: "f1", revision: 1 },
  });
});

test("a summary hides what it stands for and says where that is", () => {
  const compaction = {
    type: "compaction",
    summary: "S",
    firstKeptEntryId: "u2",
    tokensBefore: 100,
    reason: "threshold",
  };
  const entries = entriesOf(
    storedEntry("x", { type: "model_change" }),
    storedMessage("u1", "user", "First"),
    storedMessage("a1", "assistant", "One"),
    storedMessage("u2", "user", "Second"),
    storedMessage("a2", "assistant", "Two"),
    storedEntry("k", compaction),
  );
  const stored = buildTranscript(entries);
  expect(seen(stored)).toEqual([["Second", "assistant:Two", "compaction:completed"]]);
  // The cut is at index 3, where u2 stands. Of the three entries before it, x is no message and
  // drops out.
  expect(entriesReplacedBy(entries, "k").map(({ id }) => id)).toEqual(["u1", "a1"]);
  expect(turnParts(stored[0] as never).outcome.map(line)).toEqual(["assistant:Two", "compaction:completed"]);

  // Without its last entry the conversation has no summary yet, so both turns show and the
  // compaction can be played live.
  const whole = buildTranscript(entries.slice(0, -1));
  const live = play(whole, { type: "compaction_start", reason: "threshold" });
  expect(seen(live).at(-1)?.at(-1)).toBe("compaction:running");
  const result = { summary: "S", firstKeptEntryId: "u2", tokensBefore: 100, estimatedTokensAfter: 10 };
  const done = play(live, { type: "compaction_end", reason: "threshold", result, aborted: false, willRetry: true });
  expect(done.at(-1)?.items.at(-1)).toMatchObject({ status: "completed", tokensAfter: 10 });

  const told = play(done, { type: "entry_appended", entry: storedEntry("k", compaction) });
  // The stored entry brings no estimate, and its summary of one character would come to 1. The 10
  // told live has to stay, and the entry mustn't add a second row.
  expect(told.at(-1)?.items.slice(1)).toMatchObject([{ status: "completed", tokensAfter: 10, entryId: "k" }]);

  const broken = play(live, { type: "compaction_end", reason: "threshold", errorMessage: "too long" });
  // A failure that has been told already changes nothing and gives back the same object; a
  // compaction still running becomes failed.
  expect(failCompaction(broken, "too long")).toBe(broken);
  expect(seen(failCompaction(live, "late")).at(-1)?.at(-1)).toBe("compaction:failed");
});

test("a turn whose first steps are summed up begins with its prompt, and no other does so twice", () => {
  const steps = [call("c1"), call("c2"), call("c3")].map((one, at) =>
    storedMessage(`a${at}`, "assistant", [one], { stopReason: "toolUse" }),
  );
  const turn = [storedMessage("u1", "user", "Draw"), ...steps, storedMessage("a9", "assistant", "Done")];
  const before = [storedMessage("u0", "user", "Hi"), storedMessage("a", "assistant", "Hello")];
  const seenFrom = (firstKeptEntryId: string) => {
    const summary = storedEntry("k", { type: "compaction", summary: "S", firstKeptEntryId, tokensBefore: 9 });
    return seen(buildTranscript(entriesOf(...before, ...turn, summary)));
  };
  // The cut is at a2, index 5, and the first message shown is no prompt, so u1 at index 2 is
  // brought back without a0 and a1 between them.
  expect(seenFrom("a2")).toEqual([["Draw", "bash:canceled:", "assistant:Done", "compaction:completed"]]);
  expect(seenFrom("u1").map(([prompt]) => prompt)).toEqual(["Draw"]);
});

test("a stored turn that neither ended nor runs says that it was stopped", () => {
  const toolUse = { stopReason: "toolUse" };
  const [hi, calls] = [storedMessage("u1", "user", "Hi"), storedMessage("a1", "assistant", [call("c1")], toolUse)];
  const next = [storedMessage("u2", "user", "Again"), storedMessage("a2", "assistant", "Yes", { stopReason: "stop" })];
  // Stored turns that end on a prompt, on an answer that calls a tool and on a result: after each
  // of them more was to come.
  for (const stored of [[hi], [hi, calls], [hi, calls, toolResult("r1", "c1", "out")]]) {
    const [first, second] = buildTranscript(entriesOf(...stored, ...next));
    expect(first?.items.at(-1)).toMatchObject({ role: "error", aborted: true });
    expect(second?.items.map(line)).toEqual(["assistant:Yes"]);
    const [running] = buildTranscript(entriesOf(...stored), { running: true });
    expect(running?.items.some(({ role }) => role === "error")).toBe(false);
  }
});

test("nothing of a stopped answer goes on turning, and a call that is only written is no cancelled one", () => {
  const calling = assistant([...text("<tool_call>look</tool_call> I look"), call("c1")]);
  const running = play(sent("Hi"), { type: "message_start", message: assistant([]) });
  const writing = play(running, { type: "message_update", message: calling });
  const stopped = transcriptChanges.closeLast(writing, 2000);
  // The answer's end comes after the stop. c1 keeps its canceled status from the row it replaces;
  // the written call has no call id and takes the new one.
  const ended = transcriptChanges.closeLast(play(stopped, { type: "message_end", message: calling }), 3000);
  expect(seen(ended)).toEqual([["Hi", "look:completed:", "assistant:I look", "bash:canceled:"]]);
  expect(ended[0]?.completedAt).toBe(2000);
  expect(transcriptChanges.closeLast(ended, 4000)).toBe(ended);
});

test("a run that goes on by itself after its end is open again", () => {
  const closed = transcriptChanges.closeLast(sent("Hi"), 2000);
  expect(closed[0]?.completedAt).toBe(2000);
  // A late end of an answer leaves the turn closed; the start of a new one, below, clears the
  // time.
  expect(play(closed, { type: "message_end", message: assistant(text("late")) })[0]?.completedAt).toBe(2000);
  expect(play(closed, { type: "message_start", message: assistant([]) })[0]?.completedAt).toBeUndefined();
});

// In the first row the name stops at the brace, which begins the input. In the second the tag has
// spaces inside, the foreign end mark cuts the input to x, and b has neither input nor closing
// tag. The third has a "less than" sign but no tag, so its text comes back unchanged.
test.each([
  ["<tool_call>canvas_get_state{}</tool_call> then", "then", ["canvas_get_state {}"]],
  ["Hi < tool_call >a x]minimax[ y<tool_call>b", "Hi", ["a x", "b "]],
  ["1 < 2", "1 < 2", []],
])("tool calls written as text: %s", (written, rest, calls) => {
  const found = extractRawToolCalls(written);
  expect([found.text, found.calls.map(({ name, input }) => `${name} ${input}`)]).toEqual([rest, calls]);
});
