import {
  type ComposerReference,
  nodeImageUrl,
  type ReferenceKind,
  referenceLabel,
} from "../../project/graph/references.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import type { CanvasNode, Connection, GenerationMode } from "../../types/canvas.ts";
import { inputsSourceOf, needsStrictReferences, ownPictures } from "./node-request.ts";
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

  const changed = mode === "image" ? ownPictures(node, strictReferences).length : 0;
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

/** A prompt that is sent as it was written earlier, with the labels that its references have now. */
export function withPresentLabels(prompt: string, source: MentionSource): string {
  const { id, metadata } = source.node;
  const { mentions, composerContent } = metadata;
  if (mentions?.text.trim() !== prompt.trim()) return prompt;
  const ownId = composerContent === undefined ? id : undefined;
  return relabelWritten(mentions, prompt, mentionReferences(source), ownId);
}
