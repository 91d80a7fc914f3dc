/** Where a medium is kept. Project and library files live on disk, the rest in the page's own database. */
export interface ProjectFileAssetRef {
  backend: "project-file";
  assetId: string;
  projectId: string;
  relativePath: string;
  revision: number;
}

export interface LibraryFileAssetRef {
  backend: "library-file";
  assetId: string;
  relativePath: string;
  revision: number;
}

export interface IndexedDbAssetRef {
  backend: "indexeddb";
  storageKey: string;
}

export type AssetRef = ProjectFileAssetRef | LibraryFileAssetRef | IndexedDbAssetRef;

/** A blob that a remote task stored and that no canvas has claimed yet. */
export interface ProvisionalLease {
  storageKey: string;
  generation: number;
}

/** What every media store answers. */
export interface StoredMedia {
  url: string;
  storageKey?: string;
  assetRef?: AssetRef;
  provisionalLease?: ProvisionalLease;
  width?: number;
  height?: number;
  bytes: number;
  mimeType: string;
  durationMs?: number;
}

/** A picture handed to a generation as a reference. */
export interface ReferenceImage {
  id: string;
  name: string;
  type: string;
  dataUrl: string;
  url?: string;
  storageKey?: string;
  assetRef?: AssetRef;
}

/** A film or a sound handed to a generation as a reference. */
export interface ReferenceMedia {
  id: string;
  name: string;
  type: string;
  url: string;
  storageKey?: string;
  assetRef?: AssetRef;
}
