import { writesBackToSelf } from "../../project/model/node-registry.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import type { CanvasHost } from "../open/host-contract.ts";
import { generateFromNode } from "./generate-node.ts";
import { generationModeOf, promptOf, promptToRetry } from "./prompt-text.ts";
import { isRecovered, retryNodeGeneration } from "./retry-node.ts";
import { findNode, isBegun, type RunOptions } from "./run.ts";
import { generationServices } from "./services.ts";

/** Goes on with the failed tasks that a configuration node tells of, where they have left something to go on with. */
async function isResultRecovered(
  host: CanvasHost,
  { id, metadata: { errorDetails } }: CanvasNode,
  services = generationServices,
): Promise<boolean> {
  const runs = host.getNodes().flatMap((node) => {
    const { remoteTask, images = [] } = node.metadata;
    const tasks = [{ id: undefined, remoteTask }, ...images];
    const isTold = node.metadata.errorDetails === errorDetails;
    return isTold ? tasks.flatMap((one) => (one.remoteTask?.sourceNodeId === id ? { node, itemId: one.id } : [])) : [];
  });
  const recovered = await Promise.all(runs.map(({ node, itemId }) => isRecovered({ host, services }, node, itemId)));
  return recovered.includes(true);
}

/** A node that shows its own pictures, or has several texts. A piece of one that is there would be revised. */
function startsAnew({ type, metadata }: CanvasNode, itemId: string | undefined): boolean {
  const { texts = [], content } = metadata;
  return writesBackToSelf(type) || (!itemId && type === "text" && texts.length > 1 && !content);
}

/** Makes a failed node, or one of its pictures, once more. */
export async function retryNode(
  host: CanvasHost,
  nodeId: string,
  itemId?: string,
  options?: RunOptions,
): Promise<void> {
  const node = findNode(host, nodeId);
  if (!node) return;
  const { generationMode = "image" } = node.metadata;
  if (node.type === "config") {
    if ((await isResultRecovered(host, node, options?.services)) || isBegun(host, nodeId)) return;
    // It runs again as it is now: made anew in its place, it would be gone with all its settings.
    await generateFromNode(host, nodeId, generationMode, promptOf(node.metadata), options);
  } else if (startsAnew(node, itemId)) {
    if (isBegun(host, nodeId)) return;
    await generateFromNode(host, nodeId, generationModeOf(node.type), promptToRetry(node), options);
  } else await retryNodeGeneration(host, nodeId, itemId, options);
}
