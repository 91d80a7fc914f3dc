/*
 * Works out which canvas nodes may serve as references for a given node and turns them into
 * numbered chips. Connections are followed to their source nodes, sources that carry nothing
 * usable are dropped, groups are opened into their members, and the remaining list is labelled in
 * order. Generation and mentioning share the same lookups but prefer them in opposite order: the
 * first looks at direct inputs before the configuration node, the second the other way round. The
 * functions keep no state, so the caller has to pass the current nodes and connections each time.
 */
import { type CanvasNode, CanvasNodeType, type Connection, type NodeResource } from "../../types/canvas.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { livingUrl } from "../media/object-urls.ts";
import { knownNode } from "../model/node-fields.ts";
import { getNodeTypeDefinition } from "../model/node-registry.ts";
import { nodeResourceOf } from "../model/node-resource.ts";

export type ReferenceKind = NodeResource["kind"];
export interface ReferenceOptions {
  /** Pictures, films and sounds count even before they have content. */
  strictReferences?: boolean;
}

/** A referenced node as a numbered chip. */
export interface ComposerReference {
  id: string;
  nodeId: string;
  kind: ReferenceKind;
  label: string;
  title: string;
  previewUrl?: string;
  text?: string;
  /**
   * Labels of inactive references are not offered by mentionLabels.
   */
  active: boolean;
}

const MEDIA_KINDS = ["image", "video", "audio"] as const;
const mediaKindOf = ({ type }: CanvasNode) => MEDIA_KINDS.find((kind) => kind === type);

/**
 * A type that defines its own resource function has the last word: when that returns null, the
 * general nodeResourceOf is not asked.
 */
function resourceOf(node: CanvasNode): NodeResource | undefined {
  const definition = getNodeTypeDefinition(node.type);
  return (definition?.resource ? definition.resource(node) : nodeResourceOf(node)) ?? undefined;
}

/**
 * Undefined means that the node can't be referenced. An image, video or audio node without content
 * ends here, before its registered kind could count; for other types the registered kind comes
 * before that of the resource.
 */
export function referenceKindOf(node: CanvasNode): ReferenceKind | undefined {
  const media = mediaKindOf(node);
  if (media) return node.metadata.content ? media : undefined;
  return getNodeTypeDefinition(node.type)?.referenceKind ?? resourceOf(node)?.kind;
}

/**
 * The strict option only adds empty media nodes; everything that counts without it still does.
 */
export const isReferenceLeaf = (node: CanvasNode, { strictReferences = false }: ReferenceOptions = {}): boolean =>
  (strictReferences && mediaKindOf(node) !== undefined) || referenceKindOf(node) !== undefined;

/**
 * Membership is stored on the members, so they come in the order of the node list, not in one kept
 * by the group.
 */
export const groupReferenceMembers = (
  groupId: string,
  nodes: readonly CanvasNode[],
  options?: ReferenceOptions,
): CanvasNode[] => nodes.filter((node) => node.metadata.groupId === groupId && isReferenceLeaf(node, options));

/** A group counts when it holds something that does. */
export const isReferenceableNode = (
  node: CanvasNode,
  nodes: readonly CanvasNode[],
  options?: ReferenceOptions,
): boolean =>
  isReferenceLeaf(node, options) ||
  (node.type === CanvasNodeType.Group &&
    nodes.some((one) => one.metadata.groupId === node.id && isReferenceLeaf(one, options)));

/** The sources of the connections into a node, in the order of the connections. */
export function directReferenceNodes(
  nodeId: string,
  nodes: readonly CanvasNode[],
  connections: readonly Connection[],
  options?: ReferenceOptions,
): CanvasNode[] {
  // Connections whose source no longer exists drop out. Two connections from the same source give
  // the node twice; flattenReferenceNodes removes such repeats.
  return connections
    .filter(({ toNodeId, lineage }) => toNodeId === nodeId && !lineage)
    .map(({ fromNodeId }) => nodes.find(({ id }) => id === fromNodeId))
    .filter((node) => node !== undefined)
    .filter((node) => isReferenceableNode(node, nodes, options));
}

/** What else goes into the configuration node that this node is an input of. */
export function configReferenceNodes(
  nodeId: string,
  nodes: readonly CanvasNode[],
  connections: readonly Connection[],
  options?: ReferenceOptions,
): CanvasNode[] {
  const isConfig = (id: string) => nodes.some((node) => node.id === id && node.type === CanvasNodeType.Config);
  // Only the first connection into a configuration node counts, so a node that feeds two of them
  // sees the inputs of one.
  const link = connections.find(({ fromNodeId, toNodeId }) => fromNodeId === nodeId && isConfig(toNodeId));
  if (!link) return [];
  return directReferenceNodes(link.toNodeId, nodes, connections, options).filter(({ id }) => id !== nodeId);
}

