import { mentionLabels, splitAtLabels } from "../../project/graph/mention-text.ts";
import { type ComposerReference, referenceLabel } from "../../project/graph/references.ts";
import type { NodeMetadata } from "../../types/canvas.ts";

type Named = Pick<ComposerReference, "nodeId" | "label" | "active">;

/**
 * Calls each mention in a prompt what its reference is called now: "Image 1" must not turn into another picture when
 * one is taken out or comes first. A mention of what is gone goes with it.
 */
export function relabelMentions(prompt: string, before: readonly Named[], now: readonly Named[]): string {
  const labels = new Map(now.map(({ nodeId, label }) => [nodeId, label]));
  const rename = (label: string) => labels.get(before.find((one) => one.label === label)?.nodeId ?? "") ?? "";
  return splitAtLabels(prompt, mentionLabels(before))
    .map(({ text, isLabel }) => (isLabel ? rename(text) : text))
    .join("");
}

/** Which nodes a prompt speaks of, when it speaks of any. */
export function mentionsIn(text: string, references: readonly ComposerReference[]): NodeMetadata["mentions"] {
  const isNaming = splitAtLabels(text, mentionLabels(references)).some(({ isLabel }) => isLabel);
  const nodes = Object.fromEntries(references.map(({ label, nodeId }) => [label, nodeId]));
  return isNaming ? { text, nodes } : undefined;
}

/**
 * The same for a prompt that was written earlier. A label whose node has gone stays where nothing else that was known
 * then has taken it: a new picture in its place is meant by it. The prompt that made a picture names no other one than
 * it did: what has gone is numbered after all that is there. Where only that picture goes out, it is "Image 1" itself.
 */
export function relabelWritten(
  nodes: NonNullable<NodeMetadata["mentions"]>["nodes"],
  text: string,
  now: readonly ComposerReference[],
  isRecord = false,
): string {
  const before = Object.entries(nodes).map(([label, nodeId]) => ({ label, nodeId, active: true }));
  const known = new Set(Object.values(nodes));
  const pictures = [...now, ...before].map((_, index) => referenceLabel("image", index));
  const free = pictures.filter((label) => !now.some((one) => one.label === label));
  const isAlone = now.filter(({ kind }) => kind === "image").length === 1;
  const kept = before.flatMap((one) => {
    if (now.some(({ nodeId }) => nodeId === one.nodeId)) return [];
    if (isRecord && pictures.includes(one.label)) return { ...one, label: isAlone ? one.label : (free.shift() ?? "") };
    return now.some(({ label, nodeId }) => label === one.label && known.has(nodeId)) ? [] : one;
  });
  return relabelMentions(text, before, [...now, ...kept]);
}
