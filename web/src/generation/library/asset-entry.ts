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
  width: number;
  height: number;
  bytes: number;
  mimeType: string;
}

export interface TextEntry extends EntryBase {
  kind: "text";
  data: { content: string };
}
export interface ImageEntry extends EntryBase {
  kind: "image";
  data: StoredFile & { dataUrl: string };
}
export interface VideoEntry extends EntryBase {
  kind: "video";
  data: StoredFile & { url: string };
}

/** One saved asset of the user. */
export type AssetLibraryEntry = TextEntry | ImageEntry | VideoEntry;

type Unstamped<E> = E extends unknown ? Omit<E, "id" | "createdAt" | "updatedAt"> : never;
export type NewAssetLibraryEntry = Unstamped<AssetLibraryEntry> & { id?: string };
