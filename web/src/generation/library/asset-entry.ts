import type { AssetRef, LibraryFileAssetRef } from "../../types/media.ts";

interface EntryBase {
  id: string;
  title: string;
  tags: string[];
  source?: string;
  note?: string;
  /** The thumbnail; empty for films and texts. */
  coverUrl: string;
  /** `storageRef` marks an entry that mirrors a file of the library and keeps its id. */
  metadata?: { storageRef?: LibraryFileAssetRef; [field: string]: unknown };
  createdAt: string;
  updatedAt: string;
}
interface StoredFile {
  storageKey?: string;
  assetRef?: AssetRef;
  /** 0 as long as nobody has read the file. */
  width: number;
  height: number;
  bytes: number;
  mimeType: string;
}

export interface TextEntry extends EntryBase {
  kind: "text";
  /** Without content, the text stands in its file. */
  data: { content: string; assetRef?: AssetRef };
}
export interface ImageEntry extends EntryBase {
  kind: "image";
  data: StoredFile & { dataUrl: string };
}
export interface VideoEntry extends EntryBase {
  kind: "video";
  data: StoredFile & { url: string };
}

/**
 * One saved asset of the user. Those of the desktop's library come from its records and carry no address: who shows,
 * inserts or sends one reads its file then, through `data.assetRef`.
 */
export type AssetLibraryEntry = TextEntry | ImageEntry | VideoEntry;

type Unstamped<E> = E extends unknown ? Omit<E, "id" | "createdAt" | "updatedAt"> : never;
export type NewAssetLibraryEntry = Unstamped<AssetLibraryEntry> & { id?: string };
