import type { ModelCapability, ProviderId } from "../../types/ai-config.ts";
import type { CanvasOpReceipt } from "../../types/canvas.ts";
import type { RemoteMediaTaskPhase, RemoteMediaTaskStatus } from "../../types/remote-task.ts";
import type { EntityRefSlot, ScriptEntity } from "../../types/script.ts";
import type { ProjectAssetReadInput } from "../assets/records.ts";
import type { AgentCanvasChange, AgentCanvasSnapshot } from "./agent-canvas.ts";
import { ask, port, push, tell } from "./channel.ts";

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
      /** Where the files lie. A conversation works on in the folder in which it was begun, and its canvas may move. */
      workspacePath?: string;
      projectId?: string;
      fileHandles?: string[];
      /** What was selected on the canvas when the user sent it. */
      selectedNodeIds?: readonly string[];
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
      provider?: ProviderId;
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
  /** Of a task whose service may have its result, or has charged for it: what the user can press on the node. */
  nodeButton?: string;
  submittedAt?: string;
  deadlineAt?: string;
  terminal: boolean;
  updatedAt: string;
  /**
   * Tasks that share it count as one generation of their node, as the pictures of one run do. Tasks whose node has begun
   * something newer without a task are not told.
   */
  runId?: string;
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

export interface AgentScriptEntity
  extends Pick<
    ScriptEntity,
    "id" | "projectId" | "group" | "name" | "role" | "appearance" | "consistency" | "imagePrompt"
  > {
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
  /** "high" is small enough for a model: the page scales it. "original" brings the file's own bytes. */
  detail: CanvasImageDetail;
}
export type CanvasImageDetail = "high" | "original";
export interface CanvasImage {
  nodeId: string;
  imageId?: string;
  title: string;
  bytes: Uint8Array;
  /** Of these bytes, as the sizes are. */
  mimeType: string;
  width: number;
  height: number;
  sizeBytes: number;
  /** Scaled or packed anew. */
  transformed: boolean;
  /** The file itself has more than 5 MiB. */
  oversized: boolean;
}
export type CanvasImageReadResult = { ok: true; image: CanvasImage } | { ok: false; error: string };
/** What the page answers. A file that goes out as it is stays where it is: the host reads it there. */
export type CanvasImageAnswer =
  CanvasImageReadResult | { ok: true; image: Omit<CanvasImage, "bytes"> & { file: ProjectAssetReadInput } };
export type CanvasImageReader = (request: CanvasImageRequest) => CanvasImageAnswer | Promise<CanvasImageAnswer>;

export const AGENT = {
  listSessions: ask<
    [scope?: AgentSessionScope | null],
    { sessions: AgentSessionSummary[]; unreadable: { file: string; error: string }[] }
  >("agent:list-sessions", 1),
  createSession: ask<
    [input: { scope: AgentSessionScope; title?: string; workspacePath?: string }],
    AgentSessionSummary
  >("agent:create-session", 1),
  openSession: ask<[sessionId: string], { summary: AgentSessionSummary; entries: AgentSessionEntry[] }>(
    "agent:open-session",
    1,
  ),
  closeSession: ask<[sessionId: string], void>("agent:close-session", 1),
  readSessionEntries: ask<[sessionId: string, range?: AgentSessionEntryRange], AgentSessionEntry[]>(
    "agent:read-session-entries",
    2,
  ),
  /** The user turns to the composer: loads what the next prompt needs. Without an id for a conversation to come. */
  prepare: ask<[sessionId?: string | null], Outcome>("agent:prepare", 1),
  prompt: ask<[sessionId: string, input: AgentPromptInput, options?: { explicitSkillName: string }], Outcome>(
    "agent:prompt",
    3,
  ),
  abort: ask<[sessionId: string], void>("agent:abort", 1),
  compact: ask<[sessionId: string], Outcome>("agent:compact", 1),
  respondToUserInput: ask<[sessionId: string, requestId: string, response: AgentUserInputResponse], Outcome>(
    "agent:respond-to-user-input",
    3,
  ),
  setApprovalMode: ask<[sessionId: string, mode: AgentApprovalMode], void>("agent:set-approval-mode", 2),
  respondToApproval: ask<[sessionId: string, requestId: string, decision: AgentApprovalDecision], Outcome>(
    "agent:respond-to-approval",
    3,
  ),
  /** The whole canvas. */
  setCanvasSnapshot: tell<[scope: AgentSessionScope, snapshot: AgentCanvasSnapshot]>("agent:set-canvas-snapshot", 2),
  /** False when the host doesn't know what the change builds on: it then needs one that is new. */
  changeCanvasSnapshot: ask<[scope: AgentSessionScope, change: AgentCanvasChange], boolean>(
    "agent:change-canvas-snapshot",
    2,
  ),
  setProjects: tell<[projects: AgentProjectEntry[]]>("agent:set-projects", 1),
  setGenerationStatus: tell<[tasks: AgentGenerationTask[]]>("agent:set-generation-status", 1),
  setModels: tell<[models: AgentModelEntry[]]>("agent:set-models", 1),
  setScriptEntities: tell<[entities: AgentScriptEntity[]]>("agent:set-script-entities", 1),
  /** True when a request of that session with that id was waiting. */
  sendOpsReceipts: ask<[sessionId: string, requestId: string, receipts: CanvasOpReceipt[]], boolean>(
    "agent:ops-receipt",
    3,
  ),
  canvasImage: port<CanvasImageRequest, CanvasImageAnswer>("agent:canvas-image-request"),
  importLegacySessions: ask<[sessions: LegacyAgentSession[]], LegacyImportReply>("agent:import-legacy-sessions", 1),
  setModelConfig: ask<[config: AgentModelConfig], void>("agent:set-model-config", 1),
  /** Every envelope as it came. */
  onSessionEvent: push<AgentSessionEnvelope>("agent:event"),
  /** Without an id it waits for all sessions. */
  waitForIdle: ask<[sessionId?: string | null], void>("agent:wait-for-idle", 1),
  registerFiles: ask<[sessionId: string, files: AgentFileInput[]], AgentFileDescriptor[]>("agent:register-files", 2),
  readFile: ask<[sessionId: string, handle: string], AgentFileReply>("agent:read-file", 2),
  /** The same without the detour of a text, which holds the whole host up when a film goes this way. */
  loadFile: ask<[sessionId: string, handle: string], Uint8Array>("agent:load-file", 2),
  listFolder: ask<[sessionId: string, sourcePath: string, recursive: boolean], AgentFolderReply>(
    "agent:list-folder",
    3,
  ),
};
