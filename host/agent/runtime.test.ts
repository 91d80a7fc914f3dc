import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { APPROVAL_DENIED_REASON, parseApprovalPayload, parseUserInputPayload } from "#lib/agent/requests.ts";
import { planScenes, type Scene } from "../../tests/stand-ins/text-model.ts";
import { defineTool, fields, text } from "./canvas/tools/tool.ts";
import type { WaitClock, WaitEntry } from "./extensions/wait-for-nodes.ts";
import type { RuntimeParts } from "./runtime.ts";
import { CANVAS, removeHome, startModel, startRegistry, temporaryHome } from "./sessions/test-agent.ts";

/**
 * What startAgent opened and has to close again. splice empties the list while handing it over, so
 * that no later test closes the same agent twice.
 */
const ends: (() => Promise<unknown>)[] = [];
afterEach(async () => {
  for (const end of ends.splice(0)) await end();
});

/**
 * An approval carries its requestId at the top, a form carries it inside request, so both places
 * are optional here.
 */
type Payload = { type: string; requestId?: string; request?: { requestId: string } } & Record<string, unknown>;

/** A session in a folder of its own, on a played model. */
async function startAgent(parts?: Partial<RuntimeParts>) {
  const home = await temporaryHome();
  const model = await startModel();
  const { registry, sent, approvals, userInput } = startRegistry(home, parts);
  // Noted before the session is created, so that a failure further down still closes the model and
  // removes the folder. The registry goes first, while the model and the folder that it uses are
  // still there.
  ends.push(async () => {
    await registry.dispose();
    await Promise.all([model.close(), removeHome(home)]);
  });
  // The runtime factory throws without a model, so the configuration has to come before anything
  // that builds a session.
  registry.setModelConfig(model.config);
  const { sessionId } = await registry.createSession({ scope: CANVAS, workspacePath: home });
  // Filters everything sent since the agent started, anew with each call. Counts therefore grow
  // through a test and don't start again with each prompt.
  const payloads = (kind: string, type: string) =>
    sent
      .filter((one) => one.kind === kind)
      .map(({ payload }) => payload as Payload)
      .filter((one) => one.type === type);
  return {
    home,
    sessionId,
    registry,
    approvals,
    userInput,
    config: model.config,
    /** What the model does from now on. */
    plan: (...scenes: Scene[]) => planScenes(model.config.apiKey, scenes),
    payloads,
    prompt: (text: string) => registry.prompt(sessionId, text),
    /** What the model was told last, as the service got it. */
    lastTold: () => JSON.stringify(model.requests.at(-1)?.body),
    /** Waits until the page got this many requests of a kind, and gives the newest. */
    async asked(kind: "approval_request" | "user_input", count: number) {
      // The count is the total so far, resent requests included, and it has to match exactly: with
      // a request too many the wait fails as it does with one too few.
      await vi.waitFor(() => expect(payloads(kind, "request")).toHaveLength(count));
      return payloads(kind, "request").at(-1) as Payload;
    },
  };
}

const bash = (command: string) => ({ calls: [{ name: "bash", args: { command } }] });

test("a command runs after the user's yes to exactly that", async () => {
  const agent = await startAgent();
  const { approvals, sessionId } = agent;
  // Answers the newest request and tries a second answer at once. That one must fail, as a request
  // is used up by its first answer.
  const decide = async (count: number, decision: "accept" | "acceptForSession" | "decline") => {
    const { requestId = "", approval } = await agent.asked("approval_request", count);
    expect(approvals.respond(sessionId, requestId, decision)).toEqual({ ok: true });
    expect(approvals.respond(sessionId, requestId, "accept")).toMatchObject({ ok: false });
    return approval;
  };
  // The folder also holds the agent's own data, such as agent-sessions, so only the text files
  // count.
  const files = () => readdir(agent.home).then((names) => names.filter((name) => name.endsWith(".txt")));

  agent.plan(bash("echo hi > a.txt"), { say: "As you like." });
  const declined = agent.prompt("Write a file");
  expect(await decide(1, "decline")).toEqual({
    method: "exec/command/requestApproval",
    command: "echo hi > a.txt",
    cwd: agent.home,
    reason: "请求执行 shell 命令",
  });
  // A refused command is no failed prompt: the run goes on, the model reads the reason, and the
  // prompt still ends well.
  expect(await declined).toEqual({ ok: true });
  expect(await files()).toEqual([]);
  expect(agent.lastTold()).toContain(APPROVAL_DENIED_REASON);

  // The yes for the session covers the second call, which has the same text. The third has one
  // more space and is asked about anew, so three calls bring two requests, numbers 2 and 3 of the
  // test.
  agent.plan(bash("echo hi > a.txt"), bash("echo hi > a.txt"), bash("echo hi >  a.txt"), { say: "Done." });
  const allowed = agent.prompt("Write it");
  await decide(2, "acceptForSession");
  expect(await decide(3, "decline")).toMatchObject({ command: "echo hi >  a.txt" });
  await allowed;
  expect(await files()).toEqual(["a.txt"]);

  agent.registry.live(sessionId).state.approvalMode = "full_access";
  // Here the scenes stand in the prompt itself. With full access the write asks nothing, so the
  // count below is still 3.
  await agent.prompt('Another [call write {"path":"b.txt","content":"b"}] [then] [say Done.]');
  expect(await files()).toEqual(["a.txt", "b.txt"]);
  expect(agent.payloads("approval_request", "request")).toHaveLength(3);
});

