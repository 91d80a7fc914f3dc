import type { AgentSession, AgentSessionRuntime } from "@earendil-works/pi-coding-agent";
import { toSessionEntry } from "#lib/agent/entries.ts";
import { sessionStatusFromAgentEvent } from "#lib/agent/envelope.ts";
import type { AgentModelConfig } from "#lib/desktop/agent.ts";
import type { AgentModel, CreateRuntime, ResolveModel, SendEnvelope, SessionRuntimeItem } from "../types.ts";
import { asShown, forwardEvents } from "./forwarding.ts";
import { SCOPE_ENTRY } from "./session-files.ts";
import { refreshStatus } from "./status.ts";
import { endWritingAtFailure } from "./write-failure.ts";

export type Running = NonNullable<SessionRuntimeItem["running"]>;

export interface RuntimeOptions {
  sessionFolder: string;
  agentFolder: string;
  createRuntime: CreateRuntime;
  resolveModel: ResolveModel;
  send: SendEnvelope;
  /** The model that the user has chosen last. Fails when there is none, or it can't be used. */
  chosenModel(): Promise<{ config: AgentModelConfig; model: AgentModel }>;
  isCurrent(item: SessionRuntimeItem): boolean;
  /** The item is from now on known by another id. */
  follow(item: SessionRuntimeItem, sessionId: string): void;
}

export const staleSession = () => new Error("Agent 会话已失效：目标会话已被替换或关闭");

/** Loading it holds the host for a second or more, so it waits for the first need. */
const loadRuntime = () => import("@earendil-works/pi-coding-agent");

/** Brings a session to life in a folder, with its file and the model of now. */
export async function startRuntime(item: SessionRuntimeItem, cwd: string, options: RuntimeOptions): Promise<Running> {
  const { sessionFolder, agentFolder } = options;
  const { createAgentSessionRuntime, SessionManager } = await loadRuntime();
  const runtime = await createAgentSessionRuntime(
    async (input) => {
      endWritingAtFailure(input.sessionManager, (failure) => {
        const { running } = item;
        // Else it is still being built, and that ends with this failure.
        if (running?.session.sessionManager !== input.sessionManager) return;
        running.writeFailure = failure;
        void running.session.abort();
      });
      const { config, model } = await options.chosenModel();
      const created = await options.createRuntime({ ...input, model, state: item.state });
      item.state.modelConfig = config;
      return created;
    },
    { cwd, agentDir: agentFolder, sessionManager: SessionManager.open(item.file, sessionFolder, cwd) },
  );
  if (!options.isCurrent(item)) {
    await runtime.dispose();
    throw staleSession();
  }
  followReplacements(runtime, item, options);
  return attach(runtime, item, options);
}

function attach(runtime: AgentSessionRuntime, item: SessionRuntimeItem, options: RuntimeOptions): Running {
  const { session } = runtime;
  const unsubscribe = forwardEvents(session, (event) => {
    if (item.running?.session !== session || !options.isCurrent(item)) return;
    refreshStatus(item, sessionStatusFromAgentEvent("agent", event.type, event) ?? item.status);
    // What comes after it is in no file, and ends as if the user had stopped it.
    if (item.running.writeFailure) return;
    options.send({ sessionId: item.state.sessionId, kind: "agent", payload: event });
  });
  item.running = { runtime, session, unsubscribe, prompts: 0 };
  return item.running;
}

/** How long a closing session may take to write down what it was saying. */
const LAST_WORDS = 2000;

/** For a runtime whose place is to be free again. */
export async function endRuntime({ runtime, session, unsubscribe }: Running): Promise<void> {
  unsubscribe();
  session.clearQueue();
  const tired = new Promise<void>((resolve) => setTimeout(resolve, LAST_WORDS).unref());
  await Promise.race([session.abort(), tired]);
  runtime.setBeforeSessionInvalidate();
  await runtime.dispose();
}

/** The runtime may put a session with another id in a session's place. */
function followReplacements(runtime: AgentSessionRuntime, item: SessionRuntimeItem, options: RuntimeOptions): void {
  runtime.setBeforeSessionInvalidate(() => {
    if (!options.isCurrent(item)) return;
    item.state.replacing = true;
    item.running?.unsubscribe();
  });
  runtime.setRebindSession(async (session: AgentSession) => {
    if (!item.state.replacing) return;
    const replacedSessionId = item.state.sessionId;
    item.state.replacing = false;
    options.follow(item, session.sessionId);
    item.file = session.sessionFile ?? item.file;
    attach(runtime, item, options);
    refreshStatus(item);
    session.sessionManager.appendCustomEntry(SCOPE_ENTRY, item.state.scope);
    const entries = session.sessionManager.getBranch().map((entry) => toSessionEntry(asShown(entry)));
    options.send({
      sessionId: session.sessionId,
      kind: "agent",
      payload: { type: "session_info_changed", name: session.sessionName, replacedSessionId, entries },
    });
  });
}
