/*
 * Carries a node's metadata over to its copy and turns the script links in it towards the copies
 * of the nodes they name. copyScriptLinks handles the links to a script itself and passes the
 * output of a script's record on to copyOutput, which goes through shots and maps with the same
 * `ids`. A link whose node was not copied is dropped, not left on the original. Nothing given is
 * changed: the copy gets new objects.
 */
import type { NodeMetadata } from "../../types/canvas.ts";
import type { ScriptOutput, ScriptShot, ShotAudioRef } from "../../types/script.ts";
import { isFields } from "../fields.ts";
import { readScriptRecord } from "./read-record.ts";

type Ids = ReadonlyMap<string, string>;

/** What of a map has a copy. */
const copied = <T>(map: Record<string, T> = {}, copyOf: (entry: T) => T | undefined): Record<string, T> =>
  Object.fromEntries(
    Object.entries(map).flatMap(([key, entry]) => {
      const copy = copyOf(entry);
      return copy === undefined ? [] : [[key, copy]];
    }),
  );

/**
 * A sound keeps its file even when its node was not copied; only the link goes.
 */
function copySound(sound: ShotAudioRef | undefined, ids: Ids): ShotAudioRef | undefined {
  if (!sound?.audioNodeId) return sound;
  const { audioNodeId, ...file } = sound;
  const id = ids.get(audioNodeId);
  return id ? { ...file, audioNodeId: id } : file;
}

function copyOutput(output: ScriptOutput, ids: Ids): ScriptOutput {
  const idOf = (id: string) => ids.get(id);
  const shots = output.shots.map((shot): ScriptShot => {
    const [sfxAudio, dialogueAudio] = [copySound(shot.sfxAudio, ids), copySound(shot.dialogueAudio, ids)];
    return { ...shot, ...(sfxAudio && { sfxAudio }), ...(dialogueAudio && { dialogueAudio }) };
  });
  return {
    ...output,
    // Whoever writes the shots writes them into the other one.
    status: output.status === "generating" ? "idle" : output.status,
    shots,
    expandedShotNodes: copied(output.expandedShotNodes, idOf),
    storyboardNodes: copied(output.storyboardNodes, idOf),
    earlierStoryboardNodes: copied(output.earlierStoryboardNodes, (earlier) => earlier.flatMap((id) => idOf(id) ?? [])),
    shotVideoVersions: copied(output.shotVideoVersions, (versions) => {
      const left = versions.flatMap(({ nodeId, no }) =>
        ids.has(nodeId) ? [{ nodeId: ids.get(nodeId) ?? "", no }] : [],
      );
      // With undefined, copied drops the whole entry; earlierStoryboardNodes keeps its empty lists
      // instead.
      return left.length > 0 ? left : undefined;
    }),
    shotAudioNodes: copied(output.shotAudioNodes, (bindings) =>
      copied({ ...bindings }, (binding) => {
        const id = binding && ids.get(binding.id);
        return id ? { ...binding, id } : undefined;
      }),
    ),
  };
}

/**
 * A copied script has the films, frames and sounds that were copied with it, and these name it as theirs. `ids` gives
 * the copies by what they were copied from; without it a copy stands alone.
 */
export function copyScriptLinks(metadata: NodeMetadata, ids: Ids = new Map()): NodeMetadata {
  // scriptEntityRef goes in any case, or entityRefPatchFromNode would offer the copy's picture to
  // the same slot as the original's.
  const { script, shotVideoRef, shotStoryboardRef, scriptEntityRef: _, ...rest } = metadata;
  const owned = Object.entries({ shotVideoRef, shotStoryboardRef }).flatMap(([field, ref]) => {
    const scriptNodeId = isFields(ref) && ids.get(String(ref.scriptNodeId));
    return scriptNodeId ? [[field, { ...ref, scriptNodeId }]] : [];
  });
  // Reading fills in what is missing, so copyOutput can rely on `shots`. The answer is shared with
  // others who read the same record and must not be changed in place.
  const record = script && readScriptRecord(script);
  return {
    ...rest,
    ...Object.fromEntries(owned),
    ...(record && { script: { ...record, output: copyOutput(record.output, ids) } }),
  };
}
