import type { AssetCandidate } from "../../generation/library/use-library-references.ts";
import type { ComposerReference } from "../../project/graph/references.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import type { ReferenceInput } from "../generation/reference-input.ts";
import { inputMentionLabel } from "./mention-names.ts";
import { assetMentionChip, inputPreviewUrl, referenceLabelChip, referenceNodeChip } from "./prompt-chips.ts";

export interface MentionCandidate {
  id: string;
  kind: ReferenceInput["type"];
  name: string;
  detail: string;
  previewUrl?: string;
  /** What a typed query is looked for in. */
  search: string;
  makeChip(): HTMLElement;
}
export interface MentionGroup {
  title: string;
  candidates: readonly MentionCandidate[];
}

const assetCandidates = (assets: readonly AssetCandidate[]): MentionGroup => ({
  title: translate("canvas.composer.groupAssets"),
  candidates: assets.map((asset) => ({
    id: `asset:${asset.assetId}`,
    kind: asset.kind,
    name: asset.title,
    detail: translate(`canvas.composer.assetTag.${asset.kind}`),
    previewUrl: asset.kind === "image" ? asset.coverUrl : undefined,
    search: `${asset.title} ${asset.kind}`,
    makeChip: () => assetMentionChip(asset.assetId, asset),
  })),
});

export const referenceCandidates = (
  references: readonly ComposerReference[],
  assets: readonly AssetCandidate[],
): MentionGroup[] => [
  {
    title: translate("canvas.composer.groupCanvas"),
    candidates: references
      .filter(({ active }) => active)
      .map((reference) => {
        const { nodeId: id, kind, label, title, text, previewUrl } = reference;
        return {
          id,
          kind,
          name: label,
          detail: text || title,
          previewUrl,
          search: [label, title, kind, text].join(" "),
          makeChip: () => referenceLabelChip(reference),
        };
      }),
  },
  assetCandidates(assets),
];

const videoUrl = (input: ReferenceInput) => (input.type === "video" ? input.video?.url : undefined);

function inputDetail(input: ReferenceInput): string {
  if (input.type === "group") return translate("canvas.node.nodeCount", { count: input.children.length });
  return (input.type === "text" && input.text) || input.title;
}

export const inputCandidates = (
  inputs: readonly ReferenceInput[],
  assets: readonly AssetCandidate[],
): MentionGroup[] => [
  {
    title: translate("canvas.composer.groupCanvas"),
    candidates: inputs.map((input) => {
      const name = inputMentionLabel(input, inputs);
      return {
        id: input.nodeId,
        kind: input.type,
        name,
        detail: inputDetail(input),
        previewUrl: inputPreviewUrl(input) ?? videoUrl(input),
        search: [name, input.title, input.type === "text" ? input.text : ""].join(" "),
        makeChip: () => referenceNodeChip(input),
      };
    }),
  },
  assetCandidates(assets),
];

/** The groups with what matches; empty ones are left out. */
export function matchCandidates(groups: readonly MentionGroup[], query: string): MentionGroup[] {
  const wanted = query.trim().toLowerCase();
  return groups
    .map(({ title, candidates }) => ({
      title,
      candidates: candidates.filter(({ search }) => search.toLowerCase().includes(wanted)),
    }))
    .filter(({ candidates }) => candidates.length > 0);
}
