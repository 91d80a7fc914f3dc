/*
 * Describes the calls that find, read and change skills, and the shapes they exchange. Configuring
 * and scanning give a snapshot of all skills and their sources; read gives one skill in full by
 * its name. Writing, importing and removing answer without a snapshot, so a new list takes another
 * scan.
 */
import type { ContentReply, Outcome } from "./agent.ts";
import { ask } from "./channel.ts";

export type SkillSourceKey = "app" | "piProject" | "agentsProject" | "piGlobal" | "agentsGlobal";

/** Which folders besides the program's own are searched for skills. */
export type SkillSourcePreferences = Record<Exclude<SkillSourceKey, "app">, boolean>;

export interface SkillListItem {
  name: string;
  description: string;
  displayName?: string | null;
  shortDescription?: string | null;
  path: string;
  source: SkillSourceKey;
  /** Runs only when the user calls it by name. */
  manualOnly: boolean;
  readonly: boolean;
  valid: boolean;
  error: string | null;
}

export interface SkillSourceStatus {
  key: SkillSourceKey;
  enabled: boolean;
  readonly: boolean;
  paths: string[];
  exists: boolean;
  skillCount: number;
  /**
   * Concerns this source alone; the snapshot has a list of its own.
   */
  diagnostics: string[];
  error: string | null;
}

export interface SkillSnapshot {
  revision: number;
  skills: SkillListItem[];
  sources: SkillSourceStatus[];
  diagnostics: string[];
}

/** When refreshing failed, the last good snapshot comes with the error. */
export type SkillSnapshotResult =
  { fresh: true; snapshot: SkillSnapshot } | { fresh: false; snapshot: SkillSnapshot; error: string };

export interface SkillDetail {
  name: string;
  description: string;
  instructions: string;
  displayName?: string | null;
  shortDescription?: string | null;
  path: string;
  files: string[];
}

/**
 * Holds no name: write takes it as a separate argument before this input.
 */
export interface SkillWriteInput {
  description: string;
  displayName?: string;
  shortDescription?: string;
  instructions: string;
}

/** Nothing when the folder holds no skill. */
export type SkillImportReply = { name: string; error?: string } | null;

/**
 * The counts include optional arguments, because CountOf makes the tuple required before it takes
 * the length. So readFile has 2, though it may be called with the name alone.
 */
export const SKILLS = {
  configure: ask<[preferences: SkillSourcePreferences], SkillSnapshotResult>("skills:configure", 1),
  scan: ask<[force: boolean], SkillSnapshotResult>("skills:scan", 1),
  read: ask<[name: string], SkillDetail | null>("skills:read", 1),
  readFile: ask<[name: string, relativePath?: string], ContentReply>("skills:read-file", 2),
  write: ask<[name: string, input: SkillWriteInput], Outcome>("skills:write", 2),
  importSkill: ask<[sourcePath: string], SkillImportReply>("skills:import", 1),
  remove: ask<[name: string], { ok: boolean }>("skills:remove", 1),
  seed: ask<[], Outcome>("skills:seed", 0),
  pickFolder: ask<[], string | null>("skills:pick-folder", 0),
};
