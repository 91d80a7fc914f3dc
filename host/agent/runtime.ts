/*
 * Puts an agent session together from the program's parts. The factory keeps the parts and returns
 * a function that is called per session: it gathers the tools, writes the selection into the
 * shared state, sets up the runtime's services with the extensions, and creates the session from
 * them. The order matters at the end, where the session must exist before extensions are bound and
 * the active tools are set. The same state object goes to the tools, the extensions and the
 * approval gate, so a change to it, such as another approval mode, reaches a running session.
 */
import type { AgentSession, ToolDefinition } from "@earendil-works/pi-coding-agent";
import { type CommandShell, createCommandTool, findCommandShell } from "./command-shell.ts";
import { createApprovalGate } from "./extensions/approvals.ts";
import { refuseBrokenCalls } from "./extensions/broken-calls.ts";
import { leaveOutOldPictures } from "./extensions/older-pictures.ts";
import { ASK_USER_TOOL_SUMMARY, createQuestionExtension } from "./extensions/questions.ts";
import { createSessionExtension } from "./extensions/session.ts";
import { createWaitExtension, WAIT_TOOL_SUMMARY } from "./extensions/wait.ts";
import type { WaitClock } from "./extensions/wait-for-nodes.ts";
import { createFileTools } from "./file-tools.ts";
import type { AgentModels } from "./models/resolve.ts";
import { createSessionToolSelection } from "./sessions/tool-selection.ts";
import type {
  AgentCanvas,
  AgentKnowledge,
  ApprovalBroker,
  CreateRuntime,
  SendEnvelope,
  ToolSummary,
  UserInputBroker,
} from "./types.ts";

export interface RuntimeParts {
  models: Pick<AgentModels, "runtime">;
  approvals: Pick<ApprovalBroker, "request">;
  userInput: Pick<UserInputBroker, "createContext">;
  send: SendEnvelope;
  canvas?: AgentCanvas | undefined;
  knowledge?: Pick<AgentKnowledge, "tools"> | undefined;
  clock?: WaitClock | undefined;
  /** What runs its commands; by default what this machine has. */
  shell?: CommandShell | undefined;
  /** The folder with the program's own data. */
  ownData: string;
}

/** Builds a session with all that the program gives to its agent. */
export function createRuntimeFactory(parts: RuntimeParts): CreateRuntime {
  return async ({ cwd, agentDir, sessionManager, sessionStartEvent, model, state }) => {
    if (!model) throw new Error("模型未配置：请先调用 setModelConfig");
    // Loaded only when a session is built, together with the models, so that importing this module
    // doesn't bring in the runtime.
    const [{ createAgentSessionFromServices, createAgentSessionServices, SettingsManager }, modelRuntime] =
      await Promise.all([import("@earendil-works/pi-coding-agent"), parts.models.runtime()]);

    // The tools are made before the session that they belong to, so they get a function that looks
    // it up. Until the session is assigned below, it gives undefined.
    let session: AgentSession | undefined;
    const tools = [parts.canvas, parts.knowledge].flatMap((room) => room?.tools?.(state, () => session) ?? []);
    // The question and wait tools come from extensions and are not among the tools gathered above,
    // so their summaries are added by hand.
    const allTools = [...tools.map(summaryOf), ASK_USER_TOOL_SUMMARY, WAIT_TOOL_SUMMARY];
    const { registeredNames, activeNames, activeTools } = createSessionToolSelection(allTools, model);
    state.allTools = allTools;
    state.tools = activeTools;

    const ui = parts.userInput.createContext(() => state.sessionId);
    // The settings live in memory, so no settings file decides how a session behaves. With six
    // retries the pauses are 2 + 4 + 8 + 16 + 32 + 64 = 126 seconds.
    const services = await createAgentSessionServices({
      cwd,
      agentDir,
      modelRuntime,
      settingsManager: SettingsManager.inMemory({
        // Otherwise some services hear of the runtime's maker.
        enableInstallTelemetry: false,
        // Some models think for long before their first word.
        httpIdleTimeoutMs: 0,
        // It waits 2 seconds, then twice as long each time: two minutes without network are bridged.
        retry: { maxRetries: 6 },
      }),
      resourceLoaderOptions: {
        extensionFactories: [
          refuseBrokenCalls,
          createSessionExtension(state, parts.send),
          createQuestionExtension(ui),
          createWaitExtension({ status: parts.canvas?.waitStatus(state), clock: parts.clock }),
          createApprovalGate(state, parts.approvals, () => parts.canvas?.nodes?.(state) ?? []),
          leaveOutOldPictures,
        ],
        noExtensions: true,
        noSkills: true,
        noPromptTemplates: true,
        noThemes: true,
        noContextFiles: true,
      },
    });
    const created = await createAgentSessionFromServices({
      services,
      sessionManager,
      ...(sessionStartEvent ? { sessionStartEvent } : {}),
      model,
      tools: registeredNames,
      customTools: [
        ...tools,
        ...(await createFileTools(cwd, parts.ownData)),
        await createCommandTool(cwd, parts.shell ?? findCommandShell()),
      ],
    });
    // From here on the tools' lookup finds the session.
    session = created.session;
    // The tool for local files was built to make pictures smaller. Those of the canvas come as they were asked for.
    services.settingsManager.setImageAutoResize(false);
    await session.bindExtensions({
      uiContext: ui,
      mode: "rpc",
      // A failing extension is logged here with the event that it failed on.
      onError: (failure) => console.error("[agent] extension failed:", failure.event, failure.error),
    });
    // All registered names went into the session above. This narrows them to those that the model
    // may use now.
    session.setActiveToolsByName(activeNames);
    return { ...created, services, diagnostics: services.diagnostics };
  };
}

/**
 * An empty promptSnippet is left out altogether and not handed on as an empty text.
 */
const summaryOf = ({ name, label, promptSnippet }: ToolDefinition): ToolSummary => ({
  name,
  label,
  ...(promptSnippet ? { promptSnippet } : {}),
});
