import type { LibraryAssetResolver } from "../../generation/library/use-library-references.ts";
import { extForMimeType, withExtension } from "../../lib/assets/names.ts";
import { splitAtLabels } from "../../project/graph/mention-text.ts";
import { MENTION_PATTERN } from "../../project/graph/mention-tokens.ts";
import { directReferenceNodes, referenceLabel } from "../../project/graph/references.ts";
import type { CanvasNode, Connection, GenerationMode } from "../../types/canvas.ts";
import type { ReferenceImage } from "../../types/media.ts";
import { chosenViewsOf } from "./model-views.ts";
import type { GenerationRequestContext, ReferenceInput } from "./reference-input.ts";
import { missingReference, ReferenceList } from "./reference-list.ts";
import { collectUpstreamInputs, flattenInputs } from "./upstream-inputs.ts";

export interface CompositionOptions {
  /** Anything missing is an error that names it. */
  strictReferences?: boolean;
  /** The pictures that are to be changed: they go out first. */
  sourceImages?: readonly ReferenceImage[];
  /** Whose inputs go out in place of the node's own. */
  inputsSourceNodeId?: string;
  /** What is made. Only who writes texts is told which one "Text 1" is: others would draw that, or say it. */
  mode?: GenerationMode;
  resolveAsset: LibraryAssetResolver;
}

function assetInput(assetId: string, resolveAsset: LibraryAssetResolver): ReferenceInput {
  const asset = resolveAsset(assetId);
  if (!asset) throw missingReference(assetId);
  const { title, storageKey, assetRef, mimeType } = asset;
  const nodeId = `asset:${assetId}`;
  const nameOf = (extension: string) => withExtension(title, extForMimeType(mimeType, extension));
  if (asset.kind === "image") {
    const file = { id: nodeId, name: nameOf("png"), type: mimeType || "image/png", storageKey, assetRef };
    return { nodeId, title, type: "image", images: [{ ...file, dataUrl: asset.dataUrl }] };
  }
  const file = { id: nodeId, name: nameOf("mp4"), type: mimeType || "video/mp4", storageKey, assetRef };
  return { nodeId, title, type: "video", video: { ...file, url: asset.url } };
}

/** Nodes are meant by their token where a prompt was composed of them; elsewhere the token is text like any other. */
const isComposed = ({ type, metadata }: CanvasNode): boolean =>
  type === "config" && Boolean(metadata.composerContent?.trim());
const mentionsNode = (prompt: string): boolean =>
  [...prompt.matchAll(MENTION_PATTERN)].some(([, kind]) => kind === "node");

const textsByLabel = (inputs: readonly ReferenceInput[]) =>
  new Map(
    inputs.filter((input) => input.type === "text").map((input, index) => [referenceLabel("text", index), input]),
  );

/** Whether the prompt speaks of one of the inputs, which are numbered after the pictures that are changed. */
function namesAny(prompt: string, inputs: ReturnType<typeof flattenInputs>, changedPictures: number): boolean {
  const places = { image: changedPictures, video: 0, audio: 0, text: 0 };
  return inputs.some((input) => {
    const label = referenceLabel(input.type, places[input.type]);
    places[input.type] += input.type === "image" ? input.images.length : 1;
    return prompt.includes(label);
  });
}

/**
 * Puts a prompt together with what flows into its node. A composed prompt sends what it mentions, any other one
 * everything that is connected.
 */
export function composeReferenceContext(
  nodeId: string,
  nodes: readonly CanvasNode[],
  connections: readonly Connection[],
  prompt: string,
  options: CompositionOptions,
): GenerationRequestContext {
  const {
    strictReferences = false,
    sourceImages = [],
    inputsSourceNodeId = nodeId,
    mode = "text",
    resolveAsset,
  } = options;
  const node = nodes.find(({ id }) => id === nodeId);
  const reference3dViews = chosenViewsOf(node);
  const inputs = collectUpstreamInputs(inputsSourceNodeId, nodes, connections, {
    strictReferences,
    reference3dViews,
    mode,
  });
  const sendsMentioned = (node && isComposed(node)) || (strictReferences && mentionsNode(prompt));
  // A captured frame hangs on its film, and is changed without it.
  const isGiven = ({ type }: ReferenceInput) => type !== "video" || sourceImages.length === 0;
  const offered = sendsMentioned ? [] : flattenInputs(inputs).filter(isGiven);
  // What only goes into the same configuration node isn't shown as a reference: nobody expects it in a new picture.
  const isConnected = directReferenceNodes(inputsSourceNodeId, nodes, connections, { strictReferences }).length > 0;
  const connected = isConnected || namesAny(prompt, offered, sourceImages.length) ? offered : [];
  const named = textsByLabel(connected);
  // Longest first, so that "Text 10" is never taken for "Text 1".
  const pieces = splitAtLabels(prompt, [...named.keys()].reverse());
  const mentioned = pieces.flatMap(({ text, isLabel }) => (isLabel ? (named.get(text) ?? []) : []));
  const isLabelled = sendsMentioned || (mode === "text" && mentioned.length > 0);
  const inPlace = new Set<ReferenceInput>(mode === "text" ? [] : mentioned);
  const list = new ReferenceList({ isLabelled, isSpoken: mode === "audio", prompt });
  if (sourceImages.length > 0) list.add({ nodeId: "", title: "", type: "image", images: sourceImages });
  for (const input of connected) if (!inPlace.has(input)) list.add(input);

  const members = strictReferences ? inputs.flatMap((input) => (input.type === "group" ? input.children : [])) : [];
  const nameNode = (id: string): string => {
    const input = [...inputs, ...members].find((one) => one.nodeId === id);
    if (!input && strictReferences) throw missingReference(id);
    return input ? list.add(input) : "";
  };
  const write = (text: string) =>
    text.replace(MENTION_PATTERN, (token, kind: string, id: string) => {
      if (kind === "asset") return list.add(assetInput(id, resolveAsset));
      return sendsMentioned ? nameNode(id) : token;
    });
  const written = pieces.map(({ text, isLabel }) => {
    const input = isLabel ? named.get(text) : undefined;
    return input && inPlace.has(input) ? input.text : write(text);
  });
  return list.contextOf(written.join(""));
}
