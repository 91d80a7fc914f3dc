import type { CloudErrorCode } from "./account.ts";
import { ask } from "./channel.ts";

export interface ManagedVideoSpec {
  resolution: string;
  orientation: "landscape" | "portrait" | "square";
  quality: string;
  duration: { min: number; max: number; default: number; integer: boolean };
}

export interface ManagedInputSlot {
  field: string;
  kind: string;
  required: boolean;
  accept_types: string[];
}

/** A model of the cloud's own catalogue, as the catalogue names its fields. */
export interface ManagedModelDescriptor {
  id: string;
  name: string;
  capability: "text" | "image" | "video" | "audio";
  execution: "direct" | "remote_task";
  /** Text models only. */
  input_modalities?: ["text"] | ["text", "image"];
  video_specs?: ManagedVideoSpec[];
  spec?: { aspectRatios?: string[]; resolutions?: string[]; qualities?: string[] };
  input_slots?: ManagedInputSlot[];
}

export type ManagedMultipartField =
  | { kind: "text"; name: string; value: string }
  | { kind: "bytes"; name: string; value: Uint8Array; filename: string; contentType: string };

export type ManagedRequestBody =
  | { kind: "json"; value: string }
  | { kind: "text"; value: string }
  | { kind: "bytes"; value: Uint8Array; contentType: string }
  | { kind: "multipart"; fields: ManagedMultipartField[] };

export interface ManagedModelRequest {
  id: string;
  method: "GET" | "POST" | "DELETE";
  path: string;
  headers: Record<string, string>;
  body?: ManagedRequestBody;
  /** Chooses the limits of time and size. */
  timeoutClass: "text" | "image" | "audio" | "video";
}

export interface ManagedModelResponse {
  id: string;
  status: number;
  statusText: string;
  headers: Record<string, string>;
  body:
    | { kind: "text"; value: string }
    | { kind: "bytes"; value: Uint8Array; contentType: string }
    | { kind: "temporary-file"; id: string; size: number; contentType: string };
}

/** What a request for managed models can fail with, as the message of its error. */
export type ManagedModelErrorCode =
  | "managed_gateway_not_configured"
  | "duplicate_managed_request_id"
  | "managed_invalid_request"
  | "managed_request_too_large"
  | "managed_request_aborted"
  | "managed_request_timeout"
  | "managed_gateway_unavailable"
  | "managed_invalid_response"
  | "managed_response_too_large"
  | "managed_quota_exhausted"
  /** The temporary file is gone: removed after its last piece, with its page, or at signing out. */
  | "managed_file_unavailable"
  | CloudErrorCode;

export const MANAGED_MODELS = {
  listModels: ask<[], ManagedModelDescriptor[]>("managed-models:list", 0),
  fetch: ask<[request: ManagedModelRequest], ManagedModelResponse>("managed-models:fetch", 1),
  abort: ask<[requestId: string], void>("managed-models:abort", 1),
  /**
   * The next piece of a temporary file, 16 MiB at most. At or past its end the piece is empty and the file is removed:
   * whoever gives up asks for that, too.
   */
  readFile: ask<[id: string, offset: number], Uint8Array>("managed-models:read-file", 2),
};
