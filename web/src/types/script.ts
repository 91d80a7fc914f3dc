import type { FILM_SETTINGS } from "../lib/generation-settings.ts";
import type { AssetRef } from "./media.ts";

export const SCRIPT_NODE_TYPE = "script";

export type RichTextRun = { t: "text"; v: string } | { t: "ref"; entityId: string };

export interface ShotAudioRef {
  name: string;
  storageKey?: string;
  assetRef?: AssetRef;
  mimeType?: string;
  durationMs?: number;
  audioNodeId?: string;
}

export interface ScriptShot {
  shotId: string;
  no: number;
  origin: "manual" | "generated";
  shotSize: string;
  angle: string;
  movement: string;
  duration: number;
  mood: string;
  sfx: string;
  dialogue: string;
  sfxAudio?: ShotAudioRef;
  dialogueAudio?: ShotAudioRef;
  storyboardPrompt?: string;
  descriptionRich: RichTextRun[];
  description: string;
  entityRefs: string[];
  composed: boolean;
  finalPrompt?: string;
}

export interface ScriptImageGen {
  model?: string;
  size?: string;
  quality?: string;
  background?: string;
  count?: number;
}

export type ScriptVideoGen = { [Setting in "model" | keyof typeof FILM_SETTINGS]?: string };

export interface ScriptTemplate {
  shotCount?: number;
  storyboardFirst?: boolean;
  imageGen?: ScriptImageGen;
  videoGen?: ScriptVideoGen;
  lastStep?: 1 | 2 | 3;
}

export interface ShotVideoVersion {
  nodeId: string;
  no: number;
}

export interface ShotAudioNodeBinding {
  id: string;
  materialized: boolean;
}

export interface ScriptOutput {
  status: "idle" | "generating" | "done" | "error";
  shots: ScriptShot[];
  errorMessage?: string;
  raw?: unknown;
  generatedAt?: unknown;
  expandedShotNodes?: Record<string, string>;
  shotVideoVersions?: Record<string, ShotVideoVersion[]>;
  /** The node in which each shot's storyboard image was asked for last. */
  storyboardNodes?: Record<string, string>;
  /** Those before it, the newest first. */
  earlierStoryboardNodes?: Record<string, string[]>;
  shotAudioNodes?: Record<string, { sfx?: ShotAudioNodeBinding; dialogue?: ShotAudioNodeBinding }>;
}

/** The storyboard that a script node keeps in its metadata. */
export interface ScriptRecord {
  schemaVersion: 1;
  instruction: string;
  globalStyle: string;
  entityIds: string[];
  template?: ScriptTemplate;
  output: ScriptOutput;
}

export type ScriptEntityGroup = "character" | "scene" | "item";

/** The picture of a slot and where it came from. */
export interface EntityRefSource {
  /** "queued" while a picture is being made or fetched. */
  state: "empty" | "queued" | "ready";
  source?: "generated" | "canvas" | "library";
  nodeId?: string;
  assetId?: string;
  storageKey?: string;
  assetRef?: AssetRef;
}

export interface EntityRefSlot extends EntityRefSource {
  id: string;
  label: string;
  /** What a queued slot held until then: it comes back when the new picture doesn't come. */
  before?: EntityRefSource;
  /** The node whose picture didn't come. When it is made there after all, it still belongs here. */
  failedNodeId?: string;
}

/** A character, scene or prop that the scripts of one project share. */
export interface ScriptEntity {
  id: string;
  projectId: string;
  name: string;
  group: ScriptEntityGroup;
  role?: string;
  appearance?: string;
  consistency?: string;
  imagePrompt?: string;
  refs: EntityRefSlot[];
  createdAt: string;
  updatedAt: string;
}
