/*
 * Holds the channel names by family and, in four interfaces, what travels over them. The
 * interfaces divide channels by direction: requests with an answer, one-way messages, pushes from
 * the host, and requests of the host over a port. Each name in a constant is also a key of one of
 * these interfaces, so renaming a channel means changing both. The same strings stand in the
 * descriptor tables of the bridge's sections, which must agree with them. The types at the end
 * derive names, arguments and results from the interfaces, so that a signature is written only
 * once here.
 */
import type { CanvasOpReceipt, CanvasSnapshot } from "../../types/canvas.ts";
import type { LibraryFileAssetRef } from "../../types/media.ts";
import type {
  AssetReadResult,
  AssetReply,
  AssetStatResult,
  LibraryAssetChange,
  LibraryAssetCommit,
  LibraryAssetImportInput,
  LibraryAssetList,
  LibraryAssetRecord,
  LibraryAssetWriteInput,
  PathReply,
  ProjectAssetChange,
  ProjectAssetCommit,
  ProjectAssetImportPathInput,
  ProjectAssetReadInput,
  ProjectAssetRecord,
  ProjectAssetRestoreInput,
  ProjectAssetWriteInput,
} from "../assets/records.ts";
import type { AccountState, ReferralInfo, ReleaseState } from "./account.ts";
import type * as agent from "./agent.ts";
import type {
  FetchProxyRequest,
  FetchProxyResponse,
  ManagedModelDescriptor,
  ManagedModelRequest,
  ManagedModelResponse,
} from "./network.ts";
import type * as skills from "./skills.ts";

/**
 * Here and below, "as const" keeps each value a literal type; without it getState would be a mere
 * string and could no longer serve as a key of RequestChannels. All but "changed" are requests.
 * Signing in and out answer with nothing, so the resulting state has to be taken from get-state or
 * from the push, which both carry an AccountState.
 */
export const ACCOUNT_CHANNELS = {
  getState: "account:get-state",
  signIn: "account:sign-in",
  retrySignIn: "account:retry-sign-in",
  cancelSignIn: "account:cancel-sign-in",
  signOut: "account:sign-out",
  refresh: "account:refresh",
  openAccountPage: "account:open-page",
  getReferralInfo: "account:referral-info",
  changed: "account:changed",
} as const;

/**
 * Refreshing answers with the ReleaseState itself, unlike the account's refresh, which answers
 * with nothing. The push carries the same type. Its name ends in "state-changed", not in "changed"
 * as in the other families.
 */
export const APP_RELEASE_CHANNELS = {
  getState: "app-release:get-state",
  refresh: "app-release:refresh",
  openDownload: "app-release:open-download",
  changed: "app-release:state-changed",
} as const;

/**
 * A fetch is ended early through a second channel: abort takes a request id as a bare string,
 * while fetch takes the whole request object. This family has no push.
 */
export const MANAGED_MODEL_CHANNELS = {
  listModels: "managed-models:list",
  fetch: "managed-models:fetch",
  abort: "managed-models:abort",
} as const;

/**
 * Signing in answers with nothing; progress shows in the status, which comes as the answer to
 * "chatgpt:status" or with the push. A prompt that arrives in the state "signing-in" is answered
 * through respond, with the prompt's id first and the value second.
 */
export const CHATGPT_CHANNELS = {
  status: "chatgpt:status",
  signIn: "chatgpt:sign-in",
  cancel: "chatgpt:cancel",
  respond: "chatgpt:respond",
  signOut: "chatgpt:sign-out",
  models: "chatgpt:models",
  changed: "chatgpt:changed",
} as const;

/**
 * Three kinds of channel share this table. "event" is a push from the host, "canvasImageRequest"
 * goes the other way round, with the host asking over a port, and the rest are requests of the
 * page. Three of those requests reply to something the host has asked before: respondToUserInput,
 * respondToApproval and opsReceipt. They carry a session id and a request id, since one session
 * may have several requests.
 */