test.each(["chat_completions", "responses"] as const)("no call runs with half its text (%s)", async (agentApiMode) => {
  const agent = await startAgent();
  agent.registry.setModelConfig({ ...agent.config, agentApiMode });
  agent.registry.live(agent.sessionId).state.approvalMode = "full_access";
  // The arguments are put together as raw text, so that the rest can break the JSON: 'b"}' closes
  // it properly, while a bare quote inside the content ends the string too early.
  const write = (path: string, rest: string) => ({ name: "write", args: `{"path":"${path}.txt","content":"${rest}` });
  const broken = write("cut", 'a sign that says "Open" at night"}');
  agent.plan({ calls: [write("whole", 'b"}'), broken] }, { say: "Oh." });
  await agent.prompt("Write it down");
  // Two calls, two complaints, though only the second is broken. The sound one beside it doesn't
  // run either: whole.txt is missing from the list of files at the end.
  expect(agent.lastTold().match(/不是有效的 JSON/g)).toHaveLength(2);
  // Reading only up to the first bare quote would give the content "a 5", which looks complete.
  // The call has to be refused instead of saving that.
  agent.plan({ calls: [write("inch", 'a 5", then a 6" nail"}')] }, { say: "Oh." });
  await agent.prompt("And this");
  // What services do to sound arguments loses nothing of them.
  const sound = { ...write("twice", "x"), args: '{"path":"twice.txt","content":"a \\"b\\" {c}, "}' };
  // Three kinds of damage that leave the meaning clear: the whole object sent twice in a row, one
  // closing brace too many, and the closing brace missing. All three files have to be written.
  agent.plan(
    { calls: [{ ...sound, args: sound.args + sound.args }, write("closed", 'c"}}'), write("open", 'd"')] },
    { say: "Done." },
  );
  await agent.prompt("Again");
  const names = (await readdir(agent.home)).filter((name) => name.endsWith(".txt"));
  expect(names.sort()).toEqual(["closed.txt", "open.txt", "twice.txt"]);
  // Escaped quotes and braces within the content must survive the mending: counting braces without
  // regard to strings would go wrong here.
  expect(await readFile(join(agent.home, "twice.txt"), "utf8")).toBe('a "b" {c}, ');
});

test("a stop ends an open approval with its run", async () => {
  const agent = await startAgent();
  agent.plan(bash("echo hi > a.txt"), { say: "Here." });
  const prompt = agent.prompt("Write a file");
  const { requestId } = await agent.asked("approval_request", 1);
  // Sends the open request once more, as for a page that has lost it. The number of requests
  // becomes 2, but the id stays, so it is still one question.
  agent.approvals.resend(agent.sessionId);
  expect((await agent.asked("approval_request", 2)).requestId).toBe(requestId);
  await agent.registry.abort(agent.sessionId);
  await prompt;
  // Shown twice, the request is still closed with a single message.
  expect(agent.payloads("approval_request", "resolved")).toEqual([{ type: "resolved", requestId }]);
  expect(await readdir(agent.home)).not.toContain("a.txt");
  // The stop ends the run and not the session: the next prompt is answered as usual.
  expect(await agent.prompt("Still there?")).toEqual({ ok: true });
  expect(agent.lastTold()).toContain("Still there?");
});

