/*
 * Offers the library's pictures and films for mentions in a prompt and finds the asset behind a
 * mention again. Both hooks read the same list from the store, and their results change identity
 * only when that list does, so they can serve as dependencies of other hooks.
 */
import { useMemo } from "react";
import type { AssetRef } from "../../types/media.ts";
import type { AssetLibraryEntry } from "./asset-entry.ts";
import { useAssetLibraryStore } from "./asset-library-store.ts";

/** An asset of the library that can be mentioned in a prompt. */
export interface AssetCandidate {
  assetId: string;
  kind: "image" | "video";
  title: string;
  coverUrl: string;
  /** The file of one that has no cover. */
  assetRef?: AssetRef;
}

/**
 * Checking `kind` tells which address is there: `dataUrl` for a picture, `url` for a film.
 */
export type ResolvedLibraryAsset = {
  title: string;
  storageKey?: string;
  assetRef?: AssetRef;
  mimeType: string;
} & ({ kind: "image"; dataUrl: string } | { kind: "video"; url: string });
export type LibraryAssetResolver = (assetId: string) => ResolvedLibraryAsset | undefined;

export function useLibraryAssetCandidates(): AssetCandidate[] {
  const assets = useAssetLibraryStore((state) => state.assets);
  return useMemo(
    () =>
      assets.flatMap(({ id, kind, title, coverUrl, data }) =>
        kind === "image" || kind === "video" ? [{ assetId: id, kind, title, coverUrl, assetRef: data.assetRef }] : [],
      ),
    [assets],
  );
}

/**
 * Works on a given list without React. An unknown id and a text entry both give undefined, so a
 * caller can't tell them apart.
 */
export function resolveLibraryAsset(
  assets: readonly AssetLibraryEntry[],
  assetId: string,
): ResolvedLibraryAsset | undefined {
  const entry = assets.find(({ id }) => id === assetId);
  if (!entry || entry.kind === "text") return undefined;
  const { title } = entry;
  const { storageKey, assetRef, mimeType } = entry.data;
  const file = { title, storageKey, assetRef, mimeType };
  return entry.kind === "image"
    ? { kind: "image", dataUrl: entry.data.dataUrl, ...file }
    : { kind: "video", url: entry.data.url, ...file };
}

export function useLibraryAssetResolver(): LibraryAssetResolver {
  const assets = useAssetLibraryStore((state) => state.assets);
  // A resolver keeps the list it was made with; after a change the hook returns a new one.
  return useMemo(() => (assetId) => resolveLibraryAsset(assets, assetId), [assets]);
}
