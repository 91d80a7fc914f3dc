/*
 * Shows one skill in a dialog, from which it can be used or, if it is the app's own and not
 * read-only, deleted. The list item fills the title and the buttons at once, while useSkillDetail
 * asks the desktop host for the rest by name. Content turns that answer into a skeleton, a message
 * or the details. After a deletion the dialog closes and the skills store scans again, so the list
 * follows what the host now has.
 */
import { CircleAlert } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import { skillWords } from "../../agent/skills/skill-words.ts";
import { useSkillsStore } from "../../agent/skills/skills-store.ts";
import type { SkillDetail, SkillListItem } from "../../lib/desktop/skills.ts";
import { Button } from "../../ui/controls/button.tsx";
import { confirm } from "../../ui/controls/confirm.tsx";
import { Dialog, DialogContent, DialogFooter, DialogTitle } from "../../ui/controls/dialog.tsx";
import { EmptyState } from "../../ui/controls/empty-state.tsx";
import { InlineNotice } from "../../ui/controls/inline-notice.tsx";
import { notify } from "../../ui/controls/notify.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { buildFileTree, SkillFileTree } from "./file-tree.tsx";
import { SkillTags } from "./skill-status.tsx";

/**
 * The dialog is open for as long as it is mounted, so onClose has to make the parent take it away.
 * The same call serves the cancel button, a dismissal and a finished deletion.
 */
export function SkillDetailDialog({
  skill,
  onClose,
  onUse,
}: {
  skill: SkillListItem;
  onClose: () => void;
  onUse: () => void;
}) {
  const { t } = useTranslation();
  const detail = useSkillDetail(skill.name);

  // Asks first, then deletes. A failure is told as a notice and leaves the dialog open, so the
  // user can try again.
  const remove = async () => {
    const isSure = await confirm({
      title: t("skills.detail.delete"),
      description: t("skills.list.deleteConfirm"),
      confirmText: t("skills.list.delete"),
      danger: true,
    });
    if (!isSure) return;
    // A rejected call and a missing desktop bridge both end as undefined, which the next check
    // treats like an answer that is not ok.
    const outcome = await window.lumavane?.skills.remove(skill.name).catch(() => undefined);
    if (!outcome?.ok) return notify("error", t("skills.detail.deleteFailed"));
    onClose();
    // Comes after the closing, so the user does not wait for the scan. The store is reached by
    // getState, which works outside of rendering.
    await useSkillsStore.getState().scanSkills();
  };

  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent
        className="grid-rows-[auto_minmax(0,1fr)_auto] gap-0 overflow-hidden p-0 sm:max-w-[760px]"
        aria-describedby={undefined}
      >
        <DialogTitle className="px-5 pt-5 pb-3">{skillWords(skill).title}</DialogTitle>
        <div className="flex min-h-0 flex-col gap-4 overflow-y-auto px-5 pb-5">
          <Content skill={skill} detail={detail} />
        </div>
        <DialogFooter className="border-border border-t px-5 py-3">
          {skill.source === "app" && !skill.readonly && (
            <Button variant="ghost" className="-ml-3 mr-auto text-danger" onClick={() => void remove()}>
              {t("skills.detail.delete")}
            </Button>
          )}
          <Button variant="outline" onClick={onClose}>
            {t("common.cancel")}
          </Button>
          <Button disabled={!skill.valid} onClick={onUse}>
            {t("skills.detail.use")}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}

/** Nothing until the host has answered; a text says why there are no details. */
function useSkillDetail(name: string): SkillDetail | string | undefined {
  const { t } = useTranslation();
  // Undefined means no answer yet, null that the host knows no such skill, and an Error that the
  // reading failed. They stay apart here because the callers take undefined for loading.
  const [answer, setAnswer] = useState<SkillDetail | Error | null>();
  useEffect(() => {
    // Each run of the effect has its own flag. An answer that arrives after the dialog has closed,
    // or after another name was asked for, finds it false and is dropped.
    let isShown = true;
    // The catch stands before the then, so a failure becomes a value and takes the same way into
    // the state as a good answer. Anything thrown that is no Error is wrapped, or the check for
    // Error below would miss it.
    window.lumavane?.skills
      .read(name)
      .catch((failure) => (failure instanceof Error ? failure : new Error(String(failure))))
      .then((read) => isShown && setAnswer(read));
    return () => {
      isShown = false;
    };
  }, [name]);
  // Turned into text only while rendering, so the message follows a change of language without
  // another read.
  if (answer === null) return t("skills.detail.notFound");
  return answer instanceof Error ? answer.message : answer;
}

/**
 * The order of the checks narrows the type: first the missing answer, then the text that explains
 * a failure, and what is left is a SkillDetail.
 */
function Content({ skill, detail }: { skill: SkillListItem; detail: SkillDetail | string | undefined }) {
  const { t } = useTranslation();
  if (detail === undefined) return <Skeleton />;
  if (typeof detail === "string") return <EmptyState icon={CircleAlert} description={detail} />;
  return (
    <>
      <SkillTags skill={skill} />
      <p className="select-text text-sm leading-relaxed">{detail.description}</p>
      <dl className="grid gap-x-6 gap-y-3 sm:grid-cols-2">
        <Fact label={t("skills.detail.path")}>{detail.path || skill.path}</Fact>
        <Fact label={t("skills.detail.command")}>/{skill.name}</Fact>
      </dl>
      {skill.readonly && <InlineNotice>{t("skills.detail.readonly")}</InlineNotice>}
      <div className="grid min-h-0 gap-4 sm:grid-cols-[minmax(0,1fr)_200px]">
        <Part title={t("skills.detail.instructions")}>
          {detail.instructions.trim() ? (
            <pre className="select-text whitespace-pre-wrap break-words font-mono text-xs leading-relaxed">
              {detail.instructions}
            </pre>
          ) : (
            <p className="text-muted-foreground text-xs">{t("skills.detail.noInstructions")}</p>
          )}
        </Part>
        <Part title={t("skills.detail.files")}>
          {detail.files.length > 0 ? (
            <SkillFileTree nodes={buildFileTree(detail.files)} />
          ) : (
            <p className="text-muted-foreground text-xs">{t("skills.detail.noFiles")}</p>
          )}
        </Part>
      </div>
    </>
  );
}

/**
 * Breaks at any character, since a long path may have no space to wrap at.
 */
const Fact = ({ label, children }: { label: string; children: ReactNode }) => (
  <div className="min-w-0">
    <dt className="text-muted-foreground text-xs">{label}</dt>
    <dd className="mt-0.5 select-text break-all font-mono text-xs">{children}</dd>
  </div>
);

/**
 * Has a height limit and its own scrolling, so long instructions do not push the list of files out
 * of reach.
 */
const Part = ({ title, children }: { title: string; children: ReactNode }) => (
  <section className="flex min-w-0 flex-col gap-1.5">
    <h3 className="font-medium text-[13px]">{title}</h3>
    <div className="max-h-80 overflow-y-auto rounded-xl border border-border bg-card p-3">{children}</div>
  </section>
);

/**
 * The widths are written out as whole class names because Tailwind finds its classes by reading
 * the source. They differ from each other and so serve as keys too.
 */
const Skeleton = () => (
  <div role="status" className="flex animate-pulse flex-col gap-3 py-2">
    {["w-1/3", "w-full", "w-11/12", "w-10/12", "w-4/5", "w-2/3"].map((width) => (
      <span key={width} className={`h-3.5 rounded bg-item-hover ${width}`} />
    ))}
  </div>
);
