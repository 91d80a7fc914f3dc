/*
 * Shows a popover with one card for each known source of skills, in the fixed order of the keys.
 * Each card joins what the last scan told of the source with the user's preference from the skills
 * store. A checkbox writes the preference back through the store, and the card is drawn anew from
 * there, so nothing is kept here.
 */
import { FolderCheck, FolderX, Settings2, TriangleAlert } from "lucide-react";
import { useSkillsStore } from "../../agent/skills/skills-store.ts";
import type { SkillSourceStatus } from "../../lib/desktop/skills.ts";
import { Checkbox } from "../../ui/controls/checkbox.tsx";
import { cn } from "../../ui/controls/cn.ts";
import { IconButton } from "../../ui/controls/icon-button.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "../../ui/controls/popover.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { defaultSkillSource, SKILL_SOURCE_KEYS } from "../../ui/shared/skill-sources.ts";

/** Which folders the program takes skills from. */
export function SourceSettings({ disabled }: { disabled: boolean }) {
  const { t } = useTranslation();
  // A key the scan has not reported gets its default status with no error, so its card is there
  // before any scan. The app's own source always counts as checked, whatever the preferences hold,
  // and gets no onChange, so it can't be switched off.
  const { sources, sourcePreferences, setSourceEnabled } = useSkillsStore();
  return (
    <Popover>
      <PopoverTrigger asChild>
        <IconButton icon={Settings2} size="lg" label={t("skills.sources.settings")} disabled={disabled} />
      </PopoverTrigger>
      <PopoverContent align="end" className="w-96 p-4">
        <h2 className="font-semibold text-sm">{t("skills.sources.title")}</h2>
        <p className="mt-1 text-muted-foreground text-xs leading-relaxed">{t("skills.sources.description")}</p>
        <ul className="mt-2 divide-y divide-border">
          {SKILL_SOURCE_KEYS.map((key) => (
            <li key={key} className="py-3 last:pb-0">
              <SourceCard
                source={sources.find((source) => source.key === key) ?? { ...defaultSkillSource(key), error: null }}
                checked={key === "app" || sourcePreferences[key]}
                {...(key !== "app" && { onChange: (enabled: boolean) => setSourceEnabled(key, enabled) })}
              />
            </li>
          ))}
        </ul>
      </PopoverContent>
    </Popover>
  );
}

/**
 * Its keys are the three states that SourceCard works out; the same words also end the translation
 * keys of the state, so a new state needs both an icon and a text.
 */
const ICONS = { ready: FolderCheck, missing: FolderX, error: TriangleAlert } as const;

/**
 * Draws one source without touching the store. Its second line joins three parts: a checked source
 * without error whose folder is missing reads "Enabled · Not found · 0 Skills".
 */
function SourceCard({
  source,
  checked,
  onChange,
}: {
  source: SkillSourceStatus;
  /**
   * What the user wants, apart from what the scan found: a source can be enabled and missing, or
   * disabled and present.
   */
  checked: boolean;
  /**
   * Left out for a source that can't be switched. Then there is no checkbox, and the label points
   * at nothing. The checkbox may also report an undecided state, which counts as off because only
   * true is passed on as true.
   */
  onChange?: (enabled: boolean) => void;
}) {
  const { t } = useTranslation();
  const { key, paths, skillCount, diagnostics, error } = source;
  // The error is asked first, so a folder that exists but failed is shown as an error and not as
  // ready.
  const state = error ? "error" : source.exists ? "ready" : "missing";
  const Icon = ICONS[state];
  // Ties the label to its checkbox, so a click on the name switches it too. It is unique in the
  // list as long as each key occurs there once.
  const id = `skill-source-checkbox-${key}`;
  return (
    <div className="flex gap-2.5">
      <Icon className={cn("mt-0.5 size-4 shrink-0 text-muted-foreground", error && "text-danger")} aria-hidden />
      <div className="min-w-0 flex-1">
        <div className="flex items-center justify-between gap-2">
          <label htmlFor={onChange && id} className="font-medium text-[13px]">
            {t(`skills.sources.${key}`)}
          </label>
          {onChange && <Checkbox id={id} checked={checked} onCheckedChange={(next) => onChange(next === true)} />}
        </div>
        <p className="text-muted-foreground text-xs">
          {[
            t(`skills.sources.state.${checked ? "enabled" : "disabled"}`),
            t(`skills.sources.state.${state}`),
            t("skills.sources.skillCount", { count: skillCount }),
          ].join(" · ")}
        </p>
        <div className="mt-1 font-mono text-[11px] text-muted-foreground">
          {paths.length === 0 && t("skills.sources.pathPending")}
          {paths.map((path) => (
            <div key={path} title={path} className="truncate">
              {path}
            </div>
          ))}
        </div>
        {error && <p className="mt-1 whitespace-pre-line break-words text-danger text-xs">{error}</p>}
        {diagnostics.length > 0 && (
          <details className="mt-1 text-muted-foreground text-xs">
            <summary className="cursor-default">
              {t("skills.sources.diagnostics", { count: diagnostics.length })}
            </summary>
            <ul className="mt-1 flex flex-col gap-1 break-words">
              {diagnostics.map((text) => (
                <li key={text}>{text}</li>
              ))}
            </ul>
          </details>
        )}
      </div>
    </div>
  );
}
