import type { Api, Model } from "@earendil-works/pi-ai";
import type {
  AgentSession,
  AgentSessionRuntime,
  CreateAgentSessionRuntimeFactory,
  CreateAgentSessionRuntimeResult,
  ExtensionUIContext,
  ToolDefinition,
} from "@earendil-works/pi-coding-agent";
import type { ApprovalDetail, UserInputForm } from "#lib/agent/requests.ts";
import type {
  AgentApprovalDecision,
  AgentApprovalMode,
  AgentFormAnswer,
  AgentModelConfig,
  AgentPromptInput,
  AgentSessionEnvelope,
  AgentSessionScope,
  AgentSessionStatus,
  AgentUserInputResponse,
  Outcome,
} from "#lib/desktop/agent.ts";
import type { AgentCanvasNode } from "#lib/desktop/agent-canvas.ts";
import type { WaitStatusSource } from "./extensions/wait-for-nodes.ts";
import type { SignedInModels } from "./models/resolve.ts";
import type { Workspace } from "./sessions/working-folder.ts";

export type AgentModel = Model<Api>;
export type SendEnvelope = (envelope: AgentSessionEnvelope) => void;

/** A tool as the system prompt lists it. */
export interface ToolSummary {
  name: string;
  label: string;
  promptSnippet?: string;
}

/** One live session as its extensions and tools see it. Read each field at the moment of use: a session that is replaced goes on under a new id. */
export interface SessionRuntimeState {
  sessionId: string;
  scope: AgentSessionScope;
  approvalMode: AgentApprovalMode;
  workspacePath?: string;
  /** The configuration with which the runtime last built the session. */
  modelConfig?: AgentModelConfig;
  /** The runtime is putting another session in this one's place. */
  replacing: boolean;
  /** Every tool of the session but the runtime's own four, set by `createRuntime`. */
  allTools: ToolSummary[];
  /** Those that its model can use, the runtime's own among them. */
  tools: ToolSummary[];
  /** For the next run, set when a prompt is prepared. */
  systemPrompt?: string;
  /** Read at the first prompt and kept, so that the model's cache holds. */
  memorySnapshot?: string;
  /** What was selected when the user sent the newest message that the agent has read. */
  selectedWhenAsked?: readonly string[] | undefined;
}

/** A session that is open for its callers. Its runtime comes with the first need: loading one holds the whole host. */
export interface SessionRuntimeItem {
  readonly state: SessionRuntimeState;
  /** The folder that it was begun in. Where that is now, its state tells from the first prompt on. */
  workspace?: Workspace;
  /** Where it works without one: in that of the conversations a command could cost them all. */
  readonly ownFolder: string;
  file: string;
  title: string;
  createdAt: number;
  updatedAt: number;
  status: AgentSessionStatus;
  /** What its run waits for. */
  waiting: { approval: boolean; input: boolean };
  running?: {
    runtime: AgentSessionRuntime;
    session: AgentSession;
    unsubscribe(): void;
    /** On their way through it. Until the last of them is answered, it keeps its folder and model. */
    prompts: number;
    /** It remembers more than its file holds: the next prompt needs a new one. */
    writeFailure?: unknown;
  };
}

export type CreateRuntimeInput = Parameters<CreateAgentSessionRuntimeFactory>[0] & {
  /** Missing when the user hasn't chosen one yet: `createRuntime` then fails. */
  model: AgentModel | undefined;
  state: SessionRuntimeState;
};
/** Called for each session and again when the runtime replaces one. */
export type CreateRuntime = (input: CreateRuntimeInput) => Promise<CreateAgentSessionRuntimeResult>;
/** The runtime's model for a configuration, registered when it is new. Fails with a code, as "chatgpt_auth_required". */
export type ResolveModel = (config: AgentModelConfig) => Promise<AgentModel>;

/** What a broker of requests to the user needs. */
export interface BrokerOptions {
  send: SendEnvelope;
  /** After each change of a session's pending requests. */
  onWaitingChange(sessionId: string, waiting: boolean): void;
}
interface RequestBroker<Answer> {
  respond(sessionId: string, requestId: string, answer: Answer): Outcome;
  /** Sends what is pending again, for a page that was loaded anew. */
  resend(sessionId: string): void;
  disposeSession(sessionId: string): void;
  dispose(): void;
}
/** How extensions reach the user. */
export interface AgentUIContext extends ExtensionUIContext {
  /** Nothing when the user skips it or the signal ends it. */
  form(form: UserInputForm, signal?: AbortSignal): Promise<AgentFormAnswer[] | undefined>;
}
export interface UserInputBroker extends RequestBroker<AgentUserInputResponse> {
  createContext(sessionId: () => string): AgentUIContext;
}
export interface ApprovalBroker extends RequestBroker<AgentApprovalDecision> {
  /** Nothing when it ended without a decision: by the signal of its run or with its session. */
  request(sessionId: string, detail: ApprovalDetail, signal?: AbortSignal): Promise<AgentApprovalDecision | undefined>;
}

/** What a prepared prompt is sent through. */
export interface PromptController {
  prompt(input: AgentPromptInput): Promise<void>;
  waitForIdle(): Promise<void>;
}
export interface PromptDispatchInput {
  input: AgentPromptInput;
  tools: readonly ToolSummary[];
  workspacePath: string | undefined;
  memoryBlock: string;
  controller: PromptController;
  setSystemPrompt(text: string): void;
  skills: AgentSkills | undefined;
}
export type DispatchPrompt = (input: PromptDispatchInput) => Promise<Outcome>;

/** The skills that a prompt may call. */
export interface AgentSkills {
  /** Brings a command at the start of a prompt into its one form. The block lists the skills for the system prompt. */
  prepareTurn(text: string): Promise<{ text: string; promptBlock: string; refusal?: string }>;
}

/** The canvas as the agent works on it. */
export interface AgentCanvas {
  /** What is known of the generations on a session's canvas, for its waits. */
  waitStatus(state: SessionRuntimeState): WaitStatusSource;
  tools(state: SessionRuntimeState, session: () => AgentSession | undefined): ToolDefinition[];
  nodes?(state: SessionRuntimeState): readonly AgentCanvasNode[];
}

/** What the agent knows beside the canvas. */
export interface AgentKnowledge {
  /** Models of subscriptions that the user signs in to. */
  models?: Pick<SignedInModels, "credentials" | "chatgpt">;
  skills?: AgentSkills;
  /** The block for the system prompt of one live session. */
  readMemory?(workspacePath: string | undefined): Promise<string>;
  tools?(state: SessionRuntimeState, session: () => AgentSession | undefined): ToolDefinition[];
}
