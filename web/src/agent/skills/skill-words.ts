import type { SkillListItem } from "../../lib/desktop/skills.ts";
import { type MessageKey, translate } from "../../ui/i18n/runtime.ts";

/** They come with the program, so it can name them in the user's language. */
const SHIPPED = ["skill-creator", "lumavane-director", "character-four-view"] as const;

type Named = Pick<SkillListItem, "name" | "source" | "displayName" | "shortDescription" | "description">;

/** How a skill is called, and in short what it is for; empty when nobody said. */
export function skillWords(skill: Named): { title: string; summary: string } {
  const shipped = SHIPPED.find((name) => skill.source === "app" && skill.name === name);
  if (shipped) {
    return {
      title: translate(`skills.shipped.${shipped}.title`),
      summary: translate(`skills.shipped.${shipped}.summary`),
    };
  }
  return { title: skill.displayName || skill.name, summary: skill.shortDescription || skill.description };
}

const FAILURES: Record<string, MessageKey> = {
  "skill already exists": "skills.failures.exists",
  "missing frontmatter": "skills.failures.noHeader",
  "invalid frontmatter": "skills.failures.badHeader",
  "invalid or missing name": "skills.failures.badName",
  "name is too long": "agent.skillManager.identifierMax",
  "missing description": "skills.failures.noDescription",
  "description is too long": "agent.skillManager.whenToUseMax",
  "description cannot contain angle brackets": "skills.failures.angleBrackets",
};

/** What the host answers, in the user's words where it is known. */
export const skillFailure = (error: string): string => {
  const key = FAILURES[error];
  return key ? translate(key) : error;
};
