import type { AssetCandidate } from "../../generation/library/use-library-references.ts";
import { MENTION_PATTERN } from "../../project/graph/mention-tokens.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import type { ReferenceInput } from "../generation/reference-input.ts";

/** What an input is called among the others of its kind. */
export function inputMentionLabel(input: ReferenceInput, inputs: readonly ReferenceInput[]): string {
  const index = inputs.filter(({ type }) => type === input.type).indexOf(input) + 1;
  return translate(`canvas.composer.resources.${input.type}`, { index });
}

/** A composed prompt as it reads, with names in the place of its tokens. */
export const nameMentions = (
  prompt: string,
  inputs: readonly ReferenceInput[],
  assets: readonly AssetCandidate[],
): string =>
  prompt.replace(MENTION_PATTERN, (token, kind: string, id: string) => {
    const input = inputs.find(({ nodeId }) => nodeId === id);
    if (kind === "node") return input ? inputMentionLabel(input, inputs) : token;
    return assets.find(({ assetId }) => assetId === id)?.title ?? translate("canvas.composer.assetUnknown");
  });
