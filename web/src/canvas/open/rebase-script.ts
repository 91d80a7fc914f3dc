import { readScriptRecord } from "../../lib/script/read-record.ts";
import { renumberShots } from "../../lib/script/record.ts";
import type { ScriptOutput, ScriptRecord, ScriptShot } from "../../types/script.ts";
import { type FieldRebase, rebaseFields } from "./rebase-fields.ts";

/** Reading a record makes its smaller parts anew. */
const isSame = (a: unknown, b: unknown) => a === b || JSON.stringify(a) === JSON.stringify(b);

const byId = (shots: readonly ScriptShot[]) => new Map(shots.map((shot) => [shot.shotId, shot]));

/** A prompt is composed by itself when an edit has ended the one before. Whoever takes that edit back wants his own. */
const SHOT: FieldRebase<ScriptShot> = { finalPrompt: (own) => own };

/** Shots stay in their own order, and one that was deleted by hand is not brought back by what happens to it. */
function rebaseShots(own: ScriptShot[], before: ScriptShot[], after: ScriptShot[]): ScriptShot[] {
  const [known, old, next] = [byId(own), byId(before), byId(after)];
  const kept = own.flatMap((shot) => {
    const [was, is] = [old.get(shot.shotId), next.get(shot.shotId)];
    if (!is) return was ? [] : [shot];
    return [was && was !== is ? rebaseFields(shot, was, is, { isSame, inner: SHOT }) : shot];
  });
  const fresh = after.filter(({ shotId }) => !old.has(shotId) && !known.has(shotId));
  return renumberShots([...kept, ...fresh]);
}

const rebaseMap = <T extends object | undefined>(own: T, before: T, after: T): T =>
  rebaseFields<object>(own ?? {}, before ?? {}, after ?? {}, { isSame }) as T;

const OUTPUT: FieldRebase<ScriptOutput> = {
  shots: rebaseShots,
  expandedShotNodes: rebaseMap,
  shotVideoVersions: rebaseMap,
  storyboardNodes: rebaseMap,
  earlierStoryboardNodes: rebaseMap,
  shotAudioNodes: rebaseMap,
};

/**
 * Brings what generations note in a script into an older state of it: the films of a shot don't undo what the user did
 * to another one, and can't be undone with it.
 */
export const rebaseScript = (own: unknown, before: unknown, after: unknown): ScriptRecord =>
  rebaseFields(readScriptRecord(own), readScriptRecord(before), readScriptRecord(after), {
    isSame,
    inner: {
      output: (...records) => rebaseFields(...records, { isSame, inner: OUTPUT }),
      template: rebaseMap,
    },
  });
