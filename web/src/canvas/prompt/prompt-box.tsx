import { type CSSProperties, useMemo } from "react";
import type { AssetCandidate } from "../../generation/library/use-library-references.ts";
import type { ComposerReference } from "../../project/graph/references.ts";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import type { ReferenceInput } from "../generation/reference-input.ts";
import { drawLabels, drawTokens } from "./draw-prompt.ts";
import { MentionBox, type MentionBoxProps } from "./mention-box.tsx";
import { assetGroup, inputCandidates, referenceCandidates } from "./mention-candidates.ts";

const NO_ASSETS: readonly AssetCandidate[] = [];

interface BoxProps extends Pick<MentionBoxProps, "undoBeyond" | "caret"> {
  value: string;
  onChange: (value: string) => void;
  onSubmit?: () => void;
  placeholder: string;
  assetCandidates?: readonly AssetCandidate[];
  className?: string;
  style?: CSSProperties;
  autoFocus?: boolean;
  onClick?: () => void;
}

/** What a prompt needs of the library. It stays the same while the user types. */
function useAssets(candidates: readonly AssetCandidate[]) {
  const { language } = useTranslation();
  // biome-ignore lint/correctness/useExhaustiveDependencies: the list is named in the language of the moment.
  return useMemo(
    () => ({ known: new Map(candidates.map((asset) => [asset.assetId, asset])), group: assetGroup(candidates) }),
    [candidates, language],
  );
}

/** The prompt of a node, in which references stand by their labels. */
export function PromptBox({
  references,
  assetCandidates = NO_ASSETS,
  ...props
}: BoxProps & { references: readonly ComposerReference[] }) {
  const assets = useAssets(assetCandidates);
  const [draw, groups] = useMemo(
    () => [drawLabels(references, assets.known), referenceCandidates(references, assets.group)] as const,
    [references, assets],
  );
  return <MentionBox {...props} draw={draw} groups={groups} />;
}

/** The composed prompt of a configuration node, in which its inputs stand by their nodes. */
export function ComposedPromptBox({
  inputs,
  assetCandidates = NO_ASSETS,
  ...props
}: BoxProps & { inputs: readonly ReferenceInput[] }) {
  const assets = useAssets(assetCandidates);
  const [draw, groups] = useMemo(
    () => [drawTokens(inputs, assets.known), inputCandidates(inputs, assets.group)] as const,
    [inputs, assets],
  );
  return <MentionBox {...props} draw={draw} groups={groups} keepsFocused />;
}
