import { isEntityReady } from "../../lib/script/entities.ts";
import type { ScriptEntity, ScriptRecord, ScriptShot } from "../../types/script.ts";

export interface ScriptSummary {
  shotCount: number;
  seconds: number;
  assetsReady: number;
  assetsTotal: number;
  confirmed: number;
  /** Between 0 and 1; nothing while the shots are being written. */
  progress: number | undefined;
  /** The shots that the card has room for. */
  frames: readonly ScriptShot[];
  more: number;
}

/** How far a script has come. Its entities are those that are known. */
export function summarizeScript(
  { output: { shots, status } }: ScriptRecord,
  entities: readonly ScriptEntity[],
  mostFrames: number,
): ScriptSummary {
  const assetsReady = entities.filter(isEntityReady).length;
  const confirmed = shots.filter(({ composed }) => composed).length;
  const all = entities.length + shots.length;
  const frames = shots.slice(0, mostFrames);
  return {
    shotCount: shots.length,
    seconds: shots.reduce((sum, { duration }) => sum + duration, 0),
    assetsReady,
    assetsTotal: entities.length,
    confirmed,
    progress: status === "generating" ? undefined : all && (assetsReady + confirmed) / all,
    frames,
    more: shots.length - frames.length,
  };
}
