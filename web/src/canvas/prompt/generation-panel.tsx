import { useNode } from "../open/canvas-context.ts";
import { PromptComposer } from "./prompt-composer.tsx";
import { PromptPanel } from "./prompt-panel.tsx";

/** What opens below a node. Another node starts with its own text and its own undo. */
export function GenerationPanel({ nodeId }: { nodeId: string }) {
  const node = useNode(nodeId);
  if (!node) return null;
  return node.type === "config" ? (
    <PromptComposer key={nodeId} node={node} />
  ) : (
    <PromptPanel key={nodeId} node={node} />
  );
}
