import type { LibraryAssetResolver } from "../../generation/library/use-library-references.ts";
import { resolveAutodlWorkflow } from "../../generation/tasks/autodl-workflow.ts";
import { directReferenceNodes } from "../../project/graph/references.ts";
import { writesBackToSelf } from "../../project/model/node-registry.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import type { CanvasNode, Connection, GenerationMode } from "../../types/canvas.ts";
import type { ReferenceImage } from "../../types/media.ts";
import { isFalMediaConfig } from "../node-settings/fal-config.ts";
import { findUpstreamConfigNode } from "./lineage.ts";
import { composeReferenceContext } from "./reference-context.ts";
import type { GenerationRequestContext } from "./reference-input.ts";
import { nodeReferenceInputs } from "./upstream-inputs.ts";

export interface NodeRequest {
  nodeId: string;
  mode: GenerationMode;
  prompt: string;
  /** The settings that hold for the node. */
  config: AiConfig;
  nodes: readonly CanvasNode[];
  connections: readonly Connection[];
  resolveAsset: LibraryAssetResolver;
}

/** Whether the service refuses a request in which anything is missing. */
export const needsStrictReferences = (config: AiConfig, mode: GenerationMode): boolean =>
  isFalMediaConfig(config) || (mode === "video" && resolveAutodlWorkflow(config) !== undefined);

/** The pictures that a node with content has changed: all of them where the service takes several, else the one shown. */
export const ownPictures = (node: CanvasNode, strictReferences: boolean): readonly ReferenceImage[] =>
  nodeReferenceInputs(node, { strictReferences }).flatMap((input) =>
    input.type === "image" ? input.images.filter((file) => file.dataUrl || file.storageKey || file.assetRef) : [],
  );

/** Those that a request begins with. A node that shows its own pictures gets new ones without them. */
export const changedPictures = (
  node: CanvasNode,
  mode: GenerationMode,
  strictReferences: boolean,
): readonly ReferenceImage[] =>
  mode === "image" && !writesBackToSelf(node.type) ? ownPictures(node, strictReferences) : [];

/** The node whose inputs go out: a film without references takes those that its configuration node was given. */
export function inputsSourceOf({
  nodeId,
  mode,
  config,
  nodes,
  connections,
}: Omit<NodeRequest, "prompt" | "resolveAsset">): string {
  const strictReferences = needsStrictReferences(config, mode);
  const isConfig = nodes.some(({ id, type }) => id === nodeId && type === "config");
  if (mode !== "video" || isConfig) return nodeId;
  const hasOwn = directReferenceNodes(nodeId, nodes, connections, { strictReferences }).length > 0;
  return (!hasOwn && findUpstreamConfigNode(nodeId, nodes, connections)?.id) || nodeId;
}

/** What a node would send now: the one answer for the generation itself and for every preview of it. */
export function composeNodeRequest(request: NodeRequest): GenerationRequestContext {
  const { nodeId, mode, prompt, config, nodes, connections, resolveAsset } = request;
  const strictReferences = needsStrictReferences(config, mode);
  const node = nodes.find(({ id }) => id === nodeId);
  const sourceImages = node ? changedPictures(node, mode, strictReferences) : [];
  const inputsSourceNodeId = inputsSourceOf(request);
  return composeReferenceContext(nodeId, nodes, connections, prompt, {
    strictReferences,
    sourceImages,
    inputsSourceNodeId,
    mode,
    resolveAsset,
  });
}
