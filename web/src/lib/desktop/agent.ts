import type { ModelCapability } from "../../types/ai-config.ts";
import type { RemoteMediaTaskPhase, RemoteMediaTaskStatus } from "../../types/remote-task.ts";
import type { EntityRefSlot, ScriptEntity } from "../../types/script.ts";

export type Outcome = { ok: true } | { ok: false; error: string };
export type ContentReply = { ok: true; content: string } | { ok: false; error: string };

/** The canvas that a session belongs to. */
export interface AgentSessionScope {
  projectId: string;
  canvasId: string;
}

export const AGENT_SESSION_STATUSES = [
  "idle",
  "running",
  "queued",
  "waiting_approval",
  "waiting_input",
  "compacting",
  "interrupted",
  "error",
] as const;
export type AgentSessionStatus = (typeof AGENT_SESSION_STATUSES)[number];

export interface AgentSessionSummary {
  sessionId: string;
  title: string;
  scope: AgentSessionScope;
  createdAt: number;
  updatedAt: number;
  status: AgentSessionStatus;
  hasUnfinishedOperation: boolean;
}

export interface AgentSessionEntry {
  id: string;
  parentId: string | null;
  type: string;
  /** The whole entry as it is stored. */
  raw: unknown;
  role?: string;
  text?: string;
  compaction?: { summary: string; firstKeptEntryId: string; tokensBefore: number };
  timestamp?: string;
}

export interface AgentSessionEntryRange {
  fromEntryId?: string;
  toEntryId?: string;
}

export const AGENT_ENVELOPE_KINDS = [
  "agent",
  "ops",
  "attachment_import",
  "user_input",
  "approval_request",
  "session_compact_failed",
  "error",
] as const;
export type AgentEnvelopeKind = (typeof AGENT_ENVELOPE_KINDS)[number];

/** Everything that the host tells about a session comes in one of these. */
export interface AgentSessionEnvelope {
  sessionId: string;
  kind: AgentEnvelopeKind;
  payload: unknown;
}

export interface AgentProjectFile {
  assetId: string;
  relativePath: string;
  name: string;
  kind: string;
  mimeType: string;
  size: number;
}
export type AgentPromptInput =
  | string
  | {
      text: string;
      /** Base64 without the prefix of a data address. */
      images?: { type: "image"; data: string; mimeType: string }[];
      files?: AgentProjectFile[];
      fileHandles?: string[];
    };

export interface AgentFormAnswer {
  questionId: string;
  values: string[];
  customText?: string;
  comment?: string;
}
export type AgentUserInputResponse =
  { value: string } | { confirmed: boolean } | { cancelled: true } | { answers: AgentFormAnswer[] };

export type AgentApprovalMode = "confirm_changes" | "full_access";
export type AgentApprovalDecision = "accept" | "acceptForSession" | "decline";

/** Which model drives the agent: a managed one, one of a source signed in to, or one with the user's own key. */
export type AgentModelConfig =
  | { credentialMode: "lumavane"; model: string; apiFormat: "openai"; agentApiMode: "chat_completions" }
  | { source: "chatgpt" | "platform"; model: string }
  | {
      credentialMode?: "byok";
      source?: "byok";
      model: string;
      baseUrl: string;
      apiKey: string;
      apiFormat: "openai" | "gemini";
      agentApiMode: "responses" | "chat_completions";
      supportsImageInput: boolean;
      supportsReasoning?: boolean;
      provider?: string;
    };

export interface AgentProjectEntry {
  projectId: string;
  title: string;
  canvases: { canvasId: string; title: string; nodeCount: number; connectionCount: number; updatedAt: string }[];
}

export interface AgentGenerationTask {
  nodeId: string;
  sourceNodeId?: string;
  source: "remote_media";
  status: RemoteMediaTaskStatus;
  projectId?: string;
  canvasId?: string;
  phase?: RemoteMediaTaskPhase;
  progress?: number;
  remoteTaskId?: string;
  error?: string;
  submittedAt?: string;
  deadlineAt?: string;
  terminal: boolean;
  updatedAt: string;
}

export interface AgentModelEntry {
  id: string;
  name: string;
  capability: ModelCapability;
  channelName: string;
  provider?: string;
  inputMode?: "text" | "image" | "text-and-image" | "unknown";
  requiresReference?: boolean;
  isDefault: boolean;
}

export interface AgentScriptEntity extends Pick<ScriptEntity, "id" | "projectId" | "group" | "name"> {
  refs: Pick<EntityRefSlot, "id" | "label" | "state" | "source" | "nodeId">[];
}

export interface AgentFileInput {
  name: string;
  mimeType: string;
  size: number;
  dataUrl?: string;
  sourcePath?: string;
}
export type AgentAttachmentKind = "image" | "video" | "audio" | "pdf" | "presentation" | "spreadsheet" | "glb" | "text";
/** A file that a session knows by its handle. */
export interface AgentFileDescriptor {
  handle: string;
  name: string;
  kind: AgentAttachmentKind;
  mimeType: string;
  size: number;
  sourcePath?: string;
}
export type AgentFileReply =
  { ok: true; file: AgentFileDescriptor & { dataUrl: string } } | { ok: false; error: string };
export type AgentFolderReply = { ok: true; files: AgentFileDescriptor[] } | { ok: false; error: string };

/** A conversation of the time when the page kept them itself. */
export interface LegacyAgentSession {
  id: string;
  scope: string;
  title: string;
  createdAt: number;
  updatedAt: number;
  messages: { role: string; text?: string }[];
}
export type LegacyImportReply =
  { ok: true; imported: number; sessions: AgentSessionSummary[] } | { ok: false; error: string };

export interface CanvasImageRequest {
  scope: AgentSessionScope;
  nodeId: string;
  /** One picture of a node that holds several; without it the primary one. */
  imageId?: string;
}
export interface CanvasImage {
  nodeId: string;
  imageId?: string;
  title: string;
  dataUrl: string;
  mimeType: string;
  width: number;
  height: number;
  sizeBytes: number;
}
export type CanvasImageReadResult = { ok: true; image: CanvasImage } | { ok: false; error: string };
export type CanvasImageReader = (request: CanvasImageRequest) => CanvasImageReadResult | Promise<CanvasImageReadResult>;

export type MemoryWriteInput = { mode: "append" | "replace"; content: string } & (
  | { scope: "user" }
  | { scope: "project"; workspacePath: string }
);

export type ChatGptErrorCode =
  "unavailable" | "login_failed" | "network_failed" | "protection_unavailable" | "storage_failed";
export interface ChatGptPrompt {
  id: string;
  type: string;
  /** Only for the type "select". */
  options?: { id: string; label: string }[];
}
export type ChatGptAuthStatus =
  | { state: "signed-out" }
  | { state: "signing-in"; prompt?: ChatGptPrompt; deviceCode?: { userCode: string; verificationUri: string } }
  | { state: "signed-in" }
  | { state: "error"; errorCode: ChatGptErrorCode };
export interface ChatGptModel {
  id: string;
  name: string;
  supportsImageInput: boolean;
}
