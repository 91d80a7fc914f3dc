import { useMemo } from "react";
import type { AssetLibraryEntry } from "./asset-entry.ts";
import { useAssetLibraryStore } from "./asset-library-store.ts";

/** An asset of the library that can be mentioned in a prompt. */
export interface AssetCandidate {
  assetId: string;
  kind: "image" | "video";
  title: string;
  coverUrl: string;
}

export type ResolvedLibraryAsset = { title: string; storageKey?: string; mimeType: string } & (
  | { kind: "image"; dataUrl: string }
  | { kind: "video"; url: string }
);
export type LibraryAssetResolver = (assetId: string) => ResolvedLibraryAsset | undefined;

export function useLibraryAssetCandidates(): AssetCandidate[] {
  const assets = useAssetLibraryStore((state) => state.assets);
  return useMemo(
    () =>
      assets.flatMap(({ id, kind, title, coverUrl }) =>
        kind === "image" || kind === "video" ? [{ assetId: id, kind, title, coverUrl }] : [],
      ),
    [assets],
  );
}

export function resolveLibraryAsset(
  assets: readonly AssetLibraryEntry[],
  assetId: string,
): ResolvedLibraryAsset | undefined {
  const entry = assets.find(({ id }) => id === assetId);
  if (!entry || entry.kind === "text") return undefined;
  const { title } = entry;
  const { storageKey, mimeType } = entry.data;
  return entry.kind === "image"
    ? { kind: "image", title, dataUrl: entry.data.dataUrl, storageKey, mimeType }
    : { kind: "video", title, url: entry.data.url, storageKey, mimeType };
}

export function useLibraryAssetResolver(): LibraryAssetResolver {
  const assets = useAssetLibraryStore((state) => state.assets);
  return useMemo(() => (assetId) => resolveLibraryAsset(assets, assetId), [assets]);
}
