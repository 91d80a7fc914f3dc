import { mentionLabels, splitAtLabels } from "../../project/graph/mention-text.ts";
import type { ComposerReference } from "../../project/graph/references.ts";

/**
 * Calls each mention in a prompt what its reference is called now: "Image 1" must not turn into another picture when
 * one is taken out or comes first. A mention of what is gone goes with it.
 */
export function relabelMentions(
  prompt: string,
  before: readonly ComposerReference[],
  now: readonly ComposerReference[],
): string {
  const labels = new Map(now.map(({ nodeId, label }) => [nodeId, label]));
  const rename = (label: string) => labels.get(before.find((one) => one.label === label)?.nodeId ?? "") ?? "";
  return splitAtLabels(prompt, mentionLabels(before))
    .map(({ text, isLabel }) => (isLabel ? rename(text) : text))
    .join("");
}
