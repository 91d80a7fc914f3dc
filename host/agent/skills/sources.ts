import { existsSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import type { SkillSourceKey, SkillSourcePreferences } from "#lib/desktop/skills.ts";

export interface SkillPlaces {
  home: string;
  /** Where the program was started: projects keep skills beside their files. */
  cwd: string;
  /** The program's own skills. */
  appFolder: string;
}
export interface SkillSource {
  key: SkillSourceKey;
  /** The nearest first. */
  folders: string[];
  readonly: boolean;
}

export const DEFAULT_SOURCES: SkillSourcePreferences = {
  piProject: false,
  agentsProject: false,
  piGlobal: false,
  agentsGlobal: false,
};

export const isEnabled = (key: SkillSourceKey, preferences: SkillSourcePreferences): boolean =>
  key === "app" || preferences[key];

/** In the order in which they win a name that several have. */
export function skillSources({ home, cwd, appFolder }: SkillPlaces): SkillSource[] {
  const projects = projectFolders(cwd);
  const inProjects = (name: string) => projects.map((folder) => join(folder, name, "skills"));
  return [
    { key: "app", folders: [appFolder], readonly: false },
    { key: "piProject", folders: inProjects(".pi"), readonly: true },
    { key: "agentsProject", folders: inProjects(".agents"), readonly: true },
    { key: "piGlobal", folders: [join(home, ".pi", "agent", "skills")], readonly: true },
    { key: "agentsGlobal", folders: [join(home, ".agents", "skills")], readonly: true },
  ];
}

/** The working folder and those above it, up to the top of its repository; outside of one only itself. */
function projectFolders(cwd: string): string[] {
  const folders: string[] = [];
  for (let folder = resolve(cwd); ; folder = dirname(folder)) {
    folders.push(folder);
    if (existsSync(join(folder, ".git"))) return folders;
    if (folder === dirname(folder)) return folders.slice(0, 1);
  }
}
