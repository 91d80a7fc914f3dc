/*
 * Tells for which script, and in which role, a node's files are made, from the references in its
 * metadata. A storyboard reference is tried first, then a film's, then that of an entity, which
 * leads to the first script that lists it.
 */
import { isFields, recordOf, text } from "../../../lib/fields.ts";
import { scriptOf } from "../../../project/model/script-node.ts";
import type { CanvasNode } from "../../../types/canvas.ts";
import type { ScriptSource } from "../../../types/remote-task.ts";

/** The shot of a script that a node was made for. */
export interface ShotRef {
  scriptNodeId: string;
  shotId: string;
}
export const readShotRef = recordOf<ShotRef>({ scriptNodeId: text, shotId: text }, "scriptNodeId", "shotId");

/** Which script wants what a node gets: its files say so, wherever the node goes. */
export function scriptSourceOfNode(nodes: readonly CanvasNode[], nodeId: string): ScriptSource | undefined {
  const metadata = nodes.find(({ id }) => id === nodeId)?.metadata;
  const frame = readShotRef(metadata?.shotStoryboardRef);
  if (frame) return { ...frame, role: "storyboard" };
  const film = readShotRef(metadata?.shotVideoRef);
  if (film) {
    const { output } = scriptOf(nodes.find(({ id }) => id === film.scriptNodeId)) ?? {};
    // Stays undefined when the script is gone or the film isn't in its list yet; the source is
    // then given without a version.
    const version = output?.shotVideoVersions?.[film.shotId]?.find((one) => one.nodeId === nodeId)?.no;
    return { ...film, role: "video", ...(version && { version }) };
  }
  const entityId = isFields(metadata?.scriptEntityRef) ? text(metadata.scriptEntityRef.entityId) : undefined;
  const script = entityId && nodes.find((node) => scriptOf(node)?.entityIds.includes(entityId));
  // An entity that no script on this canvas lists gives no source.
  return script ? { scriptNodeId: script.id, role: "entity-reference" } : undefined;
}
