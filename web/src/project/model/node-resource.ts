/*
 * Picks by type what a node can lend, and gives undefined where it holds nothing usable.
 */
import type { CanvasNode, NodeResource } from "../../types/canvas.ts";

/** What a node of a built-in type lends to others. */
export function nodeResourceOf(node: CanvasNode): NodeResource | undefined {
  const { content, prompt } = node.metadata ?? {};
  switch (node.type) {
    case "image":
    case "video":
    case "audio":
      return content ? { kind: node.type, url: content } : undefined;
    case "file":
      return content ? { kind: "text", text: node.title } : undefined;
    case "text": {
      // An empty content falls back to the prompt too, which `??` would not do.
      const text = content || prompt;
      return text ? { kind: "text", text } : undefined;
    }
    default:
      return undefined;
  }
}
