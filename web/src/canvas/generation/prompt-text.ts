import { typedPromptOf } from "../../project/model/node-metadata.ts";
import { getNodeTypeDefinition } from "../../project/model/node-registry.ts";
import type { CanvasNode, GenerationMode, NodeMetadata } from "../../types/canvas.ts";

/** What was last composed for a node, even if that is nothing, else its prompt. */
export const promptOf = ({ composerContent, prompt }: NodeMetadata): string => composerContent ?? prompt ?? "";

/** The same as it was typed: what is connected is added anew when it is sent again. */
export const promptToSendAgain = (metadata: NodeMetadata): string =>
  metadata.composerContent ?? typedPromptOf(metadata);

/** What the panel of a node generates. */
export function generationModeOf(type: string): GenerationMode {
  const mode = getNodeTypeDefinition(type)?.useBuiltinPanel?.mode;
  return mode ?? (type === "text" || type === "video" || type === "audio" ? type : "image");
}

/** Whether the prompt tells how to change what the node holds. */
export const isEditing = ({ type, metadata: { content = "" } }: CanvasNode): boolean =>
  (type === "image" && content !== "") || (type === "text" && content.trim() !== "");

/** What a node is made of once more: not what its panel says about changing the text that is there. */
export const promptToRetry = (node: CanvasNode): string =>
  isEditing(node) ? typedPromptOf(node.metadata) : promptToSendAgain(node.metadata);

/**
 * Where the panel keeps what is typed: the prompt that made a result stays with it. What was said about a result that
 * is gone would hide the new prompt.
 */
export const promptPatch = (node: CanvasNode, text: string): NodeMetadata =>
  isEditing(node) ? { composerContent: text } : { prompt: text, composerContent: undefined };