export const AGENT_CHANNELS = {
  listSessions: "agent:list-sessions",
  createSession: "agent:create-session",
  openSession: "agent:open-session",
  closeSession: "agent:close-session",
  readSessionEntries: "agent:read-session-entries",
  prompt: "agent:prompt",
  abort: "agent:abort",
  compact: "agent:compact",
  respondToUserInput: "agent:respond-to-user-input",
  opsReceipt: "agent:ops-receipt",
  setCanvasSnapshot: "agent:set-canvas-snapshot",
  setProjects: "agent:set-projects",
  setGenerationStatus: "agent:set-generation-status",
  setModels: "agent:set-models",
  setScriptEntities: "agent:set-script-entities",
  importLegacySessions: "agent:import-legacy-sessions",
  setModelConfig: "agent:set-model-config",
  event: "agent:event",
  waitForIdle: "agent:wait-for-idle",
  registerFiles: "agent:register-files",
  readFile: "agent:read-file",
  listFolder: "agent:list-folder",
  setApprovalMode: "agent:set-approval-mode",
  respondToApproval: "agent:respond-to-approval",
  canvasImageRequest: "agent:canvas-image-request",
} as const;

/**
 * All of these are requests. Both configure and scan answer with a SkillSnapshotResult, so a
 * change of the preferences brings the new list along and needs no scan after it.
 */
export const SKILL_CHANNELS = {
  configure: "skills:configure",
  scan: "skills:scan",
  read: "skills:read",
  readFile: "skills:read-file",
  write: "skills:write",
  importSkill: "skills:import",
  remove: "skills:remove",
  seed: "skills:seed",
  pickFolder: "skills:pick-folder",
} as const;

/**
 * One pair of channels serves both memories. For reading, the first argument chooses between
 * "user" and "project", and the workspace path is optional because it has a use only with a
 * project.
 */
export const AGENT_MEMORY_CHANNELS = { read: "agent:memory-read", write: "agent:memory-write" } as const;

/**
 * The two take their arguments differently: ensure gets the project's id and title one after the
 * other, relocate a single object with the id and both paths. Both answer with a PathReply.
 */
export const WORKSPACE_CHANNELS = {
  ensure: "project:ensure-workspace",
  relocate: "project:relocate-workspace",
} as const;

/**
 * Watching needs the project's id and its workspace path, but the id alone ends it. "changed" is
 * the push that carries a ProjectAssetChange; the others are requests, each answered with an
 * AssetReply.
 */
export const PROJECT_ASSET_CHANNELS = {
  write: "project-assets:write",
  importPath: "project-assets:import-path",
  read: "project-assets:read",
  stat: "project-assets:stat",
  restore: "project-assets:restore",
  watch: "project-assets:watch",
  unwatch: "project-assets:unwatch",
  changed: "project-assets:changed",
} as const;

/**
 * Listing and markLegacyMigrated take no arguments. As with projects, every request is answered
 * with an AssetReply, and "changed" is a push.
 */
export const LIBRARY_ASSET_CHANNELS = {
  list: "library-assets:list",
  write: "library-assets:write",
  importPath: "library-assets:import-path",
  read: "library-assets:read",
  stat: "library-assets:stat",
  remove: "library-assets:remove",
  markLegacyMigrated: "library-assets:mark-legacy-migrated",
  changed: "library-assets:changed",
} as const;

/**
 * These last names stand alone, outside any family table.
 */
export const FETCH_CHANNEL = "fetch:request";
/**
 * Takes only the id that the page gave its request, which is why ids must be unique among the
 * requests in flight.
 */
export const FETCH_ABORT_CHANNEL = "fetch:abort";
/**
 * The only name here that belongs to OneWayChannels: no answer comes back, so the page can't learn
 * from it whether the count arrived.
 */
export const TASK_COUNT_CHANNEL = "tasks:set-active-count";

/** The page asks, the host answers once. Each channel with its arguments and its answer. */
export interface RequestChannels {
  "account:get-state": () => AccountState;
  "account:sign-in": () => void;
  "account:retry-sign-in": () => void;
  "account:cancel-sign-in": () => void;
  "account:sign-out": () => void;
  "account:refresh": () => void;
  "account:open-page": () => void;
  "account:referral-info": () => ReferralInfo;

