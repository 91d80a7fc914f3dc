import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { AGENT } from "#lib/desktop/agent.ts";
import { messageOf, pushTo } from "../channels.ts";
import type { HostContext } from "../context.ts";
import { answerAgentChannels } from "./channels.ts";
import { dispatchPrompt } from "./context/dispatch-prompt.ts";
import { createApprovalBroker } from "./extensions/approvals.ts";
import { createUserInputBroker } from "./extensions/user-input.ts";
import { createAgentModels, type SignedInModels } from "./models/resolve.ts";
import { createRuntimeFactory } from "./runtime.ts";
import { createSessionRegistry } from "./sessions/registry.ts";
import type { AgentCanvas, AgentKnowledge, SessionRuntimeState } from "./types.ts";

/** What other rooms give the agent to work with. */
export interface AgentRooms {
  canvas?: AgentCanvas;
  knowledge?: AgentKnowledge;
  /** A model that the user's plan pays for. */
  managed?: SignedInModels["managed"];
}

/** The agent beside the canvas: its conversations, what it asks of the user, and the page's way to it. */
export async function startAgent(
  host: HostContext,
  { canvas, knowledge = {}, managed }: AgentRooms = {},
): Promise<{
  stop(): Promise<void>;
  /** An open session, for what belongs to it. Fails for any other. */
  session(sessionId: string): SessionRuntimeState;
  /** Ends what runs on a provider's models, before the user signs out of it. */
  abortProvider(provider: string): Promise<void>;
}> {
  const { agentSessions, data, home } = host.folders;
  await createSessionFolder(host, agentSessions);
  const send = pushTo(host.windows.recipients, AGENT.onSessionEvent);
  const approvals = createApprovalBroker({
    send,
    onWaitingChange: (sessionId, waiting) => registry.setWaiting(sessionId, "approval", waiting),
  });
  const userInput = createUserInputBroker({
    send,
    onWaitingChange: (sessionId, waiting) => registry.setWaiting(sessionId, "input", waiting),
  });
  const agentFolder = join(data, "agent");
  const models = createAgentModels(join(agentFolder, "models.json"), {
    ...knowledge.models,
    ...(managed ? { managed } : {}),
  });
  const registry = createSessionRegistry({
    sessionFolder: agentSessions,
    migrationMarker: join(agentSessions, "legacy-local-storage-v1.json"),
    agentFolder,
    home,
    resolveModel: models.resolve,
    createRuntime: createRuntimeFactory({
      models,
      approvals,
      userInput,
      send,
      canvas,
      knowledge,
      ownData: host.shell.userDataDir,
    }),
    dispatch: dispatchPrompt,
    knowledge,
    send,
  });
  const removeChannels = answerAgentChannels({ host, registry, approvals, userInput });
  host.windows.onLastOrders(() => void registry.abortAll());
  return {
    session: (sessionId) => registry.live(sessionId).state,
    abortProvider: registry.abortProvider,
    async stop() {
      removeChannels();
      userInput.dispose();
      approvals.dispose();
      await registry.dispose();
    },
  };
}

/** Without it the rest of the program works all the same. */
async function createSessionFolder({ shell }: HostContext, folder: string): Promise<void> {
  try {
    await mkdir(folder, { recursive: true });
  } catch (failure) {
    const message = messageOf(failure);
    console.error("[agent] session directory initialization failed:", message);
    await shell.errorBox(
      "Agent 会话目录初始化失败",
      `${message}\n\n应用仍会继续启动，请检查应用数据目录权限后重启应用。`,
    );
  }
}
