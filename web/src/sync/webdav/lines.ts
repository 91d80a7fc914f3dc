import type { ExpectedFile, FileSource, FileTarget, TransferReply } from "../../lib/desktop/sync.ts";

export interface LineRequest {
  url: string;
  headers: Record<string, string>;
}

export type LineFailure = Extract<TransferReply, { state: "failed" }>;
export type LineAnswer =
  /** `bytes`: how long the answer's file is, where the server says so. */
  { state: "answered"; status: number; detail: string; etag: string; bytes?: number } | LineFailure;

export const bytesIn = (length: string | null | undefined): { bytes?: number } =>
  length ? { bytes: Number(length) } : {};

export type LocalSource = Exclude<FileSource, { kind: "page" }> | { kind: "page"; blob: Blob };

type Done = Extract<TransferReply, { state: "done" }>;
export interface MovedFile extends Pick<Done, "state" | "etag" | "commit"> {
  /** The web site doesn't hash what it sends. */
  file: { bytes: number; sha256?: string };
  content?: Blob;
}
export type MoveReply = MovedFile | Exclude<TransferReply, Done>;

/** How requests reach the server. None lasts longer than its time limit without a byte that moves. */
export interface WebdavLines {
  /** For requests without a body. */
  ask(method: string, request: LineRequest): Promise<LineAnswer>;
  send(request: LineRequest, source: LocalSource): Promise<MoveReply>;
  fetch(request: LineRequest, target: FileTarget, expected?: ExpectedFile): Promise<MoveReply>;
}

export const LINE_LIMIT_MS = 120_000;
