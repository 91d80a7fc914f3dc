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

export interface SkillWriteInput {
  description: string;
  displayName?: string;
  shortDescription?: string;
  instructions: string;
}

/** Nothing when the folder holds no skill. */
export type SkillImportReply = { name: string; error?: string } | null;
