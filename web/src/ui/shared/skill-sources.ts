/**
 * Names the sources of skills and builds the starting record of one: only "app" begins enabled and
 * writable, and nothing is found yet.
 */
export const SKILL_SOURCE_KEYS = ["app", "piGlobal", "agentsGlobal", "piProject", "agentsProject"] as const;
export type SkillSourceKey = (typeof SKILL_SOURCE_KEYS)[number];

export const defaultSkillSource = (key: SkillSourceKey) => ({
  key,
  enabled: key === "app",
  readonly: key !== "app",
  paths: [] as string[],
  exists: false,
  skillCount: 0,
  diagnostics: [] as string[],
});
