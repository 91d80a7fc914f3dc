import type { Skill, SkillDiagnostic } from "@earendil-works/pi-agent-core";

export interface LoadedSkills {
  skills: Skill[];
  diagnostics: SkillDiagnostic[];
}

// The reader of skills is a small part of the agent runtime and comes without the rest. It and the one for YAML still
// take a moment to load, so the first one who asks for skills brings them, not the start of the program.
export const skillFormat = () => import("#lib/skills/skill-file.ts");
const runtime = () => import("@earendil-works/pi-agent-core/node");

export async function loadSkills(folders: string[]): Promise<LoadedSkills> {
  const { loadSkills: load, NodeExecutionEnv, BACKGROUND_CONTEXT } = await runtime();
  return load(new NodeExecutionEnv({ cwd: process.cwd() }), folders, BACKGROUND_CONTEXT);
}

const RELATIVE_PATHS = /^When a skill file references a relative path,.*absolute path in tool commands\.$/m;

/** The list of skills for the system prompt. */
export async function describeSkills(skills: Skill[]): Promise<string> {
  const { formatSkillsForSystemPrompt } = await runtime();
  return formatSkillsForSystemPrompt(skills).replace(
    RELATIVE_PATHS,
    "When a skill file references a relative path, resolve it against the skill directory and read it with the read tool using the absolute path.",
  );
}
