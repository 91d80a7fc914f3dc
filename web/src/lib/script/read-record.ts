/*
 * Turns stored or foreign values into complete script records, field by field. RECORD leads to
 * OUTPUT and TEMPLATE, and OUTPUT to SHOT; a reader that can't use a value answers undefined, and
 * completeFields then takes the default. Shots pass through readScriptShot twice, with
 * renumberShots between, so that their numbers follow their order in the list. Answers are reused
 * between calls, so callers must build new objects instead of changing them.
 */
import type { AssetRef } from "../../types/media.ts";
import type {
  RichTextRun,
  ScriptOutput,
  ScriptRecord,
  ScriptShot,
  ScriptTemplate,
  ShotAudioNodeBinding,
  ShotAudioRef,
  ShotVideoVersion,
} from "../../types/script.ts";
import {
  completeFields,
  flag,
  isFields,
  listOf,
  mapOf,
  number,
  oneOf,
  type Reader,
  type Readers,
  readFields,
  readOnce,
  recordOf,
  text,
} from "../fields.ts";
import { imageGenMetadataPatch, videoGenMetadataPatch } from "./generation-templates.ts";
import { createDefaultScript, createScriptShot, renumberShots } from "./record.ts";

const anything = (value: unknown) => value ?? undefined;
/**
 * The first of equal ids keeps its place: a, b, a becomes a, b.
 */
const idList: Reader<string[]> = (value) => {
  const ids = listOf(text)(value);
  return ids && [...new Set(ids)];
};

/**
 * A library file needs its assetId, a project file its projectId as well, and indexeddb a
 * storageKey; empty strings count as missing. The object given is itself handed on, with whatever
 * other fields it has.
 */
export const readAssetRef: Reader<AssetRef> = (value) => {
  if (!isFields(value)) return undefined;
  const { backend, projectId } = value;
  const isFile = backend === "library-file" || (backend === "project-file" && text(projectId));
  const id = isFile ? value.assetId : backend === "indexeddb" && value.storageKey;
  return text(id) ? (value as unknown as AssetRef) : undefined;
};

/**
 * An empty text run is kept, but a reference needs an entityId that isn't empty.
 */
const readRun: Reader<RichTextRun> = (run) => {
  if (!isFields(run)) return undefined;
  const { t, v, entityId } = run;
  if (t === "text") return text(v) === undefined ? undefined : { t, v: String(v) };
  return t === "ref" && text(entityId) ? { t, entityId: String(entityId) } : undefined;
};

const readAudio = recordOf<ShotAudioRef>(
  {
    name: text,
    storageKey: text,
    assetRef: readAssetRef,
    mimeType: text,
    durationMs: number,
    audioNodeId: text,
  },
  "name",
);

const SHOT: Readers<ScriptShot> = {
  shotId: text,
  no: number,
  origin: oneOf("manual", "generated"),
  shotSize: text,
  angle: text,
  movement: text,
  // A negative length becomes 0, also when it comes as a string such as "-3".
  duration: (value) => (Number(value) < 0 ? 0 : number(value)),
  mood: text,
  sfx: text,
  dialogue: text,
  sfxAudio: readAudio,
  dialogueAudio: readAudio,
  storyboardPrompt: text,
  descriptionRich: listOf(readRun),
  description: text,
  entityRefs: idList,
  composed: flag,
  finalPrompt: text,
};

/** A shot from outside; fields that are missing or of another kind get their defaults. */
export const readScriptShot = readOnce<ScriptShot>((value) =>
  text(value.shotId) ? completeFields(value, SHOT, createScriptShot(0)) : undefined,
);

const readBinding = recordOf<ShotAudioNodeBinding>({ id: text, materialized: flag }, "id", "materialized");

const readShots = listOf(readScriptShot);

const OUTPUT: Readers<ScriptOutput> = {
  status: oneOf("idle", "generating", "done", "error"),
  // Read once more, those with a new number are known as well.
  shots: (value) => readShots(renumberShots(readShots(value) ?? [])),
  errorMessage: text,
  raw: anything,
  generatedAt: anything,
  expandedShotNodes: mapOf(text),
  shotVideoVersions: mapOf(listOf(recordOf<ShotVideoVersion>({ nodeId: text, no: number }, "nodeId", "no"))),
  storyboardNodes: mapOf(text),
  earlierStoryboardNodes: mapOf(idList),
  shotAudioNodes: mapOf((value) =>
    isFields(value) ? readFields(value, { sfx: readBinding, dialogue: readBinding }) : undefined,
  ),
};

const TEMPLATE: Readers<ScriptTemplate> = {
  // 0, 2.5 and "3" all count as not given.
  shotCount: (value) => (Number.isInteger(value) && Number(value) > 0 ? Number(value) : undefined),
  storyboardFirst: flag,
  // A count of 20 comes back as 15, and -2 as 2.
  imageGen: (value) => (isFields(value) ? imageGenMetadataPatch(value) : undefined),
  videoGen: (value) => (isFields(value) ? videoGenMetadataPatch(value) : undefined),
  lastStep: oneOf(1, 2, 3),
};

const RECORD: Readers<ScriptRecord> = {
  schemaVersion: oneOf(1),
  instruction: text,
  globalStyle: text,
  entityIds: idList,
  template: (value) => (isFields(value) ? completeFields(value, TEMPLATE, {}) : undefined),
  // Starts from "idle" and no shots, so that others can go through `shots` without asking whether
  // it is there.
  output: (value) => (isFields(value) ? completeFields(value, OUTPUT, createDefaultScript().output) : undefined),
};

/**
 * One object for whatever gives no record, so that repeated reads get the same answer here too; a
 * change to it would show in all of them.
 */
const NO_SCRIPT = createDefaultScript();
const read = readOnce<ScriptRecord>((value) => completeFields(value, RECORD, createDefaultScript()));

/**
 * A script node's record, with defaults for what is missing. The same record gives the same answer, and a shot that
 * didn't change stays the same object: whatever draws them can go by that.
 */
export const readScriptRecord = (value: unknown): ScriptRecord => read(value) ?? NO_SCRIPT;
