import type { AgentProjectFile } from "../desktop/agent.ts";

/** What the program adds to the end of a prompt for the model alone: `typedPrompt` takes it off again. */
const NODES = "Mentioned canvas nodes:";
const FILES = "Attached project files:";
const ADDED_NODES = new RegExp(`(?:^|\\n\\n)${NODES}(?:\\n- .+: \\S+)+$`);
const ADDED_FILES = new RegExp(`(?:^|\\n\\n)${FILES}(?:\\n- .+ \\(.*, .*, \\d+ bytes\\))+$`);

export interface MentionedNode {
  /** The marker as it stands in the text, with its "@". */
  marker: string;
  nodeId: string;
}

/** Says which node each marker means: labels change with the canvas, messages stay. */
export const withMentionedNodes = (text: string, nodes: readonly MentionedNode[]): string =>
  withList(
    text,
    NODES,
    nodes.map(({ marker, nodeId }) => `${marker}: ${nodeId}`),
  );

export const withAttachedFiles = (
  text: string,
  files: readonly Pick<AgentProjectFile, "relativePath" | "kind" | "mimeType" | "size">[],
): string =>
  withList(
    text,
    FILES,
    files.map(({ relativePath, kind, mimeType, size }) => `${relativePath} (${kind}, ${mimeType}, ${size} bytes)`),
  );

/** A prompt as the user wrote it. */
export const typedPrompt = (text: string): string => text.replace(ADDED_FILES, "").replace(ADDED_NODES, "");

function withList(text: string, heading: string, items: readonly string[]): string {
  if (items.length === 0) return text;
  const list = [heading, ...items.map((item) => `- ${item.replace(/[\r\n]+/g, " ")}`)].join("\n");
  return text ? `${text}\n\n${list}` : list;
}
