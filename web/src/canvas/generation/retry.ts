import { nodeFeatures } from "../open/features.ts";
import type { CanvasHost } from "../open/host-contract.ts";
import { promptOf } from "./prompt-text.ts";

/**
 * Makes a failed node, or one of its pictures, once more. A text node with several texts starts anew, unless a piece
 * of one is there: that would be revised.
 */
export async function retryNode(host: CanvasHost, nodeId: string, itemId?: string): Promise<void> {
  const { generate, retry } = nodeFeatures();
  const node = host.getNodes().find(({ id }) => id === nodeId);
  if (!node) return;
  const { texts = [], content, prompt = "", generationMode = "image" } = node.metadata;
  if (node.type === "config") {
    // It runs again as it is now: made anew in its place, it would be gone with all its settings.
    await generate?.(host, nodeId, generationMode, promptOf(node.metadata));
  } else if (!itemId && node.type === "text" && texts.length > 1 && !content) {
    await generate?.(host, nodeId, "text", prompt);
  } else await retry?.(host, nodeId, itemId);
}
