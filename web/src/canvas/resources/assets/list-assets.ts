import type { AssetLibraryEntry } from "../../../generation/library/asset-entry.ts";
import { searchable } from "../../../lib/composed.ts";

/** In the order in which the kinds are shown. */
export const ASSET_KINDS = ["image", "video", "text"] as const satisfies readonly AssetLibraryEntry["kind"][];
export type AssetKind = (typeof ASSET_KINDS)[number];
const MOST_TAGS = 20;

export const tagsOf = (assets: readonly AssetLibraryEntry[]): string[] =>
  [...new Set(assets.flatMap(({ tags = [] }) => tags))].slice(0, MOST_TAGS);

/** Looks for the text in titles and tags. */
export function findAssets<A extends AssetLibraryEntry>(assets: readonly A[], query: string): readonly A[] {
  const wanted = searchable(query.trim());
  if (!wanted) return assets;
  return assets.filter(({ title, tags = [] }) => searchable([title, ...tags].join(" ")).includes(wanted));
}
