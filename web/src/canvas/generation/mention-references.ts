import {
  type ComposerReference,
  nodeImageUrl,
  type ReferenceKind,
  referenceLabel,
} from "../../project/graph/references.ts";
import { referenceKeyOf, typedPromptOf } from "../../project/model/node-metadata.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import type { CanvasNode, Connection, GenerationMode } from "../../types/canvas.ts";
import { changedPictures, inputsSourceOf, needsStrictReferences, ownPictures } from "./node-request.ts";
import { relabelWritten } from "./relabel-mentions.ts";
import { collectUpstreamInputs, flattenInputs } from "./upstream-inputs.ts";

export interface MentionSource {
  node: CanvasNode;
  mode: GenerationMode;
  /** The settings that hold for the node. */
  config: AiConfig;
  nodes: readonly CanvasNode[];
  connections: readonly Connection[];
}

/**
 * What the prompt of a node can name. A label is the place in the list that goes out: a picture that is changed comes
 * first, and a node with several pictures takes several places.
 */
export function mentionReferences({ node, mode, config, nodes, connections }: MentionSource): ComposerReference[] {
  const strictReferences = needsStrictReferences(config, mode);
  const places: Record<ReferenceKind, number> = { image: 0, video: 0, audio: 0, text: 0 };
  const take = (source: CanvasNode, kind: ReferenceKind, count: number, text?: string): ComposerReference => {
    const label = referenceLabel(kind, places[kind]);
    places[kind] += count;
    const { id, title } = source;
    return { id, nodeId: id, kind, label, title: title || label, previewUrl: nodeImageUrl(source), text, active: true };
  };

  const changed = changedPictures(node, mode, strictReferences).length;
  const own = changed > 0 ? [take(node, "image", changed)] : [];
  const sourceId = inputsSourceOf({ nodeId: node.id, mode, config, nodes, connections });
  const inputs = flattenInputs(collectUpstreamInputs(sourceId, nodes, connections, { strictReferences, mode }));
  const connected = inputs.flatMap((input) => {
    const source = nodes.find(({ id }) => id === input.nodeId);
    // It is one of a group that is connected to it, and goes out once.
    if (!source || (changed > 0 && source.id === node.id)) return [];
    const count = input.type === "image" ? input.images.length : 1;
    return take(source, input.type, count, input.type === "text" ? input.text : undefined);
  });
  return [...own, ...connected];
}

/** What the labels stood for in the prompt that made a picture: it remembers the files that went out, in their order. */
function picturesBehind({ node, nodes }: MentionSource, references: readonly ComposerReference[]) {
  const holders = nodes.filter(({ id }) => references.some(({ nodeId }) => nodeId === id));
  const holderOf = (key: string) =>
    holders.find((holder) => ownPictures(holder, true).some((file) => referenceKeyOf(file) === key));
  const { references: keys = [] } = node.metadata;
  return Object.fromEntries(keys.map((key, index) => [referenceLabel("image", index), holderOf(key)?.id ?? key]));
}

/** Which nodes the labels in a prompt stood for when it was written, if that is known. */
export function meantBy(
  prompt: string,
  source: MentionSource,
  references: readonly ComposerReference[],
): Readonly<Record<string, string>> | undefined {
  const { metadata } = source.node;
  const noted = metadata.mentions?.text.trim() === prompt.trim() ? metadata.mentions.nodes : undefined;
  const isSent = isRecord(source, references) && typedPromptOf(metadata).trim() === prompt.trim();
  // A picture may have been connected after its label was typed.
  return isSent ? { ...picturesBehind(source, references), ...noted } : noted;
}

/** It was asked for before it took the first place among those of its own node. */
const isRecord = ({ node }: MentionSource, [first]: readonly ComposerReference[]): boolean =>
  node.metadata.composerContent === undefined && first?.nodeId === node.id;

/** A prompt that was written earlier, with the labels that its references have now: as it is shown, and as it is sent. */
export function withPresentLabels(
  prompt: string,
  source: MentionSource,
  references: readonly ComposerReference[] = mentionReferences(source),
): string {
  const meant = meantBy(prompt, source, references);
  return meant ? relabelWritten(meant, prompt, references, isRecord(source, references)) : prompt;
}
