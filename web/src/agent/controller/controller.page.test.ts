/*
 * Plays whole conversations through the agent controller and the real stores, with `PlayedAgent`
 * in the place of the host. Each test sets what the host answers to a call, serves a canvas, and
 * tells events as the host would, then looks at the stores and at the arguments of the calls. Many
 * hold an answer back with `later`, to fix the order in which overlapping work ends. What is
 * opened goes into `open` and is closed again after each test, before the stores are reset.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createBoard } from "../../canvas/open/board.ts";
import { type LentCanvas, lendCanvas } from "../../canvas/open/canvas-host.ts";
import { useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import { DEFAULT_AI_CONFIG } from "../../generation/config/defaults.ts";
import { useAiSourceStore } from "../../generation/sources/ai-source-store.ts";
import { decodeBase64 } from "../../lib/base64.ts";
import type { AgentSessionEntry, AgentSessionSummary, Outcome } from "../../lib/desktop/agent.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { entriesOf, PlayedAgent, sessionOf, storedMessage } from "../played-agent.ts";
import { followAgentSessions } from "../root-listener.ts";
import { useConversationStore } from "../state/conversation-store.ts";
import { type PromptAttachment, useAgentPanelStore } from "../state/panel-store.ts";
import { activeRequests, isAgentBusyOn, useAgentSessionsStore } from "../state/sessions-store.ts";
import { nameCanvas } from "./canvas-title.ts";
import { type ControllerOptions, createAgentController } from "./create-controller.ts";
import { type SentFiles, sendFiles } from "./send-files.ts";

const reset = () => {
  // The `true` replaces the whole state instead of merging, so that nothing a test added is left
  // over.
  useAgentPanelStore.setState(useAgentPanelStore.getInitialState(), true);
  useAgentSessionsStore.setState(useAgentSessionsStore.getInitialState(), true);
  useConversationStore.setState(useConversationStore.getInitialState(), true);
  useAiConfigStore.setState(useAiConfigStore.getInitialState(), true);
  useAiSourceStore.setState(useAiSourceStore.getInitialState(), true);
  useProjectStore.setState(useProjectStore.getInitialState(), true);
};

const conversation = useConversationStore.getState;
const sessions = useAgentSessionsStore.getState;
/**
 * One list for each turn: the prompt's text, then the text of each item, or false for an item
 * without one.
 */
const texts = () =>
  conversation().transcript.map(({ prompt, items }) => [
    prompt?.text,
    ...items.map((item) => "text" in item && item.text),
  ]);
/**
 * What has to be closed after the test, in the order in which it was opened.
 */
const open: (() => void)[] = [];
let agent: PlayedAgent;
let canvases: [string, string];

beforeEach(() => {
  reset();
  // A key on every channel makes the configuration complete enough to send; one test takes the
  // keys away again to see the refusal.
  const channels = DEFAULT_AI_CONFIG.channels.map((channel) => ({ ...channel, apiKey: "key" }));
  useAiConfigStore.setState({ config: { ...DEFAULT_AI_CONFIG, channels } });
  useAiSourceStore.setState({ status: "ready" });
  const { projectId, canvasId } = useProjectStore.getState().createProject("P");
  useProjectStore.getState().setProjectWorkspacePath(projectId, "/p");
  canvases = [canvasId, useProjectStore.getState().createCanvas(projectId)];
  agent = new PlayedAgent();
  // This listener carries the host's events into the stores, so it has to be there before any test
  // tells one.
  open.push(followAgentSessions({ agent: agent.bridge }));
});
afterEach(() => {
  // Last opened, first closed: the controllers go before the listener set up in `beforeEach`. The
  // `splice` empties the list for the next test.
  for (const close of open.splice(0).reverse()) close();
  reset();
});

/**
 * Naming is switched off by default, so that a first prompt doesn't ask a model for a title.
 */
const start = (options: Partial<ControllerOptions> = {}) =>
  createAgentController({ agent: agent.bridge, nameCanvas: async () => {}, ...options });
/** Serves a canvas as the panel does, and waits until its conversation is there. */
async function serve(controller: ReturnType<typeof start>, canvasId: string) {
  open.push(controller.serve(canvasId));
  // The calls add up over a test, so for a second canvas this holds at once, and it is `settle`
  // that gives the opening its time.
  await vi.waitFor(() => expect(agent.argumentsOf("listSessions").length).toBeGreaterThan(0));
  await settle();
}
/**
 * A real pause of a few milliseconds, in which promises that are already resolved run their
 * course.
 */
