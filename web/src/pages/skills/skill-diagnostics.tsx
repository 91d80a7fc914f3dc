/*
 * Shows a warning bar with the number of complaints, which unfolds into the complaints themselves.
 * Each text is taken apart when it is drawn: if it names a known source, it is put in the user's
 * words, and if the skill is in the list as well, it becomes a link. The link folds the list up
 * and hands the skill's title to onFind.
 */
import { ChevronRight, TriangleAlert } from "lucide-react";
import { useState } from "react";
import { skillWords } from "../../agent/skills/skill-words.ts";
import type { SkillListItem } from "../../lib/desktop/skills.ts";
import { Button } from "../../ui/controls/button.tsx";
import { cn } from "../../ui/controls/cn.ts";
import { FOCUS_RING } from "../../ui/controls/focus.ts";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { SKILL_SOURCE_KEYS } from "../../ui/shared/skill-sources.ts";

/**
 * Splits "app/notes: Bad field: name" into "app", "notes" and "Bad field: name". The name ends at
 * the first colon, so the message may hold more of them, and it may run over several lines.
 */
const ABOUT_SKILL = /^([a-z]+)\/([^:]+):\s*(.*)$/is;

/** What the host found wrong with skills. A line about one of them leads to it. */
export function SkillDiagnostics({
  texts,
  skills,
  onFind,
}: {
  texts: readonly string[];
  skills: readonly SkillListItem[];
  onFind: (title: string) => void;
}) {
  const { t } = useTranslation();
  const [isOpen, setIsOpen] = useState(false);

  const line = (text: string) => {
    // A text of another form gives an empty array, so no source is found and the text is shown as
    // it came.
    const [, source, name = "", message] = ABOUT_SKILL.exec(text) ?? [];
    const key = SKILL_SOURCE_KEYS.find((one) => one === source);
    if (!key) return text;
    const skill = skills.find((one) => one.source === key && one.name === name);
    const title = skill ? skillWords(skill).title : name;
    const shown = `${t(`skills.sources.${key}`)} · ${title}：${message}`;
    // A skill that could not be loaded into the list has nothing to lead to, so its line stays
    // plain text under the name from the complaint.
    if (!skill) return shown;
    const find = () => {
      setIsOpen(false);
      onFind(title);
    };
    return (
      <Button variant="link" onClick={find} className="h-auto whitespace-normal px-0 text-left text-xs">
        {shown}
      </Button>
    );
  };

  return (
    <div className="rounded-xl border border-warning/25 bg-warning/8 text-[13px]">
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
        className={cn("flex w-full items-center gap-2 rounded-xl px-3 py-2 text-left", FOCUS_RING)}
      >
        <TriangleAlert className="size-4 shrink-0 text-warning" aria-hidden />
        <span className="flex-1">{t("skills.list.invalid", { count: texts.length })}</span>
        <ChevronRight className={cn("size-4 text-muted-foreground transition-transform", isOpen && "rotate-90")} />
      </button>
      {isOpen && (
        <ul className="flex flex-col gap-1.5 break-words px-9 pb-3 text-muted-foreground text-xs leading-relaxed">
          {texts.map((text) => (
            <li key={text} title={text}>
              {line(text)}
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}
