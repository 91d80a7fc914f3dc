/*
 * Shows one remembered text for editing, saving and clearing, and holds back whoever wants to
 * leave while it has unsaved changes. Reading, writing and the edited text are the work of
 * useMemoryText; kept here are only the running save and the step that waits for an answer. The
 * parent calls leave on the ref with what it wants to do next, which runs at once or is laid by
 * until the user has saved or discarded. Without a project the text is the user's own.
 */
import { type Ref, useImperativeHandle, useRef, useState } from "react";
import { MEMORY_BUDGETS, MEMORY_LIMIT } from "../../lib/agent/memory-limits.ts";
import type { Project } from "../../types/canvas.ts";
import { Button } from "../../ui/controls/button.tsx";
import { cn } from "../../ui/controls/cn.ts";
import { confirm } from "../../ui/controls/confirm.tsx";
import { InlineNotice } from "../../ui/controls/inline-notice.tsx";
import { notify } from "../../ui/controls/notify.tsx";
import { Textarea } from "../../ui/controls/textarea.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { UnsavedQuestion } from "./unsaved-question.tsx";
import { useMemoryText } from "./use-memory-text.ts";

/** Whoever shows an editor asks it before it goes. */
export interface MemoryGuard {
  /** Leaves at once, or when the user has decided what becomes of unsaved text. */
  leave(go: () => void): void;
}

/** What the agent remembers of the user, or of a project, to read, change and clear. */
export function MemoryEditor({ project, ref }: { project?: Project; ref: Ref<MemoryGuard> }) {
  const { t } = useTranslation();
  const scope = project ? "project" : "user";
  const memory = useMemoryText(project);
  const { text, isDirty } = memory;
  const [isSaving, setIsSaving] = useState(false);
  // The function is wrapped in an object because React would take a bare one for an updater and
  // call it at once.
  const [leaving, setLeaving] = useState<{ go: () => void }>();
  const box = useRef<HTMLTextAreaElement>(null);
  // Whoever hasn't opened this tab may have unsaved text from an earlier time here. It stays for the next time.
  const isAsked = () => isDirty && box.current?.checkVisibility();
  // There is no list of dependencies, so that the handle is made anew with each drawing and leave
  // sees the present isDirty. Laying go by in the state is also what opens the question.
  useImperativeHandle(ref, () => ({ leave: (go) => (isAsked() ? setLeaving({ go }) : go()) }));

  // The variable still holds the value of this drawing after the state is cleared, so that go can
  // be called once the question is on its way out.
  const leave = () => {
    setLeaving(undefined);
    leaving?.go();
  };
  // Only a success is told here, and only if wanted. The outcome goes back to the caller, since
  // the question below must know whether it may leave.
  const save = async ({ isTold = true } = {}) => {
    setIsSaving(true);
    const outcome = await memory.save();
    setIsSaving(false);
    if (outcome === "saved" && isTold) notify("success", t("agent.memory.saved"));
    return outcome;
  };
  const clear = async () => {
    const question = { title: t("agent.memory.clearConfirm"), confirmText: t("agent.memory.clear"), danger: true };
    // The order counts: nothing is cleared before the user agrees, and the notice comes only if
    // the clearing was really stored.
    if ((await confirm(question)) && (await memory.clear()) === "saved") notify("success", t("agent.memory.cleared"));
  };

  // Two bounds are at work. Going over the budget of the scope colours the count and shows a
  // warning; going over MEMORY_LIMIT also disables the save button. A text of exactly that length
  // can still be saved.
  const budget = MEMORY_BUDGETS[scope];
  const length = text?.edited.length ?? 0;
  const isTooLong = length > MEMORY_LIMIT;
  // Without a file the reason depends on where the page runs: with window.lumavane it is the
  // project that has no memory, otherwise the desktop app is needed.
  const hint = () => {
    if (memory.hasFile) return t(`agent.memory.${scope}Hint`, { budget });
    return window.lumavane ? t("agent.memory.projectUnavailable") : t("aiSources.desktopOnly");
  };
  return (
    <div className="flex flex-col gap-3">
      <div>
        <div className="flex items-baseline justify-between gap-3">
          <h3 className="font-medium text-[13px]">{t(`agent.memory.${scope}`)}</h3>
          <span className={cn("text-muted-foreground text-xs tabular-nums", length > budget && "text-danger")}>
            {length} / {budget}
          </span>
        </div>
        <p className="mt-0.5 text-muted-foreground text-xs leading-relaxed">{hint()}</p>
      </div>
      {memory.isUnreadable && (
        <InlineNotice
          kind="error"
          action={
            <Button variant="outline" size="sm" onClick={memory.retry}>
              {t("aiSources.retry")}
            </Button>
          }
        >
          {t("agent.memory.loadFailed")}
        </InlineNotice>
      )}
      {text?.holdsBoth && <InlineNotice kind="warning">{t("common.changedMeanwhile")}</InlineNotice>}
      <Textarea
        ref={box}
        aria-label={t(`agent.memory.${scope}`)}
        value={text?.edited ?? ""}
        disabled={!text}
        spellCheck={false}
        onChange={(event) => memory.edit(event.target.value)}
        className="field-sizing-fixed h-64 resize-y font-mono md:text-[13px]"
      />
      {length > budget && (
        <InlineNotice kind="warning">
          {isTooLong ? t("settings.memory.tooLong", { limit: MEMORY_LIMIT }) : t("agent.memory.overBudget")}
        </InlineNotice>
      )}
      <div className="flex justify-end gap-2">
        <Button
          variant="outline"
          className="text-danger"
          disabled={!text?.saved && !text?.edited}
          onClick={() => void clear()}
        >
          {t("agent.memory.clear")}
        </Button>
        <Button disabled={!isDirty || isTooLong} loading={isSaving} onClick={() => void save()}>
          {t("agent.memory.save")}
        </Button>
      </div>
      <UnsavedQuestion
        open={!!leaving}
        isSaving={isSaving}
        onSave={async () => {
          // The notice of success is given for a project's memory only; the user's own is saved
          // silently on the way out.
          const outcome = await save({ isTold: scope === "project" });
          if (outcome === "saved") leave();
          // If the text was changed elsewhere the question closes and the user stays, to look at
          // the text first. After any other failure it remains open, so that saving can be tried
          // again or the text discarded.
          if (outcome === "changed") setLeaving(undefined);
        }}
        onDiscard={() => {
          // The edits are dropped before the waiting step runs, as the text would otherwise be
          // kept for the next time.
          memory.discard();
          leave();
        }}
        onCancel={() => setLeaving(undefined)}
      />
    </div>
  );
}