const settle = () => new Promise((resolve) => setTimeout(resolve, 5));
/**
 * An answer that the test gives when it wants to. Each call of `answer` gets the same promise,
 * which stays pending until `resolve`.
 */
function later<T>() {
  let resolve: (value: T) => void = () => {};
  const promise = new Promise<T>((done) => {
    resolve = done;
  });
  return { answer: () => promise, resolve: (value: T) => resolve(value) };
}

test("the first prompt makes a conversation, and no other is taken until all is settled", async () => {
  const controller = start();
  await serve(controller, canvases[0]);
  const run = later<Outcome>();
  // The host's outcome is held back, yet `send` below answers true: it waits for the prompt to be
  // on its way, not for the run to end.
  agent.answer("prompt", run.answer);
  const mentions = [{ marker: "@Image 3", nodeId: "n3" }];
  // The spaces around the text are dropped. The node list is added only to what the host gets; the
  // transcript and the title keep the plain text.
  expect(await controller.send({ text: " Draw @Image 3 ", mentions })).toBe(true);
  expect(agent.argumentsOf("createSession")).toEqual([
    [{ scope: expect.objectContaining({ canvasId: canvases[0] }), title: "Draw @Image 3", workspacePath: "/p" }],
  ]);
  expect(agent.argumentsOf("prompt")[0]).toMatchObject([
    "new0",
    { text: "Draw @Image 3\n\nMentioned canvas nodes:\n- @Image 3: n3" },
  ]);
  expect(texts()).toEqual([["Draw @Image 3"]]);

  agent.tell("new0", { type: "agent_start" });
  agent.tell("new0", { type: "message_start", message: { role: "assistant", content: [] } });
  agent.tell("new0", {
    type: "message_update",
    message: { role: "assistant", content: [{ type: "text", text: "Here" }] },
  });
  expect(isAgentBusyOn(sessions(), canvases[0])).toBe(true);
  // A prompt during a run is refused, but not lost: it comes back as the canvas's draft.
  expect(await controller.send({ text: "More" })).toBe(false);
  expect(conversation()).toMatchObject({ phase: "running", error: translate("agent.pi.sessionBusy") });
  expect(useAgentPanelStore.getState().takeHanded(canvases[0], false)?.text).toBe("More");

  const usage = { input: 5, output: 7 };
  // The end of the answer completes the turn, but the host may still compact the conversation.
  // Only "agent_settled" makes the panel idle.
  agent.tell("new0", { type: "agent_end", messages: [{ role: "assistant", usage }] });
  agent.tell("new0", { type: "compaction_start", reason: "threshold" });
  expect(conversation().phase).toBe("running");
  expect(conversation().transcript[0]?.completedAt).toBeDefined();
  agent.tell("new0", { type: "agent_settled" });
  // The usage told above has no cached count, which is shown as 0.
  expect(conversation()).toMatchObject({ phase: "idle", tokenUsage: { input: 5, cached: 0, output: 7 } });
  expect(texts()[0]?.[1]).toBe("Here");

  // The answer to the first prompt comes after the user has sent the next.
  agent.answer("prompt", later<Outcome>().answer);
  await controller.send({ text: "Next" });
  // This late outcome belongs to the first prompt and mustn't end the run of the second.
  run.resolve({ ok: true });
  await settle();
  expect(conversation().phase).toBe("running");
  // The second prompt went into the conversation that was already there.
  expect(agent.argumentsOf("createSession").length).toBe(1);
  expect(conversation().logs.some(({ title }) => title === translate("agent.ttfb"))).toBe(true);
});

