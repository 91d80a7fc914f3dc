/*
 * Shows the skills as a grid of cards under a search field and two selects. It keeps no state: the
 * filters come from the parent, a change goes back through onFilter, and the shown list is worked
 * out anew from both on rendering. An empty grid has two faces, one that offers to clear the
 * filters and one that offers to import a skill. A click on a card hands its skill to onOpen.
 */
import { Search, SearchX, X, Zap } from "lucide-react";
import { skillWords } from "../../agent/skills/skill-words.ts";
import type { SkillListItem } from "../../lib/desktop/skills.ts";
import { Button } from "../../ui/controls/button.tsx";
import { cn } from "../../ui/controls/cn.ts";
import { EmptyState } from "../../ui/controls/empty-state.tsx";
import { FOCUS_RING } from "../../ui/controls/focus.ts";
import { IconButton } from "../../ui/controls/icon-button.tsx";
import { Input } from "../../ui/controls/input.tsx";
import { OptionSelect } from "../../ui/controls/select.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { SKILL_SOURCE_KEYS } from "../../ui/shared/skill-sources.ts";
import { filterSkills, isFiltering, NO_FILTERS, type SkillFilters } from "./filter-skills.ts";
import { SKILL_STATUSES, SkillTags } from "./skill-status.tsx";

export function SkillGallery({
  skills,
  filters,
  onFilter,
  onOpen,
  onImport,
}: {
  skills: readonly SkillListItem[];
  filters: SkillFilters;
  /**
   * Receives the complete set of filters and not just the changed one, so the parent can put it in
   * place of the old.
   */
  onFilter: (filters: SkillFilters) => void;
  onOpen: (skill: SkillListItem) => void;
  /**
   * Offered here only when there is nothing to show and no filter is to blame.
   */
  onImport: () => void;
}) {
  const { t } = useTranslation();
  // The count beside the heading is the length of this list, so it tells the matches and not the
  // number of installed skills.
  const shown = filterSkills(skills, filters);
  // The grid and the two empty states exclude each other. isFiltering trims the search as
  // filterSkills does, so a search of mere blanks over no skills leads to the import and not to
  // clearing the filters.
  return (
    <section className="flex flex-1 flex-col gap-4">
      <div className="flex flex-wrap items-center justify-between gap-x-6 gap-y-3">
        <div className="flex items-baseline gap-2.5">
          <h2 className="font-semibold text-[15px]">{t("skills.gallery.title")}</h2>
          <span className="text-muted-foreground text-xs">{t("skills.gallery.count", { count: shown.length })}</span>
        </div>
        <Filters filters={filters} onFilter={onFilter} />
      </div>
      {shown.length > 0 && (
        <ul className="grid grid-cols-[repeat(auto-fill,minmax(220px,1fr))] gap-4">
          {shown.map((skill) => (
            <li key={skill.name}>
              <SkillCard skill={skill} onOpen={onOpen} />
            </li>
          ))}
        </ul>
      )}
      {shown.length === 0 && isFiltering(filters) && (
        <EmptyState
          icon={SearchX}
          title={t("skills.gallery.noMatch")}
          description={t("skills.gallery.noMatchHint")}
          action={
            <Button variant="link" onClick={() => onFilter(NO_FILTERS)}>
              {t("skills.gallery.clearFilters")}
            </Button>
          }
          className="flex-1"
        />
      )}
      {shown.length === 0 && !isFiltering(filters) && (
        <EmptyState
          icon={Zap}
          title={t("skills.list.empty")}
          description={t("skills.list.emptyHint")}
          action={
            <Button variant="link" onClick={onImport}>
              {t("skills.list.import")}
            </Button>
          }
          className="flex-1"
        />
      )}
    </section>
  );
}

/**
 * Each control copies the current filters and changes one field. With the search "pdf" and the
 * source "app", clearing the search leaves the source at "app".
 */
function Filters({ filters, onFilter }: { filters: SkillFilters; onFilter: (filters: SkillFilters) => void }) {
  const { t } = useTranslation();
  // The labels are looked up on rendering, so they follow the language, while the values stay the
  // keys that filterSkills compares.
  const sources = SKILL_SOURCE_KEYS.map((key) => ({ value: key, label: t(`skills.sources.${key}`) }));
  const statuses = SKILL_STATUSES.map((status) => ({ value: status, label: t(`skills.status.${status}`) }));
  // "all" is put before the keys by hand, because it is no source or status of a skill but the
  // filter's word for leaving that check out. The cross appears as soon as the field holds
  // anything, even a blank.
  return (
    <div className="flex min-w-0 flex-wrap items-center gap-2">
      <div className="relative w-64">
        <Search className="absolute top-2 left-2.5 size-4 text-muted-foreground" aria-hidden />
        <Input
          value={filters.search}
          placeholder={t("skills.filters.search")}
          aria-label={t("skills.filters.search")}
          onChange={({ target }) => onFilter({ ...filters, search: target.value })}
          className="px-8"
        />
        {filters.search && (
          <IconButton
            icon={X}
            size="sm"
            label={t("skills.filters.clearSearch")}
            onClick={() => onFilter({ ...filters, search: "" })}
            className="absolute top-1 right-1 text-muted-foreground"
          />
        )}
      </div>
      <OptionSelect
        value={filters.source}
        options={[{ value: "all", label: t("skills.filters.allSources") }, ...sources]}
        onChange={(source) => onFilter({ ...filters, source })}
        label={t("skills.filters.source")}
      />
      <OptionSelect
        value={filters.status}
        options={[{ value: "all", label: t("skills.filters.allStatuses") }, ...statuses]}
        onChange={(status) => onFilter({ ...filters, status })}
        label={t("skills.filters.status")}
      />
    </div>
  );
}

/**
 * The whole card is one button, so its parts are spans: headings and paragraphs are not allowed
 * inside a button. Its aria-label takes the place of the content for screen readers, which
 * therefore hear the title and not the summary or the tags. The full height makes the cards of a
 * row equally tall.
 */
function SkillCard({ skill, onOpen }: { skill: SkillListItem; onOpen: (skill: SkillListItem) => void }) {
  const { t } = useTranslation();
  // The same words that filterSkills searches, so a search for what a card shows finds it. The
  // text for a missing description is put in below and is not searched.
  const { title, summary } = skillWords(skill);
  return (
    <button
      type="button"
      data-slot="skill-card"
      aria-label={t("skills.gallery.openDetail", { name: title })}
      onClick={() => onOpen(skill)}
      className={cn(
        "flex h-full min-h-40 w-full flex-col items-start gap-3 rounded-2xl border border-border bg-card p-4 text-left transition-colors hover:border-border-strong",
        FOCUS_RING,
      )}
    >
      <span className="w-full min-w-0">
        <span className="block truncate font-medium text-[15px]">{title}</span>
        <span className="mt-0.5 block truncate font-mono text-muted-foreground text-xs">{skill.name}</span>
      </span>
      <span className="line-clamp-2 flex-1 text-[13px] text-muted-foreground leading-relaxed">
        {summary || t("skills.gallery.noDescription")}
      </span>
      <SkillTags skill={skill} />
    </button>
  );
}
