/*
 * Narrows the list of skills by a search text, a source and a status, which must all match. The
 * search ignores case and looks through the names and descriptions, both as shown and as the skill
 * gives them.
 */
import { skillWords } from "../../agent/skills/skill-words.ts";
import type { SkillListItem } from "../../lib/desktop/skills.ts";
import type { SkillSourceKey } from "../../ui/shared/skill-sources.ts";
import { type SkillStatus, statusOf } from "./skill-status.tsx";

export interface SkillFilters {
  search: string;
  source: SkillSourceKey | "all";
  status: SkillStatus | "all";
}
export const NO_FILTERS: SkillFilters = { search: "", source: "all", status: "all" };

export const isFiltering = ({ search, source, status }: SkillFilters): boolean =>
  search.trim() !== "" || source !== "all" || status !== "all";

export function filterSkills(skills: readonly SkillListItem[], filters: SkillFilters): SkillListItem[] {
  const { source, status } = filters;
  const search = filters.search.trim().toLocaleLowerCase();
  // An empty search lets a skill through, since "" is part of any text. Texts that are missing are
  // skipped.
  return skills.filter((skill) => {
    const { title, summary } = skillWords(skill);
    const texts = [skill.name, title, summary, skill.displayName, skill.shortDescription, skill.description];
    return (
      texts.some((text) => text?.toLocaleLowerCase().includes(search)) &&
      (source === "all" || source === skill.source) &&
      (status === "all" || status === statusOf(skill))
    );
  });
}
