/*
 * Builds the rows of the "@" list from canvas references, node inputs and library assets. Each row
 * carries what the list shows and searches, and a makeChip that builds the element for the text
 * only when it is called. referenceCandidates and inputCandidates both put the canvas group first
 * and append the asset group they are given. Titles and labels are translated while a group is
 * made, so the groups must be made again when the language changes.
 */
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
  /**
   * Makes a new element at each call, since one element can stand in only one place and a row may
   * be chosen twice.
   */
  makeChip(): HTMLElement;
}
type CandidateGroup = MentionGroup<MentionCandidate>;

/** What a row of the list shows beside the name. */
const lookOf = (kind: ReferenceInput["type"], url: string | undefined): Pick<Mention, "icon" | "preview"> => ({
  icon: KIND_ICONS[kind],
  preview: url && (kind === "image" || kind === "video") ? { kind, url } : undefined,
});

const iconOf = (kind: ReferenceInput["type"]) => createElement(KIND_ICONS[kind], { className: "size-4" });

function assetMentions(assets: readonly AssetCandidate[]): MentionCandidate[] {
  // Tag and icon depend on the kind alone, so they are made once for each kind and shared by its
  // rows.
  const lookOfKind = (kind: AssetCandidate["kind"]) => ({
    detail: translate(`canvas.composer.assetTag.${kind}`),
    fallback: iconOf(kind),
  });
  const looks = { image: lookOfKind("image"), video: lookOfKind("video") };
  return assets.map((asset) => {
    const { assetId, kind, title, coverUrl, assetRef } = asset;
    // A video passes no URL to lookOf below, because its cover is a picture and would come back as
    // a video preview.
    const { detail, fallback } = looks[kind];
    return {
      id: `asset:${assetId}`,
      name: title,
      detail,
      ...lookOf(kind, kind === "image" ? coverUrl : undefined),
      thumbnail: assetRef && createElement(Cover, { medium: asset, fallback }),
      search: `${title} ${kind}`,
      makeChip: () => assetMentionChip(assetId, asset),
    };
  });
}

/** The library, which may be long: its list is made when "@" first asks for it, and not anew with every letter. */
export function assetGroup(assets: readonly AssetCandidate[]): CandidateGroup {
  let made: readonly MentionCandidate[] | undefined;
  return {
    title: translate("canvas.composer.groupAssets"),
    // An empty library counts as made too, since ??= makes the list anew only for null or
    // undefined. Spreading this object would read the getter at once, so it is handed on as it is.
    get mentions() {
      made ??= assetMentions(assets);
      return made;
    },
  };
}

/** The references that a text can name by their labels. */
export const referenceMentions = (references: readonly ComposerReference[]): MentionCandidate[] =>
  references
    .filter(({ active }) => active)
    .map((reference) => {
      // "Image 1" with the title "picture 1" and no text shows that title as its detail and is
      // searched as "Image 1 picture 1 image ".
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
      // The number counts inputs of the same type: of a text and two images, the last image gets
      // 2. The input is found by identity, so a copy of it would get 0.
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
