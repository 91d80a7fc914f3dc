/*
 * Derives one status from a skill's two flags and shows it as a tag beside the source. The
 * gallery's filter uses the same statusOf, so what is filtered is what the tags say.
 */
import type { SkillListItem } from "../../lib/desktop/skills.ts";
import { cn } from "../../ui/controls/cn.ts";
import { Tag } from "../../ui/controls/tag.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";

export const SKILL_STATUSES = ["available", "manual", "invalid"] as const;
export type SkillStatus = (typeof SKILL_STATUSES)[number];

/**
 * Being invalid outweighs the rest: a skill that is both invalid and manual-only counts as
 * "invalid".
 */
export function statusOf({ valid, manualOnly }: Pick<SkillListItem, "valid" | "manualOnly">): SkillStatus {
  if (!valid) return "invalid";
  return manualOnly ? "manual" : "available";
}

/**
 * Has one entry for each status, so a new one in SKILL_STATUSES needs its colour here.
 */
const DOTS = { available: "bg-success", manual: "bg-warning", invalid: "bg-danger" } as const;

/** Where a skill comes from, and whether the agent can use it. */
export function SkillTags({ skill }: { skill: SkillListItem }) {
  const { t } = useTranslation();
  const status = statusOf(skill);
  return (
    <span className="flex flex-wrap items-center gap-1.5">
      <Tag>{t(`skills.sources.${skill.source}`)}</Tag>
      <Tag className={cn("bg-transparent", status === "invalid" && "text-danger")}>
        <span className={cn("size-1.5 rounded-full", DOTS[status])} />
        {t(`skills.status.${status}`)}
      </Tag>
    </span>
  );
}
