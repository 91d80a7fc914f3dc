/** A request that the host sends for the page, free of the browser's cross-origin rules. */
export interface FetchProxyRequest {
  /** Unique among the page's requests in flight. */
  id: string;
  url: string;
  method?: string;
  headers?: Record<string, string>;
  body?: string | Uint8Array;
  timeoutMs?: number;
  /** A download of raw bytes, allowed from the media storage only. */
  responseType?: "bytes";
}

export interface FetchProxyReply {
  id: string;
  status: number;
  statusText: string;
  headers: Record<string, string>;
  /** Empty for a download of raw bytes. */
  body: string;
  bytes?: Uint8Array;
  error?: undefined;
}
export interface FetchProxyFailure {
  id: string;
  error: string;
}
export type FetchProxyResponse = FetchProxyReply | FetchProxyFailure;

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
