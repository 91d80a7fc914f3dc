import { resolveCanvasAssetUrl } from "../../project/media/project-assets.ts";
import { createCanvasNode } from "../../project/model/node-factory.ts";
import { withMetadata } from "../../project/model/node-results.ts";
import type { CanvasNode, NodeMetadata } from "../../types/canvas.ts";
import type { AssetRef } from "../../types/media.ts";
import type { ScriptOutput, ScriptShot, ShotAudioRef } from "../../types/script.ts";
import { missingReference } from "../generation/reference-list.ts";
import { freeSpotBelow, GAP } from "../generation/results/result-node.ts";

/** How far below the top of a film its sounds stand. */
const BELOW_FILM = 360;
export const SOUND_SLOTS = { sfx: "sfxAudio", dialogue: "dialogueAudio" } as const;
export type SoundSlot = keyof typeof SOUND_SLOTS;
const SLOTS = Object.keys(SOUND_SLOTS) as SoundSlot[];

type File = Pick<NodeMetadata, "assetRef" | "storageKey">;
const refOf = ({ assetRef, storageKey }: File): AssetRef | undefined =>
  assetRef ?? (storageKey ? { backend: "indexeddb", storageKey } : undefined);

/** Files of a project have no key in the page's database, and the other way round. */
function fileKey(file: File): string {
  const ref = refOf(file);
  return ref ? (ref.backend === "indexeddb" ? ref.storageKey : ref.assetId) : "";
}

/** Addresses of sounds by their files. */
export type SoundUrls = ReadonlyMap<string, string>;

/** Reads the sounds that shots were given as files. Fails when one is lost: its film would be mute. */
export async function readSounds(shots: readonly ScriptShot[], nodes: readonly CanvasNode[]): Promise<SoundUrls> {
  const isThere = (id: string | undefined) => nodes.some((node) => node.id === id);
  const sounds = shots.flatMap((shot) => SLOTS.flatMap((slot) => shot[SOUND_SLOTS[slot]] ?? []));
  const read = sounds
    .filter(({ audioNodeId }) => !isThere(audioNodeId))
    .map(async (sound): Promise<[string, string]> => {
      const url = await resolveCanvasAssetUrl(refOf(sound));
      if (!url) throw missingReference(sound.name);
      return [fileKey(sound), url];
    });
  return new Map(await Promise.all(read));
}

function showSound(node: CanvasNode, sound: ShotAudioRef, content: string): CanvasNode {
  const { name, storageKey, assetRef, mimeType, durationMs } = sound;
  const file = { content, storageKey, assetRef, mimeType, durationMs };
  return { ...withMetadata(node, { ...file, status: "success", errorDetails: undefined }), title: name };
}

export interface PlacedSounds {
  nodes: CanvasNode[];
  bindings: NonNullable<ScriptOutput["shotAudioNodes"]>;
  /** How many nodes were made or got another sound. */
  changed: number;
}

/**
 * Gives the sounds of some shots their nodes, beside the film of each or else beside the script. Other shots keep
 * theirs as long as they are in the script.
 */
export function placeSounds(
  now: readonly CanvasNode[],
  { shots: all, shotAudioNodes = {} }: ScriptOutput,
  shots: readonly ScriptShot[],
  { urls, besideOf }: { urls: SoundUrls; besideOf: (shotId: string) => CanvasNode },
): PlacedSounds {
  const nodes = [...now];
  let changed = 0;
  const bind = (shot: ScriptShot, slot: SoundSlot) => {
    const sound = shot[SOUND_SLOTS[slot]];
    const bound = shotAudioNodes[shot.shotId]?.[slot];
    if (!sound) return undefined;
    if (nodes.some(({ id }) => id === sound.audioNodeId)) return { id: sound.audioNodeId ?? "", materialized: false };
    const url = urls.get(fileKey(sound));
    const index = nodes.findIndex(({ id }) => bound?.materialized && id === bound.id);
    const known = nodes[index];
    if (!url || (known && fileKey(known.metadata) === fileKey(sound))) return known && bound;
    changed += 1;
    if (known) {
      nodes[index] = showSound(known, sound, url);
      return bound;
    }
    const { position, width } = besideOf(shot.shotId);
    const node = showSound(createCanvasNode("audio", { x: 0, y: 0 }), sound, url);
    const spot = { x: position.x + width + GAP, y: position.y + BELOW_FILM };
    nodes.push({ ...node, position: freeSpotBelow(spot, node, nodes) });
    return { id: node.id, materialized: true };
  };
  const present = Object.entries(shotAudioNodes).filter(([id]) => all.some(({ shotId }) => shotId === id));
  const bindings = Object.fromEntries(present);
  for (const shot of shots) {
    const [sfx, dialogue] = [bind(shot, "sfx"), bind(shot, "dialogue")];
    if (sfx || dialogue) bindings[shot.shotId] = { ...(sfx && { sfx }), ...(dialogue && { dialogue }) };
    else delete bindings[shot.shotId];
  }
  return { nodes, bindings, changed };
}
