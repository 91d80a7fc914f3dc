import type { ProjectAssetRecord } from "../lib/assets/records.ts";
import type { WebdavDomain } from "../ui/shared/settings-tables.ts";
import type { Medium } from "./travel.ts";
import type { SideFiles } from "./versions.ts";
import type { WebdavClient } from "./webdav/client.ts";
import type { LocalSource } from "./webdav/lines.ts";
import type { WebdavFileEntry } from "./webdav/manifest.ts";

// What the rooms of a sync are to each other. `run` leads it, `domains` know the data, `media` the files.

export interface SyncEvent {
  /** Missing for what concerns the whole sync. */
  domain?: WebdavDomain;
  /** As it stands in the table of stages, or the text of an error. */
  stage: string;
  current?: number;
  total?: number;
  status: "active" | "success" | "exception";
}

/** Tells how far a domain is. */
export type Say = (stage: string, current?: number, total?: number) => void;

export interface SyncResult {
  syncedAt: string;
  mergedRemote: boolean;
  canvases: number;
  assets: number;
  imageLogs: number;
  videoLogs: number;
  files: number;
  manifestBytes: number;
  uploadedFiles: number;
  uploadedBytes: number;
  /** In words, which files the server lacks; empty when it has all. */
  lacking: string;
}

/** What a machine knows of one of its files. */
export interface LocalMedium {
  bytes: number;
  mimeType: string;
  sha256?: string;
  originalName?: string;
  /** Of a project's file. */
  record?: ProjectAssetRecord;
}

/**
 * "missing" and "damaged" tell of the server; "unplaced" that the file can't lie on this machine, and stays there.
 */
export type Receipt = "done" | "missing" | "damaged" | "unplaced";

/**
 * Where media of one kind lie on this machine. `workspaceOf` knows the folder of a project whose files come before the
 * project itself is in the store.
 */
export interface MediaPlace {
  /** Whether this is the place of such a medium. */
  keeps(medium: Medium): boolean;
  /** Null when it isn't there, or can't be read. */
  find(medium: Medium): Promise<LocalMedium | null>;
  /** Where the client reads it. */
  source(medium: Medium): Promise<LocalSource | null>;
  /** Brings a file of the server to its place. */
  receive(client: Pick<WebdavClient, "get">, entry: WebdavFileEntry, medium: Medium): Promise<Receipt>;
}

export interface SentMedia {
  /** The new manifest's list. */
  files: WebdavFileEntry[];
  uploadedFiles: number;
  uploadedBytes: number;
  /** The names of those that are not here, and didn't come from the server either. */
  lacking: string[];
  /** The names of those that are too large for the server. */
  refused: string[];
}

/** The files of one domain, for one sync. */
export interface SyncMedia {
  /** Fetches those that are missing here and that the server has, three at a time. */
  bring(media: readonly Medium[], entries: readonly WebdavFileEntry[], say: Say): Promise<void>;
  /** Sends those that the server hasn't, three at a time. */
  send(media: readonly Medium[], entries: readonly WebdavFileEntry[], say: Say): Promise<SentMedia>;
  /** What both sides know of the files that projects name, once it was asked for them. */
  know(media: readonly Medium[], entries: readonly WebdavFileEntry[]): Promise<{ here: SideFiles; there: SideFiles }>;
  /** Lets go of what was fetched: what no record names by now may be cleaned up. To be called in any case. */
  end(): void;
}

/** What comes with the manifest that lies on the server, as it was read. */
export interface Arrival {
  data: Record<string, unknown>;
  files: readonly WebdavFileEntry[];
}

/** The data of one domain, ready to go. */
export interface Departure {
  data: Record<string, unknown>;
  /** Everything that the data names. */
  media: readonly Medium[];
  /** How many records there are, for the message at the end. */
  count: number;
}

/** Made for one sync. */
export interface SyncDomain {
  key: WebdavDomain;
  /** Where its own files lie, for `openSyncMedia`: asked before all others. */
  places?: readonly MediaPlace[];
  /** Takes over what has come: fetches what is missing first, then merges in one step with what is here by then. */
  take(arrival: Arrival, media: SyncMedia, say: Say): Promise<void>;
  /**
   * What is to be written now. It is kept on this machine before. Records of `arrival` that can't be read here go back
   * as they came.
   */
  leave(arrival: Arrival | null, media: SyncMedia): Promise<Departure>;
}
