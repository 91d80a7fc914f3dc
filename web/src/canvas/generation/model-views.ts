import { flattenReferenceNodes, upstreamReferenceNodes } from "../../project/graph/references.ts";
import {
  getModel3dViews,
  keepModel3dViews,
  type Model3dViewId,
  storedModel3dViews,
} from "../../project/media/model3d-views.ts";
import { MODEL3D_NODE_TYPE } from "../../project/model/builtin-node-types.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import type { ReferenceImage } from "../../types/media.ts";
import type { CanvasHost } from "../open/host-contract.ts";
import { updateNode } from "./run.ts";

/** Which view of a 3D node goes out, by the node's id; all of them where nothing is said. */
export type ChosenViews = Readonly<Record<string, Model3dViewId | "all">>;

export const chosenViewsOf = (node: CanvasNode | undefined): ChosenViews | undefined =>
  node?.metadata.reference3dViews as ChosenViews | undefined;

/** The pictures that a 3D node gives to others: as they were drawn, or by the key under which they are kept. */
export function modelImages(node: CanvasNode, chosen: ChosenViews = {}): ReferenceImage[] {
  const { id: nodeId, title } = node;
  const drawn = getModel3dViews(nodeId);
  const wanted = chosen[nodeId] ?? "all";
  const views = drawn.length > 1 ? drawn : storedModel3dViews(node).map((view) => ({ dataUrl: "", ...view }));
  return (views.length > 0 ? views : drawn)
    .filter(({ id }) => wanted === "all" || id === wanted)
    .map(({ id, ...picture }) => ({
      id: `${nodeId}:${id}`,
      name: `${title || nodeId}-${id}.png`,
      type: "image/png",
      ...picture,
    }));
}

/** The 3D models that a generation takes in: those that flow into these nodes, and the nodes themselves. */
export function referencedModels(host: CanvasHost, nodeIds: readonly string[]): CanvasNode[] {
  const [nodes, connections] = [host.getNodes(), host.getConnections()];
  const references = nodeIds.flatMap((id) => [
    ...flattenReferenceNodes(upstreamReferenceNodes(id, nodes, connections), nodes),
    ...nodes.filter((node) => node.id === id),
  ]);
  return [...new Set(references)].filter(({ type }) => type === MODEL3D_NODE_TYPE);
}

/**
 * Sees to it that models have views that show them as they stand. Without them something else would be paid for than
 * what the user sees.
 */
export async function drawModels(host: CanvasHost, models: readonly CanvasNode[]): Promise<void> {
  const drawn = await Promise.all(
    models.map((node) => keepModel3dViews(node, (update) => updateNode(host, node.id, update))),
  );
  if (drawn.includes(false)) throw new Error(host.t("canvas.model3d.snapshotMissing"));
}