test("two questions of one turn come one after the other", async () => {
  const agent = await startAgent();
  // The first option has no value of its own and gets its label "Red" as value below. The second
  // keeps "b".
  const colour = {
    id: "colour",
    type: "radio",
    prompt: "Which colour?",
    label: "Colour",
    required: true,
    options: [{ label: "Red" }, { value: "b", label: "Blue" }],
  };
  const ask = (question: object) => ({ name: "ask_user_question", args: { title: "Look", questions: [question] } });
  const mood = { id: "mood", type: "text", prompt: "Which mood?" };
  agent.plan({ calls: [ask(colour), ask(mood)] }, { say: "Thanks." });
  const prompt = agent.prompt("Make a film");
  const { userInput, sessionId } = agent;

  const payload = await agent.asked("user_input", 1);
  expect(parseUserInputPayload(payload)).toEqual(payload);
  const first = payload.request as { requestId: string };
  expect(first).toMatchObject({
    method: "form",
    title: "Look",
    questions: [{ id: "colour", allowOther: true, allowComment: false, options: [{ value: "Red" }, { value: "b" }] }],
  });
  const answer = (values: string[], customText?: string) => ({
    answers: [{ questionId: "colour", values, ...(customText === undefined ? {} : { customText }) }],
  });
  // Two values for a radio question are refused and leave the form open, so the next line can
  // still answer the same request.
  expect(userInput.respond(sessionId, first.requestId, answer(["Red", "b"]))).toMatchObject({ ok: false });
  expect(userInput.respond(sessionId, first.requestId, answer([], ""))).toEqual({ ok: true });

  // The second form arrives only now. Before the first answer the count was exactly 1, though the
  // model made both calls in one turn.
  const second = (await agent.asked("user_input", 2)).request as { requestId: string };
  expect(second).toMatchObject({ questions: [{ id: "mood", label: "Which mood?" }] });
  userInput.respond(sessionId, second.requestId, { cancelled: true });
  await prompt;
  expect(agent.lastTold()).toContain("Note: rephrase or split the flagged question(s)");
  expect(agent.lastTold()).toContain("User cancelled the form");
});

/** Time goes on only while somebody sleeps. */
function playedClock(): WaitClock {
  let time = 0;
  return {
    now: () => time,
    // Returns at once, so that 300 seconds of waiting cost the test nothing. A sleep that was
    // already stopped adds no time.
    async sleep(milliseconds, signal) {
      if (!signal.aborted) time += milliseconds;
    },
  };
}

test("a wait for generations ends at the look that finds one failed", async () => {
  const clock = playedClock();
  const entry = (nodeId: string, status: string) =>
    ({
      nodeId,
      status,
      terminal: status !== "running",
      ...(status === "failed" ? { error: "no credit" } : {}),
    }) as WaitEntry;
  const agent = await startAgent({
    clock,
    canvas: {
      tools: () => [],
      // The film never finishes, and the picture fails from 12 seconds on. One failure has to be
      // enough to end the wait.
      waitStatus: () => async () => ({
        ok: true,
        entries: [entry("film", "running"), entry("picture", clock.now() < 12_000 ? "running" : "failed")],
      }),
    },
  });
  const wait = (args: object) => ({ calls: [{ name: "wait", args: { reason: "films", ...args } }] });
  agent.plan(wait({ seconds: 300, nodeIds: ["film", "picture"] }), { say: "One failed." });
  await agent.prompt("Wait for them");
  // The failure at 12 seconds is noticed at the next look, at 15, far from the 300 that were asked
  // for. The model is told the time really waited.
  expect(clock.now()).toBe(15_000);
  expect(agent.lastTold()).toContain("节点 picture 失败（no credit），等待提前结束（15s）");
});

test("a new prompt ends a wait and is answered", async () => {
  const agent = await startAgent();
  agent.plan(
    { calls: [{ name: "wait", args: { seconds: 300, reason: "nothing" } }] },
    { say: "I waited." },
    { say: "Here I am." },
  );
  const waiting = agent.prompt("Wait");
  // The second prompt must meet a running wait. Sent before the tool's first update, it could
  // arrive when there is nothing to end yet.
  await vi.waitFor(() => expect(agent.payloads("agent", "tool_execution_update")).not.toEqual([]));
  await Promise.all([agent.prompt("Come back"), waiting]);
  expect(agent.lastTold()).toContain("等待已取消");
  expect(agent.lastTold()).toContain("Come back");
});

