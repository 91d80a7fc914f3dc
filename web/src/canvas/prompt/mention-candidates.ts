import { createElement } from "react";
import type { AssetCandidate } from "../../generation/library/use-library-references.ts";
import type { ComposerReference } from "../../project/graph/references.ts";
import type { Mention, MentionGroup } from "../../ui/controls/mentions.tsx";
import { translate } from "../../ui/i18n/runtime.ts";
import type { ReferenceInput } from "../generation/reference-input.ts";
import { Cover } from "../surface/cover.tsx";
import { KIND_ICONS } from "./kind-icons.ts";
import { inputMentionLabel } from "./mention-names.ts";
import { assetMentionChip, inputPreviewUrl, referenceLabelChip, referenceNodeChip } from "./prompt-chips.ts";

export interface MentionCandidate extends Mention {
  makeChip(): HTMLElement;
}
type CandidateGroup = MentionGroup<MentionCandidate>;

/** What a row of the list shows beside the name. */
const lookOf = (kind: ReferenceInput["type"], url: string | undefined): Pick<Mention, "icon" | "preview"> => ({
  icon: KIND_ICONS[kind],
  preview: url && (kind === "image" || kind === "video") ? { kind, url } : undefined,
});

const iconOf = (kind: ReferenceInput["type"]) => createElement(KIND_ICONS[kind], { className: "size-4" });

const assetMention = (asset: AssetCandidate): MentionCandidate => ({
  id: `asset:${asset.assetId}`,
  name: asset.title,
  detail: translate(`canvas.composer.assetTag.${asset.kind}`),
  ...lookOf(asset.kind, asset.kind === "image" ? asset.coverUrl : undefined),
  ...(asset.assetRef && { thumbnail: createElement(Cover, { medium: asset, fallback: iconOf(asset.kind) }) }),
  search: `${asset.title} ${asset.kind}`,
  makeChip: () => assetMentionChip(asset.assetId, asset),
});

/** The library, which may be long: its list is made when "@" first asks for it, and not anew with every letter. */
export function assetGroup(assets: readonly AssetCandidate[]): CandidateGroup {
  let made: readonly MentionCandidate[] | undefined;
  return {
    title: translate("canvas.composer.groupAssets"),
    get mentions() {
      made ??= assets.map(assetMention);
      return made;
    },
  };
}

/** The references that a text can name by their labels. */
export const referenceMentions = (references: readonly ComposerReference[]): MentionCandidate[] =>
  references
    .filter(({ active }) => active)
    .map((reference) => {
      const { nodeId: id, kind, label, title, text, previewUrl } = reference;
      return {
        id,
        name: label,
        detail: text || title,
        search: [label, title, kind, text].join(" "),
        ...lookOf(kind, previewUrl),
        makeChip: () => referenceLabelChip(reference),
      };
    });

export const referenceCandidates = (
  references: readonly ComposerReference[],
  assets: CandidateGroup,
): CandidateGroup[] => [
  { title: translate("canvas.composer.groupCanvas"), mentions: referenceMentions(references) },
  assets,
];

const videoUrl = (input: ReferenceInput) => (input.type === "video" ? input.video?.url : undefined);

function inputDetail(input: ReferenceInput): string {
  if (input.type === "group") return translate("canvas.node.nodeCount", { count: input.children.length });
  return (input.type === "text" && input.text) || input.title;
}

export const inputCandidates = (inputs: readonly ReferenceInput[], assets: CandidateGroup): CandidateGroup[] => [
  {
    title: translate("canvas.composer.groupCanvas"),
    mentions: inputs.map((input) => {
      const name = inputMentionLabel(input, inputs);
      return {
        id: input.nodeId,
        name,
        detail: inputDetail(input),
        ...lookOf(input.type, inputPreviewUrl(input) ?? videoUrl(input)),
        search: [name, input.title, input.type === "text" ? input.text : ""].join(" "),
        makeChip: () => referenceNodeChip(input),
      };
    }),
  },
  assets,
];
