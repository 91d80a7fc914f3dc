import type { AssetRef } from "./media.ts";

export const ACTIVE_REMOTE_TASK_STATUSES = [
  "submitting",
  "pending",
  "waiting_network",
  "waiting_configuration",
] as const;
export const TERMINAL_REMOTE_TASK_STATUSES = ["succeeded", "failed", "timed_out", "interrupted"] as const;
export const REMOTE_TASK_PHASES = ["queued", "running", "delivering", "settling", "downloading", "saving"] as const;

export type ActiveRemoteTaskStatus = (typeof ACTIVE_REMOTE_TASK_STATUSES)[number];
export type TerminalRemoteTaskStatus = (typeof TERMINAL_REMOTE_TASK_STATUSES)[number];
/** "submission_unknown" is neither active nor over: it waits for the user. */
export type RemoteMediaTaskStatus = ActiveRemoteTaskStatus | TerminalRemoteTaskStatus | "submission_unknown";
export type RemoteMediaTaskPhase = (typeof REMOTE_TASK_PHASES)[number];
export type RemoteRecoveryPhase = "confirming" | "fetching";

export const isActiveRemoteStatus = (status: unknown): status is ActiveRemoteTaskStatus =>
  (ACTIVE_REMOTE_TASK_STATUSES as readonly unknown[]).includes(status);
export const isTerminalRemoteStatus = (status: unknown): status is TerminalRemoteTaskStatus =>
  (TERMINAL_REMOTE_TASK_STATUSES as readonly unknown[]).includes(status);

/** The copy of a remote task that its node, or one of its items, carries. */
export interface NodeRemoteTaskSummary {
  id: string;
  status: RemoteMediaTaskStatus;
  phase?: RemoteMediaTaskPhase;
  progress?: number;
  submittedAt: number;
  sourceNodeId?: string;
  recoveryPhase?: RemoteRecoveryPhase;
}

/** Ties a generated medium to the script node that asked for it. */
export interface ScriptSource {
  scriptNodeId: string;
  shotId?: string;
  role?: ScriptSourceRole;
  version?: number;
}
export const SCRIPT_SOURCE_ROLES = ["entity-reference", "storyboard", "video", "dialogue", "sfx"] as const;
export type ScriptSourceRole = (typeof SCRIPT_SOURCE_ROLES)[number];

export interface RemoteMediaTaskTarget {
  projectId: string;
  canvasId: string;
  nodeId: string;
  itemId?: string;
  sourceNodeId?: string;
}

interface RemoteMediaTaskBase {
  id: string;
  capability: "image" | "video" | "audio";
  target: RemoteMediaTaskTarget;
  channelId: string;
  /** Whose plan pays, when a plan does: nobody else gets the result. */
  accountId?: string;
  modelName: string;
  baseUrlSnapshot: string;
  outputFormat?: string;
  idempotencyKey?: string;
  scriptSource?: ScriptSource;
  status: RemoteMediaTaskStatus;
  submittedAt: number;
  deadlineAt: number;
  remoteTaskId?: string;
  phase?: RemoteMediaTaskPhase;
  progress?: number;
  error?: string;
  /** Its service says itself that it has failed, so that only another generation can help. */
  hasNoResult?: boolean;
  /** It was refused, or failed before anything was sent. Whatever else failed may be at work there, and be paid for. */
  wasNeverTaken?: boolean;
  lastPolledAt?: number;
  queryRetryStartedAt?: number;
  recoveryRequested?: boolean;
  recoveryPhase?: RemoteRecoveryPhase;
}

export interface AdapterRemoteMediaTask extends RemoteMediaTaskBase {
  adapterId: string;
  adapterVersion: number;
  queryScriptSnapshot?: undefined;
}
export interface ScriptRemoteMediaTask extends RemoteMediaTaskBase {
  queryScriptSnapshot: string;
  adapterId?: undefined;
  adapterVersion?: undefined;
}

/** The record of one long generation, written down before anything is sent. */
export type RemoteMediaTask = AdapterRemoteMediaTask | ScriptRemoteMediaTask;

/** What the task runner hands to everything that works on a result, so that a replaced run changes nothing. */
export interface RemoteTaskRunContext {
  signal: AbortSignal;
  isActive(): boolean;
  isStorageKeyReferenced(key: string): boolean;
}

export type { AssetRef };