test("an opening that another one overtook changes nothing", async () => {
  const [a, b] = canvases;
  agent.sessions = [sessionOf("sa", a), sessionOf("sb", b, { status: "running" })];
  agent.entries.sb = entriesOf(storedMessage("u", "user", "Of B"));
  const controller = start();
  const slow = later<{ summary: AgentSessionSummary; entries: [] }>();
  // The opening for the first canvas hangs, and the panel leaves that canvas before it is
  // answered.
  agent.answer("openSession", slow.answer);
  const leave = controller.serve(a);
  await settle();
  leave();
  // Replaces the answer for calls from now on; the hanging one keeps its own.
  agent.answer("openSession", async () => ({ summary: agent.sessions[1], entries: agent.entries.sb }));
  await serve(controller, b);
  // The overtaken opening is answered last. Were it still heeded, "sa" would take the panel from
  // "sb".
  slow.resolve({ summary: agent.sessions[0] as AgentSessionSummary, entries: [] });
  await settle();
  expect([sessions().activeSessionId, texts(), conversation().phase]).toEqual(["sb", [["Of B"]], "running"]);
  // The conversation that was overtaken isn't even told an approval mode.
  expect(agent.argumentsOf("setApprovalMode")).toEqual([["sb", "confirm_changes"]]);
});

test("a prompt goes to the canvas on which it was sent, with what was selected there, wherever the user is by then", async () => {
  const [a, b] = canvases;
  const stored = later<SentFiles>();
  // Storing the files hangs, which keeps the prompt from going out while the selection and the
  // canvas change.
  const controller = start({ sendFiles: stored.answer });
  const leave = controller.serve(a);
  await settle();
  const board = createBoard();
  open.push(lendCanvas(a, { board } as LentCanvas));
  // This selection stands when the prompt is sent, and has to reach the host in spite of the
  // change two lines on.
  board.set({ selectedNodeIds: new Set(["meant"]) });
  const sending = controller.send({ text: "For A" });
  board.set({ selectedNodeIds: new Set(["later"]) });
  await settle();
  leave();
  await serve(controller, b);
  expect(conversation().phase).toBe("idle");
  // Only now can the prompt go out, with the other canvas already in the panel.
  stored.resolve({ shown: [], images: [], files: [], stored: [] });
  expect(await sending).toBe(true);
  expect(agent.argumentsOf("prompt")).toMatchObject([["new0", { selectedNodeIds: ["meant"] }]]);
  expect(sessions().sessions[0]?.scope.canvasId).toBe(a);
  // The second canvas shows nothing of the conversation made for the first.
  expect([sessions().activeSessionId, texts()]).toEqual([null, []]);
});

test("a conversation that is made for another canvas leaves the one in the panel alone", async () => {
  const [a, b] = canvases;
  agent.sessions = [sessionOf("sb", b)];
  agent.entries.sb = entriesOf(storedMessage("u", "user", "Of B"), storedMessage("a", "assistant", "Yes"));
  const told = later<void>();
  // Holds the sending back at a later point than the files do: while the model is being set for
  // the conversation.
  agent.answer("setModelConfig", told.answer);
  const controller = start();
  const leave = controller.serve(a);
  await settle();
  const sending = controller.send({ text: "For A" });
  await settle();
  leave();
  const slow = later<{ summary: AgentSessionSummary; entries: AgentSessionEntry[] }>();
  // The second canvas is still opening its own conversation when the prompt for the first goes
  // out, so both are under way at once.
  agent.answer("openSession", slow.answer);
  await serve(controller, b);
  // The order matters: the sending ends first, while the panel has no conversation yet that it
  // could be taken for.
  told.resolve();
  expect(await sending).toBe(true);
  slow.resolve({ summary: sessionOf("sb", b), entries: agent.entries.sb });
  await settle();
  expect(agent.argumentsOf("prompt").map(([id]) => id)).toEqual(["new1"]);
  expect([sessions().activeSessionId, texts(), conversation().phase]).toEqual(["sb", [["Of B", "Yes"]], "idle"]);
});

test("a prompt from another page is sent with its files once its canvas is shown", async () => {
  const photo: PromptAttachment = {
    id: "1",
    name: "a.png",
    kind: "image",
    mimeType: "image/png",
    file: new Blob(["x"]),
  };
  // Submitted before there is a controller, so it waits in the panel's store.
  useAgentPanelStore.getState().submitPrompt(canvases[0], "", [photo]);
  const taken: unknown[] = [];
  const controller = start({
    async sendFiles(attachments) {
      taken.push(...attachments);
      return {
        shown: [{ ...photo, size: 1 }],
        images: [{ type: "image", data: "eA==", mimeType: "image/png" }],
        files: [],
        stored: [],
      };
    },
  });
  // Another canvas has to leave the waiting prompt alone.
  await serve(controller, canvases[1]);
  expect(taken).toEqual([]);
  await serve(controller, canvases[0]);
  expect(taken).toEqual([photo]);
  const [, input] = agent.argumentsOf("prompt")[0] ?? [];
  // The prompt had files but no text, so a standard sentence stands in for the text.
  expect(input).toMatchObject({ text: translate("agent.eventMore.attachmentPrompt"), images: [{ data: "eA==" }] });
  expect(conversation().transcript[0]?.prompt?.attachments).toMatchObject([{ name: "a.png" }]);
});

