import type { ScriptRecord, ScriptShot } from "../../types/script.ts";
import { randomId } from "../ids.ts";

export const createDefaultScript = (): ScriptRecord => ({
  schemaVersion: 1,
  instruction: "",
  globalStyle: "",
  entityIds: [],
  output: { status: "idle", shots: [] },
});

export const createScriptShot = (no: number, overrides: Partial<ScriptShot> = {}): ScriptShot => ({
  shotId: `shot_${randomId(8)}`,
  no,
  origin: "manual",
  shotSize: "",
  angle: "",
  movement: "",
  duration: 0,
  mood: "",
  sfx: "",
  dialogue: "",
  descriptionRich: [],
  description: "",
  entityRefs: [],
  composed: false,
  ...overrides,
});

/** A shot's number is its place in the list. */
export const renumberShots = (shots: readonly ScriptShot[]): ScriptShot[] =>
  shots.map((shot, index) => (shot.no === index + 1 ? shot : { ...shot, no: index + 1 }));

/** Shots that have landed end the writing, and an earlier failure of it. */
export function settleScriptOutputStatus(script: ScriptRecord): ScriptRecord {
  const { output } = script;
  if (output.shots.length === 0 || (output.status !== "generating" && output.status !== "error")) return script;
  if (output.status === "generating") return { ...script, output: { ...output, status: "done" } };
  const { errorMessage: _message, raw: _raw, generatedAt: _time, ...rest } = output;
  return { ...script, output: { ...rest, status: "done" } };
}

/** Lists an entity in the script that `update` changes, once. */
export const attachEntityToScript =
  (update: (change: (script: ScriptRecord) => ScriptRecord) => void) =>
  (entityId: string): void =>
    update((script) =>
      script.entityIds.includes(entityId) ? script : { ...script, entityIds: [...script.entityIds, entityId] },
    );
