import { findStoryboardNode, storyboardImageStateOf } from "../../../lib/script/shot-nodes.ts";
import { scriptOf } from "../../../project/model/script-node.ts";
import type { CanvasNode } from "../../../types/canvas.ts";
import type { ScriptRecord } from "../../../types/script.ts";
import { readShotRef } from "./script-source.ts";

/** The storyboard image that a film begins with; nothing while it isn't ready, or without storyboards. */
export function readyFrame(
  nodes: readonly CanvasNode[],
  { template, output }: ScriptRecord,
  shotId: string,
): CanvasNode | undefined {
  if (!template?.storyboardFirst) return undefined;
  const frame = findStoryboardNode(output, shotId, (id) => nodes.find((node) => node.id === id));
  return storyboardImageStateOf(frame) === "ready" ? frame : undefined;
}

/** Whether a film belongs to a shot that is to begin with a storyboard image which isn't there yet. */
export function waitsForFrame(nodes: readonly CanvasNode[], film: CanvasNode): boolean {
  const ref = readShotRef(film.metadata.shotVideoRef);
  const script = ref && scriptOf(nodes.find(({ id }) => id === ref.scriptNodeId));
  if (!script?.template?.storyboardFirst || script.output.shots.every(({ shotId }) => shotId !== ref?.shotId))
    return false;
  return !readyFrame(nodes, script, ref?.shotId ?? "");
}