/** What can go into a generation: what is connected to the node, else what goes with it into its configuration node. */
export function upstreamReferenceNodes(
  nodeId: string,
  nodes: readonly CanvasNode[],
  connections: readonly Connection[],
  options?: ReferenceOptions,
): CanvasNode[] {
  // Groups are returned unopened here, and the fallback is used only when no direct input is left
  // after filtering.
  const direct = directReferenceNodes(nodeId, nodes, connections, options);
  return direct.length > 0 ? direct : configReferenceNodes(nodeId, nodes, connections, options);
}

/** Puts a group's members in its place; each node stays where it comes first. */
export const flattenReferenceNodes = (
  references: readonly CanvasNode[],
  nodes: readonly CanvasNode[],
): CanvasNode[] => [
  ...new Set(
    references.flatMap((node) => (node.type === CanvasNodeType.Group ? groupReferenceMembers(node.id, nodes) : node)),
  ),
];

/** What a node can mention: its inputs, or itself without any. */
export function referenceNodesOf(
  nodeId: string,
  nodes: readonly CanvasNode[],
  connections: readonly Connection[],
): CanvasNode[] {
  // No options are passed on this path, so empty media nodes can't be mentioned. The test is made
  // after opening the groups.
  const shared = flattenReferenceNodes(configReferenceNodes(nodeId, nodes, connections), nodes);
  if (shared.length > 0) return shared;
  const direct = flattenReferenceNodes(directReferenceNodes(nodeId, nodes, connections), nodes);
  return direct.length > 0 ? direct : nodes.filter((node) => node.id === nodeId && isReferenceLeaf(node));
}

export function referenceLabel(kind: ReferenceKind, index: number): string {
  const position = index + 1;
  switch (kind) {
    case "image":
      return translate("imageReferences.label", { index: position });
    case "video":
      return `${translate("canvas.configNode.videoReferences")} ${position}`;
    case "audio":
      return `${translate("canvas.configNode.audioReferences")} ${position}`;
    case "text":
      return translate("canvas.composer.resources.text", { index: position });
  }
}

/** The address of what a node shows, once there is one that works. */
export function nodeImageUrl(node: CanvasNode): string | undefined {
  const resource = resourceOf(node);
  const { content = "", mimeType } = knownNode(node).metadata;
  // Content of another type must not pass for a picture: with "application/pdf" this is empty, and
  // only an address from the resource can still give a preview. Content without a type is taken as
  // it is.
  const own = !mimeType || mimeType.startsWith("image/") ? content : "";
  return livingUrl((resource && "url" in resource && resource.url) || own) || undefined;
}

export function referenceTextOf(node: CanvasNode): string | undefined {
  // Empty content falls through to the prompt, so a text node that has only a prompt still has
  // something to show.
  if (node.type === CanvasNodeType.Text) return node.metadata.content || node.metadata.prompt;
  const resource = resourceOf(node);
  return resource?.kind === "text" ? resource.text : undefined;
}

/** Numbers the nodes, each kind by itself, in the order given. */
export function toComposerReferences(nodes: readonly CanvasNode[], active: boolean): ComposerReference[] {
  // For image, video, image the counters give 0, 0, 1, which referenceLabel shows as 1, 1, 2. A
  // number belongs to a place in this list, not to the node: the same node can have another one in
  // a different list.
  const counts: Record<ReferenceKind, number> = { image: 0, video: 0, audio: 0, text: 0 };
  return nodes.flatMap((node) => {
    const kind = referenceKindOf(node);
    // Leaving before the counter is raised keeps the numbers without gaps.
    if (!kind) return [];
    const label = referenceLabel(kind, counts[kind]++);
    const title = node.title || label;
    return {
      id: node.id,
      nodeId: node.id,
      kind,
      label,
      title,
      previewUrl: nodeImageUrl(node),
      text: referenceTextOf(node),
      active,
    };
  });
}

export const toActiveComposerReferences = (nodes: readonly CanvasNode[]): ComposerReference[] =>
  toComposerReferences(nodes, true);

/**
 * The numbers follow the list for this one node, so labels have to be matched against the
 * references of the node whose text is being read.
 */
export const mentionReferencesOf = (
  node: CanvasNode,
  nodes: readonly CanvasNode[],
  connections: readonly Connection[],
): ComposerReference[] => toActiveComposerReferences(referenceNodesOf(node.id, nodes, connections));
