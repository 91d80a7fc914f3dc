import type { ComposerReference } from "../../project/graph/references.ts";
import { referenceLabel, toActiveComposerReferences } from "../../project/graph/references.ts";
import type { CanvasNode } from "../../types/canvas.ts";

export type ComposerSegment =
  | { type: "text"; value: string }
  | { type: "reference"; reference: ComposerReference }
  | { type: "command"; name: string };

export const referenceMarker = ({ label }: Pick<ComposerReference, "label">): string => `@${label}`;
export const commandMarker = (name: string): string => `/${name}`;

/** A prompt in pieces: its text, and the markers of the nodes and commands that it names. */
export function segmentComposerValue(
  value: string,
  references: readonly ComposerReference[],
  commands: readonly string[] = [],
): ComposerSegment[] {
  const markers: [marker: string, segment: ComposerSegment][] = [
    ...references.map((reference) => [referenceMarker(reference), { type: "reference", reference }] as const),
    ...commands.map((name) => [commandMarker(name), { type: "command", name }] as const),
  ].map(([marker, segment]) => [marker, segment]);
  // Longest first, so that "@Image 10" is never taken for "@Image 1".
  markers.sort(([a], [b]) => b.length - a.length);

  const segments: ComposerSegment[] = [];
  let from = 0;
  while (markers.length > 0) {
    const found = markers
      .map(([marker, segment]) => ({ marker, segment, at: value.indexOf(marker, from) }))
      .filter(({ at }) => at >= 0)
      .reduce((first, next) => (!first || next.at < first.at ? next : first), undefined as Found | undefined);
    if (!found) break;
    if (found.at > from) segments.push({ type: "text", value: value.slice(from, found.at) });
    segments.push(found.segment);
    from = found.at + found.marker.length;
  }
  if (from < value.length || segments.length === 0) segments.push({ type: "text", value: value.slice(from) });
  return segments;
}
type Found = { marker: string; segment: ComposerSegment; at: number };

/** The references that a prompt really names, each once. */
export const namedReferences = (value: string, references: readonly ComposerReference[]): ComposerReference[] => [
  ...new Set(
    segmentComposerValue(value, references).flatMap((segment) =>
      segment.type === "reference" ? segment.reference : [],
    ),
  ),
];

/**
 * What "@" offers: the nodes that the prompt doesn't name yet, those selected on the canvas first. Labels follow the
 * canvas, which may have changed since another node was named: then its label is taken, and the next free one counts.
 */
export function offerReferences(
  nodes: readonly CanvasNode[],
  selectedNodeIds: readonly string[],
  named: readonly ComposerReference[],
): ComposerReference[] {
  const all = toActiveComposerReferences(nodes);
  const taken = new Set(named.map(({ label }) => label));
  const next = { image: 0, video: 0, audio: 0, text: 0 };
  for (const { kind } of all) next[kind] += 1;
  const free = ({ kind, label }: ComposerReference) => {
    let found = label;
    while (taken.has(found)) found = referenceLabel(kind, next[kind]++);
    return found;
  };
  const offered = all
    .filter(({ nodeId }) => !named.some((one) => one.nodeId === nodeId))
    .map((reference) => ({ ...reference, label: free(reference) }));
  const isSelected = ({ nodeId }: ComposerReference) => selectedNodeIds.includes(nodeId);
  return [...offered.filter(isSelected), ...offered.filter((one) => !isSelected(one))];
}
