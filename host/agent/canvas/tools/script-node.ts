import { readScriptRecord } from "#lib/script/read-record.ts";
import { SCRIPT_NODE_TYPE, type ScriptRecord } from "../../../../web/src/types/script.ts";
import type { CanvasTools } from "./tool.ts";

/** The script that a node holds, or in which way there is none. A new script node holds an empty one. */
export function findScript({ snapshot }: CanvasTools, nodeId: string): ScriptRecord | "no node" | "no script" {
  const node = snapshot().nodes.find(({ id }) => id === nodeId);
  if (!node) return "no node";
  return node.type === SCRIPT_NODE_TYPE ? readScriptRecord(node.metadata.script) : "no script";
}
