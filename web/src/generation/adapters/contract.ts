import type { AiConfig } from "../../types/ai-config.ts";
import type { RemoteMediaTaskPhase, RemoteRecoveryPhase } from "../../types/remote-task.ts";

export type MediaModality = "image" | "video" | "speech" | "music";
export type GenerationParams = Record<string, unknown>;

export type GenerationResult =
  | { kind: "image"; sources: string[] }
  | { kind: "video"; source: Blob | string; mimeType: string }
  | { kind: "audio"; source: Blob | string; mimeType: string };

export type RemoteQueryResult =
  | {
      status: "pending";
      phase?: Exclude<RemoteMediaTaskPhase, "saving">;
      progress?: number;
      recoveryPhase?: RemoteRecoveryPhase;
    }
  | { status: "succeeded"; result: GenerationResult }
  | {
      status: "failed";
      error: string;
      /** The service itself says that the task has failed: there is no result that could still be fetched. */
      hasNoResult?: boolean;
    }
  | { status: "submission_unknown"; error: string };

/** The configuration with the channel's address, key and format laid over it, for one model. */
export type ModelRequestConfig = AiConfig;

export interface AdapterContext {
  config: ModelRequestConfig;
  channelId: string;
  prompt: string;
  images: string[];
  /** What the files are called where a form sends them. */
  imageNames?: readonly string[];
  audios?: string[];
  videos?: string[];
  params: GenerationParams;
  idempotencyKey?: string;
  signal?: AbortSignal;
}

export interface AdapterQueryContext extends AdapterContext {
  taskId: string;
  recover?: boolean;
  /** Told before anything that takes long, such as a download: a query that stays silent is given up and repeated. */
  onPhase?: (phase: RemoteMediaTaskPhase) => Promise<void>;
}

interface AdapterIdentity {
  id: string;
  version: number;
  modality: MediaModality;
}

export interface DirectMediaAdapter extends AdapterIdentity {
  execution: "direct";
  generate(context: AdapterContext): Promise<GenerationResult>;
}

export interface RemoteMediaAdapter extends AdapterIdentity {
  execution: "remote_task";
  /** The service deduplicates submissions that carry the same key, so an unknown outcome may be sent again. */
  idempotentSubmit?: boolean;
  /** Of several reference pictures only the first is sent, and the user is told. */
  takesOneImage?: boolean;
  /** Fails when the service would refuse the request for certain. Asked before anything is recorded or sent. */
  validate?(context: AdapterContext): void | Promise<void>;
  /**
   * Called again with the very same context object when a submission is repeated with its key: a body that depends
   * on anything that may change is kept by that object. May fail with a `PendingSubmissionError`.
   */
  submit(context: AdapterContext): Promise<{ taskId: string }>;
  query(context: AdapterQueryContext): Promise<RemoteQueryResult>;
  recover?(context: AdapterQueryContext): Promise<RemoteQueryResult>;
}

/** The service is still busy with the first submission of this key: the same one is sent again after the delay. */
export interface PendingSubmissionError extends Error {
  idempotencyPending: true;
  retryAfterMs: number;
}

/** Wraps the protocol of one outside service for one modality. */
export type MediaAdapter = DirectMediaAdapter | RemoteMediaAdapter;

export interface GenerationRequest {
  config: AiConfig;
  modality: MediaModality;
  prompt: string;
  images?: string[];
  imageNames?: readonly string[];
  params?: GenerationParams;
  signal?: AbortSignal;
}
