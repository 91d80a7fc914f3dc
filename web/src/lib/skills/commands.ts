/** In each skill's folder: what it is for, and how it is done. */
export const SKILL_FILE = "SKILL.md";

const NAME = "[a-z0-9]+(?:-[a-z0-9]+)*";
const WHOLE_NAME = new RegExp(`^${NAME}$`);
/** "/skill:name" is an older form. A sum of money, as in "$20 poster" or "$5k", calls no skill. */
const COMMAND = new RegExp(`^(?:/skill:|/|\\$(?!\\d+[kmb]?(?:\\s|$)))(${NAME})(?=\\s|$)`);

/** The rule for a skill's name, which also names its folder. */
export const isValidSkillName = (name: string): boolean => WHOLE_NAME.test(name);
/** The agent leaves out a skill with a longer one. */
export const SKILL_LIMITS = { name: 64, description: 1024 };

export interface SkillCommand {
  /** What is sent: a call of a skill stands at its beginning as "/name". */
  text: string;
  skillName?: string;
}

/** Brings the ways to call a skill into one form. Fails for an older command without a proper name. */
export function normalizeSkillCommand(text: string): SkillCommand {
  const prompt = text.trim();
  const [called, skillName] = COMMAND.exec(prompt) ?? [];
  if (called && skillName) return { text: `/${skillName}${prompt.slice(called.length)}`, skillName };
  if (prompt.startsWith("/skill:")) throw new Error("无效的 Skill 命令");
  return { text: prompt };
}
