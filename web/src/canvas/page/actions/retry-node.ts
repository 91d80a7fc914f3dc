import type { CanvasHost } from "../../generation/canvas-host.ts";
import { nodeFeatures } from "../../nodes/features.ts";

/** Makes a failed node, or one of its pictures, once more. A text node with several texts starts anew. */
export async function retryNode(host: CanvasHost, nodeId: string, itemId?: string): Promise<void> {
  const { generate, retry } = nodeFeatures();
  const node = host.getNodes().find(({ id }) => id === nodeId);
  if (!node) return;
  const { texts = [], prompt = "" } = node.metadata;
  if (!itemId && node.type === "text" && texts.length > 1) {
    await generate?.(host, nodeId, "text", prompt);
  } else await retry?.(host, nodeId, itemId);
}