  "app-release:get-state": () => ReleaseState;
  "app-release:refresh": () => ReleaseState;
  "app-release:open-download": () => void;

  "managed-models:list": () => ManagedModelDescriptor[];
  "managed-models:fetch": (request: ManagedModelRequest) => ManagedModelResponse;
  "managed-models:abort": (requestId: string) => void;

  "chatgpt:status": () => agent.ChatGptAuthStatus;
  "chatgpt:sign-in": () => void;
  "chatgpt:cancel": () => void;
  "chatgpt:respond": (promptId: string, value: string) => void;
  "chatgpt:sign-out": () => void;
  "chatgpt:models": () => agent.ChatGptModel[];

  "agent:list-sessions": (scope?: agent.AgentSessionScope | null) => {
    sessions: agent.AgentSessionSummary[];
    /**
     * Files that couldn't be read are listed next to the sessions, each with its error, so that
     * one bad file needn't cost the page the whole list.
     */
    unreadable: { file: string; error: string }[];
  };
  "agent:create-session": (input: {
    scope: agent.AgentSessionScope;
    title?: string;
    workspacePath?: string;
  }) => agent.AgentSessionSummary;
  "agent:open-session": (sessionId: string) => {
    summary: agent.AgentSessionSummary;
    /**
     * The entries come along with the summary, so opening a session needs no read-session-entries
     * after it; that channel is for reading again, or for a range.
     */
    entries: agent.AgentSessionEntry[];
  };
  "agent:close-session": (sessionId: string) => void;
  "agent:read-session-entries": (sessionId: string, range?: agent.AgentSessionEntryRange) => agent.AgentSessionEntry[];
  "agent:prompt": (
    sessionId: string,
    input: agent.AgentPromptInput,
    options?: { explicitSkillName: string },
  ) => agent.Outcome;
  "agent:abort": (sessionId: string) => void;
  "agent:compact": (sessionId: string) => agent.Outcome;
  "agent:respond-to-user-input": (
    sessionId: string,
    requestId: string,
    response: agent.AgentUserInputResponse,
  ) => agent.Outcome;
  "agent:set-approval-mode": (sessionId: string, mode: agent.AgentApprovalMode) => void;
  "agent:respond-to-approval": (
    sessionId: string,
    requestId: string,
    decision: agent.AgentApprovalDecision,
  ) => agent.Outcome;
  "agent:set-canvas-snapshot": (scope: agent.AgentSessionScope, snapshot: CanvasSnapshot) => void;
  "agent:set-projects": (projects: agent.AgentProjectEntry[]) => void;
  "agent:set-generation-status": (tasks: agent.AgentGenerationTask[]) => void;
  "agent:set-models": (models: agent.AgentModelEntry[]) => void;
  "agent:set-script-entities": (entities: agent.AgentScriptEntity[]) => void;
  /** True when a request of that session with that id was waiting. */
  "agent:ops-receipt": (sessionId: string, requestId: string, receipts: CanvasOpReceipt[]) => boolean;
  "agent:import-legacy-sessions": (sessions: agent.LegacyAgentSession[]) => agent.LegacyImportReply;
  "agent:set-model-config": (config: agent.AgentModelConfig) => void;
  /** Without an id it waits for all sessions. */
  "agent:wait-for-idle": (sessionId?: string | null) => void;
  "agent:register-files": (sessionId: string, files: agent.AgentFileInput[]) => agent.AgentFileDescriptor[];
  "agent:read-file": (sessionId: string, handle: string) => agent.AgentFileReply;
  "agent:list-folder": (sessionId: string, sourcePath: string, recursive: boolean) => agent.AgentFolderReply;

  "agent:memory-read": (scope: "user" | "project", workspacePath?: string) => agent.ContentReply;
  "agent:memory-write": (input: agent.MemoryWriteInput) => agent.Outcome;

