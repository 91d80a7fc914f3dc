import { shotAudioNodeIds } from "../../lib/script/shot-nodes.ts";
import type { CanvasNode, Connection } from "../../types/canvas.ts";
import type { ScriptOutput, ScriptRecord, ScriptShot } from "../../types/script.ts";
import { connectionBetween } from "../generation/lineage.ts";
import { entityPictureNodes } from "../generation/script/entity-pictures.ts";
import { readyFrame } from "../generation/script/ready-frame.ts";
import { entitiesOfShots } from "./script-shot.ts";

/** What a film is made of: its first frame, else the picture of each character, scene and prop; then its sounds. */
export function filmReferences(
  nodes: readonly CanvasNode[],
  script: ScriptRecord,
  shot: ScriptShot,
  sounds: ScriptOutput["shotAudioNodes"],
): string[] {
  const frame = readyFrame(nodes, script, shot.shotId);
  const pictures = frame
    ? [frame]
    : entitiesOfShots([shot]).flatMap((entity) => entityPictureNodes(nodes, entity)[0] ?? []);
  const present = new Set(nodes.map(({ id }) => id));
  const heard = [...shotAudioNodeIds(shot, sounds, shot.shotId)].filter((id) => present.has(id));
  return [...new Set([...pictures.map(({ id }) => id), ...heard])];
}

/** The nodes of a shot's sounds, of those that it had before too. */
export const soundNodes = (shot: ScriptShot, ...bindings: ScriptOutput["shotAudioNodes"][]): ReadonlySet<string> =>
  new Set(bindings.flatMap((bound) => [...shotAudioNodeIds(shot, bound, shot.shotId)]));

/**
 * The lines into a film with these references in place of its former pictures and sounds. What else the user has
 * connected stays.
 */
export function linesInto(
  filmId: string,
  references: readonly string[],
  {
    nodes,
    connections,
    sounds,
  }: { nodes: readonly CanvasNode[]; connections: readonly Connection[]; sounds: ReadonlySet<string> },
): { kept: Connection[]; isSame: boolean } {
  const images = new Set(nodes.flatMap(({ id, type }) => (type === "image" ? [id] : [])));
  const into = connections.filter(({ toNodeId }) => toNodeId === filmId);
  const isReference = ({ fromNodeId, lineage }: Connection) =>
    !lineage && (images.has(fromNodeId) || sounds.has(fromNodeId));
  const before = into.filter(isReference);
  const isSame =
    before.length === references.length && before.every(({ fromNodeId }) => references.includes(fromNodeId));
  const fresh = references.map(
    (id) => before.find(({ fromNodeId }) => fromNodeId === id) ?? connectionBetween(id, filmId),
  );
  return { kept: [...into.filter((line) => !isReference(line)), ...fresh], isSame };
}