test("without a model, or refused by the host, a prompt comes back to the composer", async () => {
  const controller = start();
  await serve(controller, canvases[0]);
  const back = () => useAgentPanelStore.getState().takeHanded(canvases[0], false)?.text;
  const { config } = useAiConfigStore.getState();
  // The defaults have no keys, so the prompt fails before any conversation is made.
  useAiConfigStore.setState({ config: DEFAULT_AI_CONFIG });
  expect(await controller.send({ text: "One" })).toBe(false);
  expect([back(), conversation().error]).toEqual(["One", translate("agent.pi.notConfigured")]);

  useAiConfigStore.setState({ config });
  // The refusal comes twice, as the outcome of the call and as an event, but stands only once in
  // the transcript.
  agent.answer("prompt", async () => ({ ok: false, error: "no such model" }));
  await controller.send({ text: "Two" });
  agent.tell("new0", { type: "error", message: "no such model" }, "error");
  await settle();
  expect([back(), texts(), conversation().phase]).toEqual(["Two", [["Two", "no such model"]], "idle"]);

  agent.answer("prompt", async () => {
    // The host has stored the prompt before the call fails. It isn't handed back then, as sending
    // it again would double it; the error stands in its turn.
    agent.tell("new0", { type: "entry_appended", entry: storedMessage("u3", "user", "Three") });
    throw new Error("lost");
  });
  await controller.send({ text: "Three" });
  await settle();
  expect([back(), texts().at(-1)]).toEqual([undefined, ["Three", "lost"]]);

  agent.answer("prompt", async () => {
    // The run had begun when the connection broke, so it counts as still going: no draft, no error
    // in the turn, and the phase stays "running".
    agent.tell("new0", { type: "agent_start" });
    throw Object.assign(new Error("The connection to the host was lost"), { code: "host_connection_lost" });
  });
  await controller.send({ text: "Four" });
  await settle();
  expect([back(), texts().at(-1), conversation().phase]).toEqual([undefined, ["Four"], "running"]);
});

test("Stop holds back a prompt that isn't out yet, and ends a run that is", async () => {
  const stored = later<SentFiles>();
  const controller = start({ sendFiles: stored.answer });
  await serve(controller, canvases[0]);
  const sending = controller.send({ text: "Wait" });
  await settle();
  // The files are still being stored, so there is no run to abort. The prompt is held back once
  // they are done, and returns as the draft.
  await controller.stop();
  stored.resolve({ shown: [], images: [], files: [], stored: [] });
  expect(await sending).toBe(false);
  expect(useAgentPanelStore.getState().takeHanded(canvases[0], false)?.text).toBe("Wait");

  agent.answer("prompt", later<Outcome>().answer);
  expect(await controller.send({ text: "Go" })).toBe(true);
  const aborted = later<void>();
  agent.answer("abort", aborted.answer);
  // Not awaited, to see the state between the wish to stop and the host's answer: still running,
  // but already marked as stopped.
  const stopping = controller.stop();
  expect(conversation()).toMatchObject({ phase: "running", activity: "agent.pi.stopped" });
  aborted.resolve();
  await stopping;
  expect(conversation().phase).toBe("idle");
});

test("who wants to be asked again is asked on every canvas", async () => {
  const [a, b] = canvases;
  agent.sessions = [sessionOf("sa", a), sessionOf("sb", b, { status: "running", hasUnfinishedOperation: true })];
  const controller = start();
  await serve(controller, a);
  sessions().setListed({ sessions: agent.sessions, unreadable: [] });
  // Opening the conversation sets a mode too; the calls up to here are left out of the comparison.
  const before = agent.argumentsOf("setApprovalMode").length;
  // Full access is given to the conversation in the panel alone, while the return to asking also
  // reaches "sb", which is at work on the other canvas.
  await controller.setApprovalMode("full_access");
  await controller.setApprovalMode("confirm_changes");
  expect(agent.argumentsOf("setApprovalMode").slice(before)).toEqual([
    ["sa", "full_access"],
    ["sa", "confirm_changes"],
    ["sb", "confirm_changes"],
  ]);
});

