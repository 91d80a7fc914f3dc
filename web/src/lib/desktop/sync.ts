import type { LibraryFileAssetRef } from "../../types/media.ts";
import type {
  LibraryAssetCommit,
  LibraryAssetWriteInput,
  ProjectAssetCommit,
  ProjectAssetReadInput,
  ProjectAssetRecord,
  ProjectAssetRestoreInput,
} from "../assets/records.ts";
import { ask } from "./channel.ts";

/** Where a file lies that goes out. */
export type FileSource =
  | { kind: "page"; bytes: Uint8Array }
  | { kind: "project"; file: ProjectAssetReadInput }
  | { kind: "library"; ref: LibraryFileAssetRef };

/** Where a file goes that comes in. */
export type FileTarget =
  | { kind: "page" }
  | { kind: "project"; asset: Omit<ProjectAssetRestoreInput, "bytes"> }
  | { kind: "library"; asset: Omit<LibraryAssetWriteInput, "bytes"> };

/** What a file must be to count. */
export interface ExpectedFile {
  bytes: number;
  sha256?: string | undefined;
}

export interface TransferRequest {
  url: string;
  headers: Record<string, string>;
  /** One of the two: the file is sent with PUT or read with GET. */
  source?: FileSource;
  target?: FileTarget;
  expected?: ExpectedFile | undefined;
}

export type TransferReply =
  | {
      state: "done";
      /** What really went over the line. */
      file: { bytes: number; sha256: string };
      /** Empty when the server names none. */
      etag: string;
      /** For the page alone. */
      content?: Uint8Array;
      commit?: ProjectAssetCommit | LibraryAssetCommit;
    }
  | { state: "refused"; status: number; detail: string }
  /** The server has another file than the expected one, half of it perhaps. Nothing was kept. */
  | { state: "damaged" }
  /** On this machine another file has the id or the path, and stays; or the project's folder is gone. */
  | { state: "unplaced" }
  /**
   * "silent": no byte moved for too long, before the answer or within it. "cut": the connection broke off within the
   * answer. "endless": it is longer than any list. "file": the trouble is on this machine.
   */
  | { state: "failed"; reason: TransferFailure; message: string };
type TransferFailure = "silent" | "silent-download" | "connection" | "cut" | "endless" | "file";

/** No page can read more as a text. */
export const LONGEST_LIST = 512 * 2 ** 20;

export const SYNC = {
  /** Moves one file between a server and this machine, without holding it in memory. Never fails. */
  transfer: ask<[request: TransferRequest], TransferReply>("sync:transfer", 1),
  /** The records of those files of projects that are here, all in one go: a sync asks for thousands. */
  find: ask<[files: ProjectAssetReadInput[]], (ProjectAssetRecord | null)[]>("sync:find", 1),
};
