/*
 * Turns a prompt's text into a list of plain strings and chip elements for an editable box to
 * show. Both functions take the references and known assets once and return a function that can be
 * run on every new value. One looks for labels in the text between asset mentions, the other for
 * tokens that carry a kind and an id.
 */
import type { AssetCandidate } from "../../generation/library/use-library-references.ts";
import { mentionLabels, splitAtLabels } from "../../project/graph/mention-text.ts";
import { MENTION_PATTERN, nodeToken, splitAssetMentions } from "../../project/graph/mention-tokens.ts";
import type { ComposerReference } from "../../project/graph/references.ts";
import type { ReferenceInput } from "../generation/reference-input.ts";
import { assetMentionChip, referenceLabelChip, referenceNodeChip } from "./prompt-chips.ts";

export type DrawPrompt = (value: string) => (string | HTMLElement)[];

/** The assets of the library by their ids. */
export type KnownAssets = ReadonlyMap<string, AssetCandidate>;

/** Shows references where the prompt has their labels. */
export function drawLabels(references: readonly ComposerReference[], known: KnownAssets): DrawPrompt {
  const labels = mentionLabels(references);
  const referenceOf = (label: string) => references.find((one) => one.active && one.label === label);
  return (value) =>
    splitAssetMentions(value).flatMap((segment) =>
      segment.type === "asset"
        ? assetMentionChip(segment.assetId, known.get(segment.assetId))
        : splitAtLabels(segment.value, labels).map(({ text, isLabel }) => {
            // A label without an active reference stays in the prompt as plain text.
            const reference = isLabel && referenceOf(text);
            return reference ? referenceLabelChip(reference) : text;
          }),
    );
}

/** Shows nodes and assets where the prompt has their tokens. */
export function drawTokens(inputs: readonly ReferenceInput[], known: KnownAssets): DrawPrompt {
  const nodes = new Map(inputs.map((input) => [input.nodeId, input]));
  return (value) => {
    const pieces: (string | HTMLElement)[] = [];
    let end = 0;
    for (const { 0: token, 1: kind, 2: id = "", index } of value.matchAll(MENTION_PATTERN)) {
      const input = nodes.get(id);
      pieces.push(value.slice(end, index));
      if (kind === "asset") pieces.push(assetMentionChip(id, known.get(id)));
      else pieces.push(input ? referenceNodeChip(input) : nodeToken(id));
      // In "a @[node:x] b" the token starts at 2 and is 9 long, so the next piece starts at 11,
      // with the space.
      end = index + token.length;
    }
    // What follows the last token, or the whole value when there is none.
    return [...pieces, value.slice(end)];
  };
}