test("all that a session waits for is kept, on every page, and answered once", async () => {
  agent.sessions = [sessionOf("s", canvases[0])];
  const controller = start();
  await serve(controller, canvases[0]);
  const ask = (requestId: string) =>
    agent.tell(
      "s",
      { type: "request", requestId, approval: { method: "exec/command/requestApproval", command: requestId } },
      "approval_request",
    );
  ask("r1");
  ask("r2");
  // The same request told again isn't listed a second time, and the order stays that of the first
  // telling.
  ask("r1");
  expect(activeRequests(sessions()).approvals.map(({ requestId }) => requestId)).toEqual(["r1", "r2"]);
  agent.answer("respondToApproval", async () => ({ ok: false, error: "gone" }));
  await controller.decide("r1", "accept");
  // A refused answer clears the mark, so that the request can be decided again.
  expect(activeRequests(sessions()).approvals[0]?.deciding).toBeUndefined();
  const slow = later<Outcome>();
  agent.answer("respondToApproval", slow.answer);
  // Neither is awaited, so the second decision meets the first still under way and is dropped. The
  // 2 calls are the refused one and this one.
  void controller.decide("r1", "accept");
  void controller.decide("r1", "decline");
  expect(agent.argumentsOf("respondToApproval").length).toBe(2);
  agent.tell("s", { type: "resolved", requestId: "r1" }, "approval_request");
  // "r2" is still open, so the session goes on waiting; only the last one resolved lets it run.
  expect(sessions().sessions[0]?.status).toBe("waiting_approval");
  agent.tell("s", { type: "resolved", requestId: "r2" }, "approval_request");
  expect(sessions().sessions[0]?.status).toBe("running");
});

test("a conversation that the host goes on with under a new id stays in the panel", async () => {
  agent.sessions = [sessionOf("s", canvases[0])];
  await serve(start(), canvases[0]);
  const entries = entriesOf(storedMessage("u", "user", "Kept"));
  // The event comes under the new id and names the old one, which is how the panel knows that its
  // own conversation is meant.
  agent.tell("s2", { type: "session_info_changed", replacedSessionId: "s", entries });
  expect([sessions().activeSessionId, texts()]).toEqual(["s2", [["Kept"]]]);
});

test("a conversation that is closed at work doesn't come back with its end", async () => {
  agent.sessions = [sessionOf("s", canvases[0], { status: "running", hasUnfinishedOperation: true })];
  const controller = start();
  await serve(controller, canvases[0]);
  // The end of the run is told while the conversation is being closed. It mustn't bring the
  // session back into the list.
  agent.answer("abort", async () => agent.tell("s", { type: "agent_end" }));
  await controller.closeSession("s");
  await settle();
  expect([sessions().sessions, sessions().activeSessionId, conversation().phase]).toEqual([[], null, "idle"]);
  expect(agent.argumentsOf("closeSession")).toEqual([["s"]]);
});

test("a long answer in thousands of pieces costs the page little", async () => {
  agent.sessions = [sessionOf("s", canvases[0])];
  // Users and assistant take turns, which makes 500 turns of history.
  const old = Array.from({ length: 1000 }, (_, at) => storedMessage(`e${at}`, at % 2 ? "assistant" : "user", `m${at}`));
  agent.entries.s = entriesOf(...old);
  await serve(start(), canvases[0]);
  const before = conversation().transcript;
  agent.tell("s", { type: "message_start", message: { role: "assistant", content: [] } });
  // 8 characters repeated 8000 times are 64000, just what 4000 pieces of 16 use up.
  const answer = "word <b ".repeat(8000);
  const began = performance.now();
  for (let piece = 1; piece <= 4000; piece++) {
    const text = answer.slice(0, piece * 16);
    // Each update carries the whole text so far, not only the new piece, so work that grows with
    // the text or the history adds up quickly.
    agent.tell("s", { type: "message_update", message: { role: "assistant", content: [{ type: "text", text }] } });
  }
  // Half a millisecond for each update on average.
  expect(performance.now() - began).toBeLessThan(2000);
  expect(conversation().transcript.slice(0, -1)).toEqual(before.slice(0, -1));
  // The same object, not merely an equal one: a turn that didn't change is not built again.
  expect(conversation().transcript[0]).toBe(before[0]);
});

