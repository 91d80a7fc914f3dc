import type { RichTextRun, ScriptOutput, ScriptRecord, ScriptShot } from "../../types/script.ts";
import { randomId } from "../ids.ts";

type Fields = Record<string, unknown>;
const isFields = (value: unknown): value is Fields =>
  typeof value === "object" && value !== null && !Array.isArray(value);
const isText = (value: unknown): value is string => typeof value === "string";
const textsIn = (value: unknown): string[] => (Array.isArray(value) ? value.filter(isText) : []);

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

const isRun = (run: unknown): run is RichTextRun =>
  isFields(run) && (run.t === "text" ? isText(run.v) : run.t === "ref" && isText(run.entityId));

/** A shot from outside; fields that are missing or of another kind get their defaults. */
export function readScriptShot(value: unknown): ScriptShot | undefined {
  if (!isFields(value) || !isText(value.shotId) || !value.shotId) return undefined;
  const defaults = createScriptShot(0);
  const wrong = Object.entries(defaults).filter(([field, standard]) => typeof value[field] !== typeof standard);
  return {
    ...(value as unknown as ScriptShot),
    ...Object.fromEntries(wrong),
    descriptionRich: Array.isArray(value.descriptionRich) ? value.descriptionRich.filter(isRun) : [],
    entityRefs: textsIn(value.entityRefs),
  };
}

/** A script node's record; what is missing gets its defaults. */
export function readScriptRecord(value: unknown): ScriptRecord {
  const standard = createDefaultScript();
  if (!isFields(value)) return standard;
  const output = isFields(value.output) ? (value.output as unknown as ScriptOutput) : standard.output;
  return {
    ...standard,
    ...value,
    instruction: isText(value.instruction) ? value.instruction : "",
    globalStyle: isText(value.globalStyle) ? value.globalStyle : "",
    entityIds: textsIn(value.entityIds),
    output: {
      ...output,
      shots: Array.isArray(output.shots) ? output.shots.map(readScriptShot).filter((shot) => shot !== undefined) : [],
    },
  };
}

/** A shot's number is its place in the list. */
export const renumberShots = (shots: readonly ScriptShot[]): ScriptShot[] =>
  shots.map((shot, index) => ({ ...shot, no: index + 1 }));

/** Shots that have landed end the writing, and an earlier failure of it. */
export function settleScriptOutputStatus(script: ScriptRecord): ScriptRecord {
  const { output } = script;
  if (output.shots.length === 0 || (output.status !== "generating" && output.status !== "error")) return script;
  if (output.status === "generating") return { ...script, output: { ...output, status: "done" } };
  const { errorMessage: _message, raw: _raw, generatedAt: _time, ...rest } = output;
  return { ...script, output: { ...rest, status: "done" } };
}
