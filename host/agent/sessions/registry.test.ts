import { mkdir, readdir, readFile, rename, rm, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { fieldsOf } from "#lib/agent/plain.ts";
import type { AgentSessionEntry } from "#lib/desktop/agent.ts";
import { event } from "../../../tests/stand-ins/openai.ts";
import { startStandIns } from "../../../tests/stand-ins/server.ts";
import { defineTool, fields } from "../canvas/tools/tool.ts";
import { CANVAS, startModel, startRegistry, temporaryHome } from "./test-agent.ts";

/**
 * Names just the parts of a payload that these tests look at. Payloads are cast to it without a
 * check, hence the optional fields.
 */
type Event = { type: string; message?: { role: string; content: { text?: string }[] }; entry?: { message?: unknown } };

/**
 * Entries with no text or an empty one drop out, so a length taken from this can be smaller than
 * that of `entries`.
 */
const said = (entries: AgentSessionEntry[]) =>
  entries.filter(({ text }) => text).map(({ role, text }) => `${role}: ${text}`);

// The refused prompt at the start matters later: the title found after the restart is that of the
// second prompt, so the refused one left no name behind.
test("a conversation is answered, kept in one file and goes on after a restart", async () => {
  const home = await temporaryHome();
  const model = await startModel({ say: "Three shots." }, { say: "Still three." });
  const first = startRegistry(home);
  const { sessionId, title } = await first.registry.createSession({ scope: CANVAS, title: "  " });
  expect(title).toBe("新 Agent 会话");
  // A missing model is told as an outcome and doesn't reject.
  expect(await first.registry.prompt(sessionId, "How many?")).toEqual({
    ok: false,
    error: "模型未配置：请先调用 setModelConfig",
  });
  first.registry.setModelConfig(model.config);
  expect(await first.registry.prompt(sessionId, "How many shots?")).toEqual({ ok: true });

  const events = first.sent.map(({ payload }) => payload as Event);
  const stored = events.filter(({ type, entry }) => type === "entry_appended" && entry?.message);
  expect(stored).toHaveLength(2);
  for (const entry of stored) {
    // A stored message must be announced directly after the end of the same message, with no event
    // between them.
    expect(events[events.indexOf(entry) - 1]).toMatchObject({ type: "message_end", message: entry.entry?.message });
  }
  expect(events.at(-1)?.type).toBe("agent_settled");
  await first.registry.dispose();

  const folder = join(home, "agent-sessions");
  // Whatever is left after the first name would be a second conversation file, so `others` has to
  // be empty.
  const [name = "", ...others] = (await readdir(folder)).filter((file) => file.endsWith(".jsonl"));
  expect(others).toEqual([]);
  // The mask takes away the bits for the kind of file and leaves the permissions: read and write
  // for the owner alone.
  expect((await stat(join(folder, name))).mode & 0o777).toBe(0o600);
  expect((await readFile(join(folder, name), "utf8")).split("\n")[0]).toContain('"version":3');

  const second = startRegistry(home);
  second.registry.setModelConfig(model.config);
  const { sessions } = await second.registry.listSessions(CANVAS);
  expect(sessions).toMatchObject([{ sessionId, title: "How many shots?", status: "idle" }]);
  expect((await second.registry.listSessions({ ...CANVAS, canvasId: "other" })).sessions).toEqual([]);
  // Same canvas, other project: the conversation is found and reports the new project, while the
  // other canvas just above finds nothing.
  const moved = { ...CANVAS, projectId: "another film" };
  expect((await second.registry.listSessions(moved)).sessions).toMatchObject([{ sessionId, scope: moved }]);
  const { entries } = await second.registry.openSession(sessionId);
  expect(said(entries)).toEqual(["user: How many shots?", "assistant: Three shots."]);
  expect(await second.registry.prompt(sessionId, "Sure?")).toEqual({ ok: true });
  // The request made after the restart must contain the earlier answer, which this registry can
  // only have from the file.
  expect(JSON.stringify(model.requests.at(-1)?.body)).toContain("Three shots.");
  expect(said((await second.registry.openSession(sessionId)).entries)).toHaveLength(4);
  await second.registry.dispose();
  await model.close();
});

// Three moments of stopping are covered: an answer that is half told, a prompt queued behind it,
// and a prompt stopped before it has reached the model.
test("a stop ends what runs, what waits and what is still on its way", async () => {
  // The pause between the two pieces keeps the first answer open after "Well", so it is the stop
  // and not the script that ends it.
  const model = await startModel({ say: ["Well", "…"], pause: 20_000 }, { say: "Here." }, { say: "Here." });
  const { registry } = startRegistry(await temporaryHome());
  registry.setModelConfig(model.config);
  const { sessionId } = await registry.createSession({ scope: CANVAS });
  const statusNow = () => registry.get(sessionId)?.status;

  const running = registry.prompt(sessionId, "Talk");
  await expect.poll(() => model.requests.length, { timeout: 20_000 }).toBe(1);
  const waiting = registry.prompt(sessionId, "And this");
  // Makes sure that the second prompt has reached the running session's queue before the stop.
  // Without this wait the test might stop it earlier, which is the case tried further down.
  await expect.poll(() => registry.get(sessionId)?.running?.session.pendingMessageCount).toBe(1);
  await registry.abort(sessionId);
  expect(statusNow()).toBe("interrupted");
  // Being stopped isn't a failure: both calls settle with `ok: true`.
  expect(await Promise.all([running, waiting])).toEqual([{ ok: true }, { ok: true }]);

  const early = registry.prompt(sessionId, "Too early");
  await registry.abort(sessionId);
  // Neither is awaited before the next is sent, and still they have to be answered in this order.
  const after = ["One", "Two"].map((text) => registry.prompt(sessionId, text));
  expect(await Promise.all([early, ...after])).toEqual([{ ok: true }, { ok: true }, { ok: true }]);
  // The requests are those for "Talk", "One" and "Two". "And this" leaves no trace in the
  // conversation, whereas "Too early" stays as a message without an answer.
  expect(model.requests).toHaveLength(3);
  expect(said((await registry.openSession(sessionId)).entries)).toEqual([
    "user: Talk",
    "assistant: Well",
    "user: Too early",
    "user: One",
    "assistant: Here.",
    "user: Two",
    "assistant: Here.",
  ]);
  await registry.dispose();
  await model.close();
});

// Holds one prompt back at the reading of its memory, takes the folder away, and sends another
// that passes it.
test("a prompt on its way is answered, though the next one finds the project's folder gone", async () => {
  const home = await temporaryHome();
  const workspacePath = join(home, "disk/film");
  await mkdir(workspacePath, { recursive: true });
  const model = await startModel({ say: "Here." }, { say: "There." });
  // Resolved by hand further down, this decides how long the first prompt is held.
  const memory = Promise.withResolvers<string>();
  // Just the first call gets the promise that is held back. Later ones get their result at once,
  // so the second prompt can run through.
  const readMemory = vi.fn().mockReturnValueOnce(memory.promise).mockResolvedValue("");
  const { registry } = startRegistry(home, {}, { readMemory });
  registry.setModelConfig(model.config);
  const { sessionId } = await registry.createSession({ scope: CANVAS, workspacePath });
  const first = registry.prompt(sessionId, "First");
  await expect.poll(() => readMemory.mock.calls.length, { timeout: 20_000 }).toBe(1);
  // Renaming the parent makes the workspace path vanish for the second prompt, after the first has
  // already got as far as its memory.
  await rename(join(home, "disk"), join(home, "unplugged"));
  expect(await registry.prompt(sessionId, "Second")).toEqual({ ok: true });
  memory.resolve("");
  expect(await first).toEqual({ ok: true });
  // The scripted answers go by the order of requests, not of prompts: "Second" overtakes and takes
  // "Here.", which leaves "There." for "First".
  expect(said((await registry.openSession(sessionId)).entries)).toEqual([
    "user: Second",
    "assistant: Here.",
    "user: First",
    "assistant: There.",
  ]);
  await registry.dispose();
  await model.close();
});

test("without its folders the agent says so, and goes on once they can be made", async () => {
  const home = await temporaryHome();
  const model = await startModel({ say: "Here." });
  const { registry } = startRegistry(home);
  registry.setModelConfig(model.config);
  const [conversations, work] = [join(home, "agent-sessions"), join(home, "agent/work")];
  await mkdir(join(home, "agent"), { recursive: true });
  await rm(conversations, { recursive: true, force: true });
  // A plain file under the folder's name makes `mkdir` fail, even with `recursive`, until the file
  // is removed.
  for (const path of [conversations, work]) await writeFile(path, "no folder");

  // The E after the colon is the beginning of a system error code such as `EEXIST`, so the cause
  // has to be part of the message.
  const lacksFolder = /^Agent 目录初始化失败：E/;
  await expect(registry.createSession({ scope: CANVAS })).rejects.toThrow(lacksFolder);
  await rm(conversations);
  const { sessionId } = await registry.createSession({ scope: CANVAS });
  // The same trouble shows in two ways: creating a session rejects, a prompt returns an outcome.
  // The second folder is needed only by the prompt, as the session could be created without it.
  expect(await registry.prompt(sessionId, "One")).toEqual({ ok: false, error: expect.stringMatching(lacksFolder) });
  await rm(work);
  // The same registry is used after the file is gone, so a failed attempt mustn't be remembered.
  expect(await registry.prompt(sessionId, "One")).toEqual({ ok: true });
  await registry.dispose();
  await model.close();
});

// Checks both the rate of the updates and that holding some back loses nothing of the finished
// answer.
test("a long answer reaches the page twenty times a second, and whole before what follows", async () => {
  const model = await startModel({ say: Array.from({ length: 500 }, (_, piece) => `${piece} `), pause: 1 });
  const { registry, sent } = startRegistry(await temporaryHome());
  registry.setModelConfig(model.config);
  const { sessionId } = await registry.createSession({ scope: CANVAS });
  const began = performance.now();
  await registry.prompt(sessionId, "Count");
  const seconds = (performance.now() - began) / 1000;
  const events = sent.map(({ payload }) => payload as Event);
  const updates = events.filter(({ type }) => type === "message_update");
  expect(updates.length).toBeGreaterThan(2);
  // The limit follows the time measured, with two to spare for the edges: a run of 1.5 seconds
  // must stay below 32 updates.
  expect(updates.length).toBeLessThan(20 * seconds + 2);
  expect(updates.every((update) => !("assistantMessageEvent" in update))).toBe(true);
  // Searched from the end, as the user's own message has such an event too.
  const end = events.findLast(({ type }) => type === "message_end");
  // The last of the 500 pieces is "499 ", so finding it at the end shows that the final message
  // isn't cut.
  expect(end?.message?.content[0]?.text).toMatch(/ 499 $/);
  await registry.dispose();
  await model.close();
});

// The result has about a million characters, so a limit of 100,000 for all that the page gets
// can't be kept unless it is shortened.
test("of a tool's very long result the page gets the beginning, the model all of it", async () => {
  const result = `Seen: ${"x".repeat(1_000_000)}`;
  const look = { name: "look", label: "Look", description: "Looks", promptSnippet: "Looks", parameters: fields({}) };
  const canvas = { waitStatus: vi.fn(), tools: () => [defineTool({ ...look, run: () => result })] };
  const model = await startModel({ calls: [{ name: "look", args: {} }] }, { say: "I see." });
  const { registry, sent } = startRegistry(await temporaryHome(), { canvas });
  registry.setModelConfig(model.config);
  const { sessionId } = await registry.createSession({ scope: CANVAS });
  await registry.prompt(sessionId, "Look");
  // The last request is the one after the tool ran, and it must carry the result uncut.
  expect(JSON.stringify(model.requests.at(-1)?.body)).toContain(result);
  const { entries } = await registry.openSession(sessionId);
  // The page learns of a result by live events and by opening the conversation, and both ways have
  // to be shortened.
  for (const told of [sent, entries].map((one) => JSON.stringify(one))) {
    expect([told.includes("Seen: xxx"), told.length < 100_000]).toEqual([true, true]);
  }
  await registry.dispose();
  await model.close();
});

test("the files of a prompt stand right before its message, also when it had to wait", async () => {
  // The pause keeps the first answer unfinished long enough for the second prompt to arrive and
  // wait.
  const model = await startModel({ say: ["Yes", "."], pause: 300 }, { say: "Yes." });
  const { registry } = startRegistry(await temporaryHome());
  registry.setModelConfig(model.config);
  const { sessionId } = await registry.createSession({ scope: CANVAS });
  const file = {
    assetId: "a",
    relativePath: "files/a.png",
    name: "a.png",
    kind: "image",
    mimeType: "image/png",
    size: 3,
  };
  // Its canvas has come to another project since.
  const moved = { projectId: "studio", workspacePath: "/moved" };
  // Loading comes first because the poll below has just vitest's short default time, unlike others
  // here that allow 20 seconds.
  await registry.prepare(sessionId);
  const first = registry.prompt(sessionId, "First");
  await expect.poll(() => model.requests.length).toBe(1);
  // Sent once the first request has arrived, so this prompt finds the session busy.
  await Promise.all([first, registry.prompt(sessionId, { text: "Second", files: [file], ...moved })]);
  const { entries } = await registry.openSession(sessionId);
  const place = entries.findIndex(({ text }) => text?.startsWith("Second"));
  // The files are an entry of their own directly before the message, under the project given with
  // the prompt and not that of the session's scope.
  expect(entries[place - 1]?.raw).toMatchObject({
    customType: "lumavane.attachments",
    data: { projectId: "studio", files: [file] },
  });
  // The relative path is joined to the workspace folder that came with the prompt.
  expect(entries[place]?.text).toContain("\n- /moved/files/a.png (image, ");
  await registry.dispose();
  await model.close();
});

test("a conversation that was summed up for the model stays whole for the page", async () => {
  // 12 characters repeated 12,000 times make 144,000, so two such answers leave plenty to sum up.
  const long = "Long words. ".repeat(12_000);
  // The third answer reports two million tokens used, which is what sets off the summing up.
  const model = await startModel(
    { say: [long] },
    { say: [long] },
    { say: ["Enough."], tokens: 2_000_000 },
    { say: "More." },
  );
  const { registry, sent } = startRegistry(await temporaryHome());
  registry.setModelConfig(model.config);
  const { sessionId } = await registry.createSession({ scope: CANVAS });
  for (const text of ["First", "Second", "Third"]) expect(await registry.prompt(sessionId, text)).toEqual({ ok: true });
  const events = sent.map(({ payload }) => payload as Event);
  // The summing up lies between the end of the answer and `agent_settled`, so a prompt that was
  // awaited has it behind it.
  expect(events.slice(-6).map(({ type }) => type)).toEqual([
    "agent_end",
    "compaction_start",
    "session_before_compact",
    "compaction_end",
    "entry_appended",
    "agent_settled",
  ]);
  const { entries } = await registry.openSession(sessionId);
  // The first message is still there although the last entry is the summary that replaces it for
  // the model.
  expect(said(entries)[0]).toBe("user: First");
  expect(entries.at(-1)?.compaction).toBeDefined();
  expect(await registry.prompt(sessionId, "Fourth")).toEqual({ ok: true });
  await registry.dispose();
  await model.close();
});

// Goes through the same conversation twice, once with the prompt still in memory and once read
// back from its file.
test("a prompt that is too long for the model is refused alone, and not every one after it", async () => {
  // The wording counts: it has to be one that the runtime recognizes as an overflow of the
  // context.
  const refuse = { status: 400, message: "Your input exceeds the context window of this model" };
  const model = await startModel({ say: "Hello." }, { refuse }, { refuse }, { say: "Yes." }, { say: "Still here." });
  const home = await temporaryHome();
  const session = { id: "" };
  // Each call is a run of its own over the same home, and returns how many attempts at summing up
  // failed in it.
  const ask = async (...prompts: string[]) => {
    const { registry, sent } = startRegistry(home);
    registry.setModelConfig(model.config);
    // Created in the first run only. Later runs keep the id and open the conversation from its
    // file.
    session.id ||= (await registry.createSession({ scope: CANVAS })).sessionId;
    // A fresh registry has no session open, and a prompt to one that isn't open is refused.
    await registry.openSession(session.id);
    for (const prompt of prompts) await registry.prompt(session.id, prompt);
    await registry.dispose();
    return sent.filter(({ kind }) => kind === "session_compact_failed").length;
  };
  const told = () => JSON.stringify(model.requests.at(-1)?.body);
  // The long prompt has 500,000 characters, so a request below 30,000 that still has its opening
  // words shows that it was cut and not left out.
  const isShort = () => told().length < 30_000 && told().includes("A novel: word");
  expect(await ask("Hi", `A novel: ${"word ".repeat(100_000)}`, "Can you go on?")).toBe(1);
  expect(isShort()).toBe(true);
  // Zero here means that the long prompt, read back after the restart, no longer drives the
  // session into an overflow.
  expect(await ask("After a restart too?")).toBe(0);
  expect(isShort()).toBe(true);
  await model.close();
});

test("a conversation can be read again, by other models too, whatever tools its model called with what", async () => {
  const home = await temporaryHome();
  // None of these is an object with named arguments, which a tool call would normally have.
  const calls = [null, [], "text", 5].map((args) => ({ name: "bash", args }));
  const unknown = { name: "default_api.look", args: {} };
  const model = await startModel({ calls: [...calls, unknown] }, { say: "Done." });
  const { registry } = startRegistry(home);
  registry.setModelConfig(model.config);
  const { sessionId } = await registry.createSession({ scope: CANVAS });
  expect(await registry.prompt(sessionId, "Go")).toEqual({ ok: true });
  // The dot in the tool's name has become an underscore, both in the call that is sent back and in
  // the answer that there is no such tool.
  expect(JSON.stringify(model.requests.at(-1)?.body)).toMatch(/"name":"default_api_look".*default_api_look not found/);
  await registry.dispose();
  const { sessions, unreadable } = await startRegistry(home).registry.listSessions(CANVAS);
  // An empty `unreadable` shows that the odd arguments didn't spoil the stored file.
  expect([sessions.length, unreadable]).toEqual([1, []]);
  await model.close();
});

test("a service may number its calls and tell its counts as texts", async () => {
  const home = await temporaryHome();
  // One is taken for each request. When none is left, `shift` gives undefined and the service ends
  // with a text, so the loop of calls stops after three.
  const ids = [7, 0, 1];
  const counts = { prompt_tokens: "10", completion_tokens: "5", total_tokens: "15" };
  const model = await startModel();
  const numbering = await startStandIns({
    first({ path }) {
      if (!path.endsWith("/chat/completions")) return undefined;
      const id = ids.shift();
      const tool_calls = [{ index: 0, id, function: { name: "bash", arguments: '{"command":"true"}' } }];
      const delta = id === undefined ? { content: "Done." } : { tool_calls };
      const choices = [{ index: 0, delta, finish_reason: id === undefined ? "stop" : "tool_calls" }];
      return { headers: { "content-type": "text/event-stream" }, body: [event({ choices, usage: counts })] };
    },
  });
  const { registry } = startRegistry(home);
  registry.setModelConfig({ ...model.config, baseUrl: numbering.url });
  const { sessionId } = await registry.createSession({ scope: CANVAS });
  // Lets the commands run without asking. `live` hands out the registry's own item, so setting the
  // field here takes effect.
  registry.live(sessionId).state.approvalMode = "full_access";
  expect(await registry.prompt(sessionId, "Go")).toEqual({ ok: true });
  await registry.dispose();
  const { entries } = await startRegistry(home).registry.openSession(sessionId);
  const results = entries.filter(({ role }) => role === "toolResult").map(({ raw }) => fieldsOf(raw)?.message);
  // 7 and 1 just become texts, while 0 gets the made-up id "call_0". Call and result have to agree
  // on it for the result to count.
  expect(results).toMatchObject(["7", "call_0", "1"].map((toolCallId) => ({ toolCallId, isError: false })));
  // The counts that came as "10", "5" and "15" are stored as numbers.
  expect(fieldsOf(entries.at(-1)?.raw)?.message).toMatchObject({ usage: { input: 10, output: 5, totalTokens: 15 } });
  await Promise.all([model.close(), numbering.close()]);
});

test("a session that the runtime replaces goes on under its new id", async () => {
  const model = await startModel({ say: "Again." });
  const home = await temporaryHome();
  const { registry, sent } = startRegistry(home);
  registry.setModelConfig(model.config);
  const { sessionId } = await registry.createSession({ scope: CANVAS, title: "Film" });
  // Makes the session run already. Otherwise the optional chain below would skip the replacement
  // without a word.
  expect(await registry.prepare(sessionId)).toEqual({ ok: true });
  registry.live(sessionId).state.approvalMode = "full_access";
  await registry.live(sessionId).running?.runtime.newSession();
  // The event about the replacement is already sent under the new id and names the old one in its
  // payload, which lets the page connect the two.
  const { sessionId: newId = "" } = sent.at(-1) ?? {};
  expect(sent.at(-1)?.payload).toMatchObject({ type: "session_info_changed", replacedSessionId: sessionId });
  expect(registry.live(newId)).toMatchObject({ title: "Film", state: { approvalMode: "full_access" } });
  // The old id has no live session any more, so it is answered like an unknown one.
  expect(await registry.prompt(sessionId, "Hello")).toEqual({ ok: false, error: `Agent 会话不存在：${sessionId}` });
  expect(await registry.prompt(newId, "Hello")).toEqual({ ok: true });
  await registry.dispose();
  const { sessions } = await startRegistry(home).registry.listSessions(CANVAS);
  // Replacing doesn't remove the old conversation: both files are listed after the restart.
  expect(sessions.map((session) => session.sessionId).sort()).toEqual([sessionId, newId].sort());
  await model.close();
});