test("old conversations are forgotten only once the host has them", async () => {
  const key = "lumavane:pi-agent-history";
  // The second message has no text, and the list stored below also holds an entry that is no
  // conversation at all. Both are left out of what is imported.
  const messages = [{ role: "user", text: "Hi" }, { role: "system" }];
  const old = { id: "old", title: "T", createdAt: 5, updatedAt: 9, messages };
  localStorage.setItem(key, JSON.stringify({ state: { sessions: [old, "broken"] }, version: 0 }));
  agent.answer("importLegacySessions", async () => ({ ok: false, error: "full disk" }));
  await serve(start(), canvases[0]);
  expect(conversation().error).toContain("full disk");
  // After a failed import the stored copy stays, so a later start can try again.
  expect(localStorage.getItem(key)).not.toBeNull();
  const imported = sessionOf("old", "");
  agent.answer("importLegacySessions", async () => ({ ok: true, imported: 1, sessions: [imported] }));
  // A new controller makes the second attempt, as after a reload of the page.
  await serve(start(), canvases[0]);
  expect(agent.argumentsOf("importLegacySessions").at(-1)).toEqual([
    [{ ...old, scope: "default", messages: [{ role: "user", text: "Hi" }] }],
  ]);
  expect([localStorage.getItem(key), sessions().sessions]).toEqual([null, [imported]]);
});

test("a picture goes out under its real type, as a JPEG when not every model reads that", async () => {
  const bitmap = new OffscreenCanvas(40, 20);
  bitmap.getContext("2d")?.fillRect(0, 0, 9, 9);
  const png = await bitmap.convertToBlob();
  const attachment = (name: string, file: Blob): PromptAttachment => ({
    id: name,
    name,
    kind: "image",
    mimeType: file.type,
    file,
  });
  const gif = decodeBase64("R0lGODlhAQABAAAAACwAAAAAAQABAAACAkQBADs=");
  const files = [
    attachment("a.png", png),
    attachment("b.bmp", new Blob([png], { type: "image/bmp" })),
    attachment("b.gif", new Blob([gif], { type: "image/gif" })),
  ];
  const { images, shown } = await sendFiles(files, { projectId: "p", canvasId: canvases[0] });
  // The start of the data is compared beside the type, so a picture that was only relabelled would
  // fail.
  expect(images?.map(({ mimeType, data }) => [mimeType, data.slice(0, 4)])).toEqual([
    ["image/png", "iVBO"],
    ["image/png", "iVBO"],
    ["image/jpeg", "/9j/"],
  ]);
  // All three are stored as assets too, under their own names.
  expect(shown.map(({ name, assetRef }) => [name, assetRef?.backend])).toEqual([
    ["a.png", "indexeddb"],
    ["b.bmp", "indexeddb"],
    ["b.gif", "indexeddb"],
  ]);
});

test("the first prompt names an unnamed canvas, unless the user was faster", async () => {
  const [a, b] = canvases;
  const { findCanvas, renameCanvas, projects } = useProjectStore.getState();
  const titleOf = (canvasId: string) => findCanvas(canvasId)?.canvas.title;
  // The translated "untitled" counts as no name, so this canvas may still be named.
  renameCanvas(projects[0]?.id ?? "", a, translate("canvas.canvas.untitled"));
  // A blank prompt asks no model: the title is the file's name and not what the function would
  // answer.
  await nameCanvas(b, " ", "photo.png", async () => "never asked");
  expect(titleOf(b)).toBe("photo.png");
  const title = later<string>();
  const naming = nameCanvas(a, "A night train", "", title.answer);
  // The user renames the canvas while the model is still thinking, and the late title has to give
  // way.
  renameCanvas(projects[0]?.id ?? "", a, "Mine");
  title.resolve("Night train");
  await naming;
  expect(titleOf(a)).toBe("Mine");
});
