/*
 * Works out what connected nodes contribute to a generation: pictures, a film, a sound or a text.
 * `collectUpstreamInputs` walks the upstream nodes and groups, `inputOf` decides for a single
 * node, and `flattenInputs` undoes the grouping. With strict references a media node whose file is
 * missing still gives an input, so the gap can be seen; otherwise it may fall back to its prompt
 * or give nothing.
 */
import { extForMimeType, withExtension } from "../../lib/assets/names.ts";
import {
  groupReferenceMembers,
  type ReferenceOptions,
  upstreamReferenceNodes,
} from "../../project/graph/references.ts";
import { MODEL3D_NODE_TYPE } from "../../project/model/builtin-node-types.ts";
import { knownNode } from "../../project/model/node-fields.ts";
import { getNodeTypeDefinition } from "../../project/model/node-registry.ts";
import type { CanvasNode, Connection, GenerationMode } from "../../types/canvas.ts";
import type { ReferenceImage, ReferenceMedia } from "../../types/media.ts";
import { type ChosenViews, chosenViewsOf, modelImages } from "./model-views.ts";
import type { ReferenceInput } from "./reference-input.ts";

export interface InputOptions extends ReferenceOptions {
  /** By default what the node itself has chosen. */
  reference3dViews?: ChosenViews;
  /** What is made of it: a film takes the picture that a node shows, for each one is a frame of its own. */
  mode?: GenerationMode;
}

/**
 * What the metadata of a node and an item of its batch have in common, so `imageOf` takes either.
 */
type Medium = Pick<ReferenceImage, "storageKey" | "assetRef"> & { content?: string; mimeType?: string };

/**
 * The address is empty when there is no content; the file can then be found only by its storage
 * key or asset reference.
 */
const imageOf = (id: string, name: string, medium: Medium): ReferenceImage => ({
  id,
  name: withExtension(name, extForMimeType(medium.mimeType ?? "", "png")),
  type: medium.mimeType || "image/png",
  dataUrl: medium.content ?? "",
  storageKey: medium.storageKey,
  assetRef: medium.assetRef,
});

/**
 * The extension and the type to assume when a node has no MIME type.
 */
const MEDIA = { video: ["mp4", "video/mp4"], audio: ["mp3", "audio/mpeg"] } as const;
function mediumOf(kind: keyof typeof MEDIA, { id, title, metadata }: CanvasNode, url: string): ReferenceMedia {
  const { mimeType, storageKey, assetRef } = metadata;
  const [extension, type] = MEDIA[kind];
  const name = withExtension(title || id, extForMimeType(mimeType ?? "", extension));
  return { id, name, type: mimeType || type, url, storageKey, assetRef };
}

/**
 * The first rule that fits decides: views of a 3D model, the whole batch, the node's own file, the
 * resource of its type, an empty input if strict, and at last a text. So an image node with both a
 * file and a prompt gives the picture.
 */
function inputOf(
  node: CanvasNode,
  { strictReferences = false, reference3dViews, mode }: InputOptions,
): ReferenceInput | undefined {
  const { id: nodeId, title, type, metadata } = knownNode(node);
  if (type === "script") return undefined;
  const named = { nodeId, title };
  const name = title || nodeId;
  const { content = "", prompt = "", images = [], storageKey } = metadata;

  const views = type === MODEL3D_NODE_TYPE ? modelImages(node, reference3dViews) : [];
  // A model without views goes on to the rules below.
  if (views.length > 0) return { ...named, type: "image", images: views };
  if (strictReferences && mode !== "video" && type === "image" && images.length > 0) {
    // What failed of a batch is no reason to do without the rest.
    const kept = images.filter((item) => item.content || item.storageKey || item.assetRef);
    // If the whole batch failed, its items are passed on without a file, so the input doesn't
    // vanish. Of four items with one failed, three are passed; the ids join node and item and so
    // differ from each other.
    const files = (kept.length > 0 ? kept : images).map((item) =>
      imageOf(`${nodeId}:${item.id}`, `${name}-${item.id}`, item),
    );
    return { ...named, type: "image", images: files };
  }
  // A storage key alone counts only when strict, and the address is then empty.
  const hasFile = Boolean(content || (strictReferences && storageKey));
  if (hasFile && type === "image") return { ...named, type, images: [imageOf(nodeId, name, metadata)] };
  if (hasFile && type === "video") return { ...named, type, video: mediumOf(type, node, content) };
  if (hasFile && type === "audio") return { ...named, type, audio: mediumOf(type, node, content) };

  const definition = getNodeTypeDefinition(type);
  const resource = definition?.resource?.(node);
  if (resource?.kind === "text" && resource.text) return { ...named, type: "text", text: resource.text };
  if (resource && resource.kind !== "text" && resource.url) {
    const { kind, url } = resource;
    if (kind === "image")
      return { ...named, type: kind, images: [imageOf(nodeId, name, { ...metadata, content: url })] };
    return kind === "video"
      ? { ...named, type: kind, video: mediumOf(kind, node, url) }
      : { ...named, type: kind, audio: mediumOf(kind, node, url) };
  }

  // A type that declares no kind counts by its own name.
  const kind = definition?.referenceKind ?? type;
  if (strictReferences && kind === "image") return { ...named, type: kind, images: [] };
  if (strictReferences && (kind === "video" || kind === "audio")) return { ...named, type: kind };
  // Reached only when not strict: a type that stands for an image doesn't hand on its prompt in
  // place of the picture.
  if (definition?.referenceKind === "image") return undefined;
  // Only the content of a text node is read as text; other nodes, and a text node that is empty,
  // give their prompt.
  const text = (type === "text" && content) || prompt;
  return text ? { ...named, type: "text", text } : undefined;
}

/** What one node gives to another; usually one thing or nothing. */
export const nodeReferenceInputs = (node: CanvasNode, options: InputOptions = {}): ReferenceInput[] => {
  const input = inputOf(node, options);
  return input ? [input] : [];
};

/** What flows into a node, in the order of its connections; a group as one input with those of its members. */
export function collectUpstreamInputs(
  nodeId: string,
  nodes: readonly CanvasNode[],
  connections: readonly Connection[],
  { reference3dViews = chosenViewsOf(nodes.find(({ id }) => id === nodeId)), ...rest }: InputOptions = {},
): ReferenceInput[] {
  // The views chosen at the receiving node apply to each model that flows into it, also within
  // groups.
  const options = { ...rest, reference3dViews };
  return upstreamReferenceNodes(nodeId, nodes, connections, options).flatMap((node): ReferenceInput[] => {
    if (node.type !== "group") return nodeReferenceInputs(node, options);
    const members = groupReferenceMembers(node.id, nodes, options);
    const children = members.flatMap((member) => nodeReferenceInputs(member, options));
    // A group whose members give nothing is left out.
    return children.length > 0 ? [{ nodeId: node.id, title: node.title, type: "group", children }] : [];
  });
}

/** Every input by itself, also those that come in groups, each node once. */
export function flattenInputs(inputs: readonly ReferenceInput[]): Exclude<ReferenceInput, { type: "group" }>[] {
  // The first appearance wins and sets the place: a group of a and b, followed by b and c, gives
  // a, b, c.
  const byNode = new Map<string, Exclude<ReferenceInput, { type: "group" }>>();
  const add = (input: ReferenceInput) => {
    if (input.type === "group") input.children.forEach(add);
    else if (!byNode.has(input.nodeId)) byNode.set(input.nodeId, input);
  };
  inputs.forEach(add);
  return [...byNode.values()];
}
