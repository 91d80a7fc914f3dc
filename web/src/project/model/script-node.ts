import { readScriptRecord } from "../../lib/script/read-record.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import { SCRIPT_NODE_TYPE, type ScriptOutput, type ScriptRecord } from "../../types/script.ts";

/** The script that a node holds; a new script node holds an empty one. */
export const scriptOf = (node: CanvasNode | undefined): ScriptRecord | undefined =>
  node?.type === SCRIPT_NODE_TYPE ? readScriptRecord(node.metadata.script) : undefined;

/**
 * The nodes with one script changed. Through `host.edit` it is a step of undo, for what the user does; through
 * `host.setNodes` it is none, for what generations write.
 */
export const withScript = <T extends readonly CanvasNode[]>(
  nodes: T,
  scriptNodeId: string,
  update: (script: ScriptRecord) => ScriptRecord,
): T | CanvasNode[] => {
  const index = nodes.findIndex(({ id }) => id === scriptNodeId);
  const node = nodes[index];
  const script = scriptOf(node);
  const changed = script && update(script);
  if (!node || !changed || changed === script) return nodes;
  return nodes.with(index, { ...node, metadata: { ...node.metadata, script: changed } });
};

/** The same for what a script has brought forth. */
export const withOutput = <T extends readonly CanvasNode[]>(
  nodes: T,
  scriptNodeId: string,
  change: (output: ScriptOutput) => Partial<ScriptOutput>,
): T | CanvasNode[] =>
  withScript(nodes, scriptNodeId, (script) => ({
    ...script,
    output: { ...script.output, ...change(script.output) },
  }));