  "skills:configure": (preferences: skills.SkillSourcePreferences) => skills.SkillSnapshotResult;
  "skills:scan": (force: boolean) => skills.SkillSnapshotResult;
  "skills:read": (name: string) => skills.SkillDetail | null;
  "skills:read-file": (name: string, relativePath?: string) => agent.ContentReply;
  "skills:write": (name: string, input: skills.SkillWriteInput) => agent.Outcome;
  "skills:import": (sourcePath: string) => skills.SkillImportReply;
  "skills:remove": (name: string) => { ok: boolean };
  "skills:seed": () => agent.Outcome;
  "skills:pick-folder": () => string | null;

  "project:ensure-workspace": (projectId: string, projectTitle: string) => PathReply;
  "project:relocate-workspace": (input: { projectId: string; sourcePath: string; targetPath: string }) => PathReply;

  "project-assets:write": (input: ProjectAssetWriteInput) => AssetReply<ProjectAssetCommit>;
  "project-assets:import-path": (input: ProjectAssetImportPathInput) => AssetReply<ProjectAssetCommit>;
  "project-assets:read": (input: ProjectAssetReadInput) => AssetReply<AssetReadResult<ProjectAssetRecord>>;
  "project-assets:stat": (input: ProjectAssetReadInput) => AssetReply<AssetStatResult<ProjectAssetRecord>>;
  "project-assets:restore": (input: ProjectAssetRestoreInput) => AssetReply<ProjectAssetCommit>;
  "project-assets:watch": (projectId: string, workspacePath: string) => AssetReply<true>;
  "project-assets:unwatch": (projectId: string) => AssetReply<true>;

  "library-assets:list": () => AssetReply<LibraryAssetList>;
  "library-assets:write": (input: LibraryAssetWriteInput) => AssetReply<LibraryAssetCommit>;
  "library-assets:import-path": (input: LibraryAssetImportInput) => AssetReply<LibraryAssetCommit>;
  "library-assets:read": (input: { ref: LibraryFileAssetRef }) => AssetReply<AssetReadResult<LibraryAssetRecord>>;
  "library-assets:stat": (input: { ref: LibraryFileAssetRef }) => AssetReply<AssetStatResult<LibraryAssetRecord>>;
  "library-assets:remove": (assetId: string) => AssetReply<true>;
  "library-assets:mark-legacy-migrated": () => AssetReply<true>;

  /** Never fails: an error comes back as { id, error }. */
  "fetch:request": (request: FetchProxyRequest) => FetchProxyResponse;
  "fetch:abort": (requestId: string) => void;
}

/** The page tells, nobody answers. */
export interface OneWayChannels {
  "tasks:set-active-count": (count: number) => void;
}

/** The host tells the page. */
export interface PushChannels {
  "account:changed": AccountState;
  "app-release:state-changed": ReleaseState;
  "chatgpt:changed": agent.ChatGptAuthStatus;
  "agent:event": agent.AgentSessionEnvelope;
  "project-assets:changed": ProjectAssetChange;
  "library-assets:changed": LibraryAssetChange;
}

/** The host asks the page, each time over a port of its own. */
export interface PortChannels {
  "agent:canvas-image-request": { request: agent.CanvasImageRequest; reply: agent.CanvasImageReadResult };
}

export type RequestChannel = keyof RequestChannels;
export type OneWayChannel = keyof OneWayChannels;
export type PushChannel = keyof PushChannels;
export type PortChannel = keyof PortChannels;
/**
 * The arguments as a tuple, with optional ones kept optional: for "project-assets:watch" it is
 * [projectId: string, workspacePath: string], for "account:refresh" it is [].
 */
export type RequestArguments<C extends RequestChannel> = Parameters<RequestChannels[C]>;
/**
 * The bare answer, not a promise of it: for "skills:remove" it is { ok: boolean }. The signatures
 * above are written without promises, so whoever sends the request over a channel has to add the
 * Promise.
 */
export type RequestResult<C extends RequestChannel> = ReturnType<RequestChannels[C]>;
