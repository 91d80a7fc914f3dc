/*
 * Turns the valid skills of the shared store into composer commands and starts a first scan if
 * nobody has yet. Every composer reads the same list, so a later scan updates them all.
 */
import { useEffect, useMemo } from "react";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import type { ComposerCommand } from "../composer/composer-text.tsx";
import { skillWords } from "./skill-words.ts";
import { useSkillsStore } from "./skills-store.ts";

/** The skills that "/" offers in a composer. */
export function useSkillCommands(): readonly ComposerCommand[] {
  const { language } = useTranslation();
  const skills = useSkillsStore((state) => state.skills);
  useEffect(() => {
    // Read once on mount without subscribing; a scan already running or done is not repeated.
    const { loaded, loading, scanSkills } = useSkillsStore.getState();
    if (!loaded && !loading) void scanSkills();
  }, []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the words follow the language.
  return useMemo(
    () =>
      skills.flatMap((skill) => (skill.valid ? [{ name: skill.name, description: skillWords(skill).summary }] : [])),
    [skills, language],
  );
}
