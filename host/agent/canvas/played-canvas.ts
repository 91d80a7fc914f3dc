/*
 * Plays the page's side of the canvas, so that tests can run the host's own canvas code against a
 * fake shell and a played model. call plans what the model does and prompts the session; the tools
 * then push operations to the page, where the wrapped push notes them and answers with receipts.
 * tell and answerWith change what later prompts and pushes go by. The page never applies an
 * operation, so the snapshot stays as the test last told it. Each agent has a temporary home,
 * which stop removes.
 */
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { AGENT, type AgentSessionEnvelope } from "#lib/desktop/agent.ts";
import type { AgentCanvasNode, AgentCanvasSnapshot, AgentOpsRequest } from "#lib/desktop/agent-canvas.ts";
import { forgetScenes, planScenes } from "../../../tests/stand-ins/text-model.ts";
import type { CanvasOpReceipt } from "../../../web/src/types/canvas.ts";
import { createLibraryAssetStore } from "../../assets/library-store.ts";
import { createHostContext } from "../../context.ts";
import { createFakeShell } from "../../shell/fake.ts";
import type { WaitClock } from "../extensions/wait-for-nodes.ts";
import { CANVAS, removeHome, startModel, startRegistry, temporaryHome } from "../sessions/test-agent.ts";
import { startAgentCanvas } from "./start.ts";
import type { SessionFiles } from "./tools/files.ts";

type Op = { type: string } & Record<string, unknown>;
/** What the played page makes of one operation; without more it was applied. */
export type AnswerOp = (op: Op) => Partial<CanvasOpReceipt> | undefined;

export const node = (id: string, type: string, metadata: AgentCanvasNode["metadata"] = {}): AgentCanvasNode => ({
  id,
  type,
  title: id,
  position: { x: 100, y: 200 },
  width: 10,
  height: 10,
  metadata,
});

/** An agent on a played model, before a page that answers for its canvas. */
export async function startCanvasAgent({ clock, files }: { clock?: WaitClock; files?: SessionFiles } = {}) {
  const home = await temporaryHome();
  const shell = createFakeShell();
  const host = createHostContext(shell, { env: {}, platform: "linux" }, home);
  host.windows.createWindow();
  const page = shell.windows[0]?.page;
  if (!page) throw new Error("no window");

  const asked: Op[][] = [];
  let answerOp: AnswerOp | "nothing" = () => undefined;
  const push = page.push;
  page.push = (channel, ...args) => {
    // The page's own push still runs, so whatever it does with an envelope is unchanged.
    push(channel, ...args);
    const { sessionId, kind, payload } = args[0] as AgentSessionEnvelope;
    if (channel !== AGENT.onSessionEvent.channel || kind !== "ops") return;
    const { ops, requestId } = payload as AgentOpsRequest;
    // A copy, so that a later change to the operations can't alter what a test compares. It is
    // taken before the check for "nothing", so lists that get no answer are noted too.
    asked.push(structuredClone(ops) as Op[]);
    if (answerOp === "nothing") return;
    // The answer is spread last and overrides the defaults: for the second operation { status:
    // "skipped" } gives opIndex 1, its own type and the status skipped.
    const receipts = (ops as Op[]).map((op, opIndex) => ({
      opIndex,
      opType: op.type ?? "unknown",
      status: "applied",
      ...(answerOp as AnswerOp)(op),
    }));
    // Nothing waits for this here, because push runs inside emit, which starts waiting for
    // receipts only after its send has returned.
    void page.invoke(AGENT.sendOpsReceipts.channel, sessionId, requestId, receipts);
  };

  const library = createLibraryAssetStore({ root: join(home, "library") });
  const canvas = await startAgentCanvas(host, library, files && (() => files));
  const model = await startModel();
  const { registry } = startRegistry(home, { canvas, clock });
  registry.setModelConfig(model.config);
  const { sessionId } = await registry.createSession({ scope: CANVAS, workspacePath: home });
  let selectedNodeIds: string[] | undefined;
  const tell = (snapshot: Partial<AgentCanvasSnapshot>) => {
    // Kept for the next prompt. A snapshot that names no selection clears the earlier one.
    ({ selectedNodeIds } = snapshot);
    page.send(AGENT.setCanvasSnapshot.channel, CANVAS, { ...CANVAS, ...snapshot });
  };
  const write = (text: string) => registry.prompt(sessionId, { text, ...(selectedNodeIds && { selectedNodeIds }) });

  return {
    page,
    library,
    model,
    sessionId,
    /** Each list that the agent sent. */
    asked,
    tell,
    /** The user sends this, with what he has selected by then. */
    write,
    answerWith(answer: AnswerOp | "nothing") {
      answerOp = answer;
    },
    /** The model makes these calls at once; gives what it reads as their results. */
    async call(...calls: [name: string, args: object][]): Promise<string[]> {
      const scene = { calls: calls.map(([name, args]) => ({ name, args })) };
      // Scenes that an earlier call left unplayed would otherwise be played in place of this one.
      forgetScenes();
      planScenes(model.config.apiKey, [scene, { say: "Done." }]);
      const outcome = await write(`Work ${randomUUID()}`);
      if (!outcome.ok) throw new Error(outcome.error);
      // The last request is the one that the model answers with "Done.", so it already holds the
      // results of the calls.
      const { messages = [] } = (model.requests.at(-1)?.body ?? {}) as {
        messages?: { role: string; content: unknown }[];
      };
      // The history also holds the results of earlier prompts. After three single calls there are
      // three tool messages, and only the last belongs to this one.
      const results = messages.filter(({ role }) => role === "tool").slice(-calls.length);
      return results.map(({ content }) => textOf(content));
    },
    abort: () => registry.abort(sessionId),
    async stop() {
      // The sessions end first, while the canvas, the model and the library that they use are
      // still there. The home goes last, once the library in it is closed.
      await registry.dispose();
      canvas.stop();
      await Promise.all([model.close(), library.close()]);
      await removeHome(home);
    },
  };
}
export type CanvasAgent = Awaited<ReturnType<typeof startCanvasAgent>>;

/**
 * Content is either a plain string or a list of parts; parts without text add nothing.
 */
function textOf(content: unknown): string {
  if (typeof content === "string") return content;
  return (content as { text?: string }[]).map(({ text = "" }) => text).join("");
}