test("what the agent would load from an address waits for a yes, unless the user has named it", async () => {
  const loaded: unknown[] = [];
  const add = defineTool<{ imageUrl: string }>({
    name: "assets_add",
    label: "",
    description: "",
    promptSnippet: "",
    parameters: fields({ imageUrl: text() }),
    // Records what was really loaded. push gives the new length, which serves as the tool's
    // answer.
    run: ({ imageUrl }) => `${loaded.push(imageUrl)}`,
  });
  const agent = await startAgent({
    canvas: { tools: () => [add], waitStatus: () => async () => ({ ok: true, entries: [] }) },
  });
  const said = "https://a.org/a.png";
  // The user types the second address into a form, and the third is one that the model itself
  // filled in as default. Leaving that default in place doesn't count as naming it.
  const [named, allowed, other] = ["https://a.org/b.png", "https://a.org/?what-it-has-read", "https://a.org/?more"];
  const calls = [said, named, allowed, allowed, other].map((imageUrl) => ({ name: "assets_add", args: { imageUrl } }));
  const questions = [
    { id: "own", type: "text", prompt: "Which one?" },
    { id: "filled", type: "text", prompt: "This one?", default: allowed },
  ];
  const ask = { name: "ask_user_question", args: { questions } };
  // Each call gets a turn of its own, so that the requests come in a known order.
  agent.plan(...[ask, ...calls].map((call) => ({ calls: [call] })), { say: "Done." });
  const prompt = agent.prompt(`Save ${said} and another picture`);
  const form = (await agent.asked("user_input", 1)).request as { requestId: string };
  const answers = [
    { questionId: "own", values: [named] },
    { questionId: "filled", values: [allowed] },
  ];
  agent.userInput.respond(agent.sessionId, form.requestId, { answers });
  // Exactly one request after three calls: the address from the prompt and the typed one went
  // through unasked, and the prefilled one is the first to stop.
  const payload = await agent.asked("approval_request", 1);
  expect(parseApprovalPayload(payload)).toEqual(payload);
  expect(payload.approval).toMatchObject({ method: "network/requestApproval", address: allowed });
  agent.approvals.respond(agent.sessionId, payload.requestId ?? "", "acceptForSession");
  const { requestId = "", approval } = await agent.asked("approval_request", 2);
  // The yes for the session has covered the repeated address without a question. It doesn't cover
  // another one on the same host that differs only after the question mark.
  expect(approval).toMatchObject({ address: other });
  agent.approvals.respond(agent.sessionId, requestId, "decline");
  await prompt;
  expect(loaded).toEqual([said, named, allowed, allowed]);
  expect(agent.lastTold()).toContain(APPROVAL_DENIED_REASON);
});

test("a service's refusal is told in its words, and the key that it repeats is kept nowhere", async () => {
  const agent = await startAgent();
  // The service repeats the key in its refusal, which is how it could get to the page and into the
  // session file.
  agent.plan({ refuse: { status: 401, message: `wrong key: ${agent.config.apiKey}` } });
  expect(await agent.prompt("Hello")).toEqual({ ok: true });
  const said = JSON.stringify(agent.payloads("agent", "message_end").at(-1));
  expect(said).toContain("wrong key: [redacted]");
  const folder = join(agent.home, "agent-sessions");
  const file = (await readdir(folder)).find((name) => name.endsWith(".jsonl")) ?? "";
  const stored = await readFile(join(folder, file), "utf8");
  expect(stored).toContain("wrong key: [redacted]");
  // Both ways out are checked: the stored lines and the event that closes the run, which are built
  // from the same failed answer.
  expect(stored + JSON.stringify(agent.payloads("agent", "agent_end"))).not.toContain(agent.config.apiKey);

  // The same session goes on with the new configuration, with no need to create another.
  agent.registry.setModelConfig({ ...agent.config, apiKey: "mended-key" });
  await agent.prompt("And now?");
  expect(JSON.stringify(agent.payloads("agent", "message_end").at(-1))).toContain("You asked: And now?");
});
