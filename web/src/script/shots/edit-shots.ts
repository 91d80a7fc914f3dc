import { createScriptShot, renumberShots } from "../../lib/script/record.ts";
import type { ScriptRecord, ScriptShot } from "../../types/script.ts";

type Change = (script: ScriptRecord) => ScriptRecord;

const withShots =
  (change: (shots: ScriptShot[], script: ScriptRecord) => ScriptShot[]): Change =>
  (script) => ({
    ...script,
    output: { ...script.output, shots: renumberShots(change(script.output.shots, script)) },
  });

const isSame = (a: unknown, b: unknown) => a === b || JSON.stringify(a) === JSON.stringify(b);

/** What a film is made of has changed: its prompt holds no longer. Fields without a value are taken away. */
export const editShot = (shotId: string, patch: Partial<ScriptShot>): Change => {
  const fields = Object.keys(patch) as (keyof ScriptShot)[];
  const edit = (shot: ScriptShot): ScriptShot => {
    const { finalPrompt: _, ...next } = { ...shot, ...patch, composed: false };
    for (const field of fields) if (patch[field] === undefined) delete next[field as keyof typeof next];
    return next;
  };
  return (script) => {
    const shot = script.output.shots.find((one) => one.shotId === shotId);
    if (!shot || fields.every((field) => isSame(shot[field], patch[field]))) return script;
    return withShots((shots) => shots.map((one) => (one === shot ? edit(one) : one)))(script);
  };
};

/** Puts a new shot behind another one, or at the end. */
export const addShot = (shotId: string, after?: string): Change =>
  withShots((shots, { template }) => {
    const index = shots.findIndex((one) => one.shotId === after);
    const shot = createScriptShot(0, { shotId, duration: template?.storyboardFirst ? 5 : 0 });
    return shots.toSpliced(index < 0 ? shots.length : index + 1, 0, shot);
  });

export const deleteShot = (shotId: string): Change =>
  withShots((shots) => shots.filter((one) => one.shotId !== shotId));

/** Whether something on the canvas was made for a shot. */
export const hasNodes = ({ output }: ScriptRecord, shotId: string): boolean =>
  Boolean(output.expandedShotNodes?.[shotId] || output.shotVideoVersions?.[shotId]?.length) ||
  Boolean(output.shotAudioNodes?.[shotId]);
