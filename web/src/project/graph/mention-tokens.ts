/** What stands in a prompt for a node of the canvas or an asset of the library. */
export const MENTION_PATTERN = /@\[(node|asset):([^\]]+)\]/g;
export const ASSET_MENTION_PATTERN = /@\[asset:([^\]]+)\]/g;

export const nodeToken = (nodeId: string): string => `@[node:${nodeId}]`;
export const assetToken = (assetId: string): string => `@[asset:${assetId}]`;

export type AssetMentionSegment = { type: "text"; value: string } | { type: "asset"; assetId: string };

/** Cuts a prompt at its asset tokens; node tokens stay in the text. */
export const splitAssetMentions = (text: string): AssetMentionSegment[] =>
  text
    .split(ASSET_MENTION_PATTERN)
    .map(
      (piece, index): AssetMentionSegment =>
        index % 2 === 1 ? { type: "asset", assetId: piece } : { type: "text", value: piece },
    )
    .filter((segment) => segment.type === "asset" || segment.value);
