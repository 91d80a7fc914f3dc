/*
 * Shows a dialog in which a skill draft is edited, checked and handed to the host. The draft
 * belongs to the parent: each keystroke goes out through onChange and comes back as a prop, while
 * this component keeps just three flags about the progress of saving. Submitting trims and checks
 * the texts, writes the skill, scans the skills again and then closes. Write and scan can fail
 * separately, so a finished write is remembered and a retry repeats the scan alone.
 */
import { type FormEvent, useState } from "react";
import { isValidSkillName, SKILL_LIMITS } from "../../lib/skills/commands.ts";
import type { SkillDocument } from "../../lib/skills/skill-file.ts";
import { Button } from "../../ui/controls/button.tsx";
import { confirmDiscard } from "../../ui/controls/confirm.tsx";
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogTitle } from "../../ui/controls/dialog.tsx";
import { Field } from "../../ui/controls/field.tsx";
import { InlineNotice } from "../../ui/controls/inline-notice.tsx";
import { Input } from "../../ui/controls/input.tsx";
import { notify } from "../../ui/controls/notify.tsx";
import { Textarea } from "../../ui/controls/textarea.tsx";
import { type MessageKey, translate, useTranslation } from "../../ui/i18n/runtime.ts";
import { skillFailure } from "./skill-words.ts";
import { useSkillsStore } from "./skills-store.ts";

/**
 * Also the optional texts of a draft are strings here, with "" for absent, so checks and inputs
 * need no case for undefined.
 */
type Fields = Record<keyof SkillDocument, string>;
type Complaint = MessageKey | undefined;

/**
 * SHORT bounds the name and both optional texts, LONG the description; the checks and the
 * maxLength of the inputs share them.
 */
const { name: SHORT, description: LONG } = SKILL_LIMITS;

/** What is wrong with each field. */
const CHECKS: Record<keyof Fields, (text: string) => Complaint> = {
  // The order decides which complaint shows: an empty name is reported as required before the
  // pattern is tried. The checks expect trimmed text.
  name(text) {
    if (!text) return "agent.skillManager.identifierRequired";
    if (text.length > SHORT) return "agent.skillManager.identifierMax";
    return isValidSkillName(text) ? undefined : "agent.skillManager.identifierPattern";
  },
  // Optional, so an empty text passes; only the length can be wrong.
  displayName: (text) => (text.length > SHORT ? "agent.skillManager.displayNameMax" : undefined),
  description(text) {
    if (!text) return "agent.skillManager.whenToUseRequired";
    if (text.length > LONG) return "agent.skillManager.whenToUseMax";
    // One "<" or ">" anywhere is enough: "use for a -> b" is refused.
    return /[<>]/.test(text) ? "agent.skillManager.noAngleBrackets" : undefined;
  },
  instructions: (text) => (text ? undefined : "agent.skillManager.instructionsRequired"),
  shortDescription: (text) => (text.length > SHORT ? "agent.skillManager.shortDescriptionMax" : undefined),
};

interface SkillEditorProps {
  draft: SkillDocument;
  onChange(draft: SkillDocument): void;
  onClose(): void;
}

/** A new skill to look through and to save. */
export function SkillEditor({ draft, onChange, onClose }: SkillEditorProps) {
  const { t } = useTranslation();
  const { displayName, shortDescription } = draft;
  // Absent texts become "", which keeps the inputs controlled and lets trim() work on every field.
  const fields: Fields = { ...draft, displayName: displayName ?? "", shortDescription: shortDescription ?? "" };
  // False until the first submit, so an untouched form shows no complaints. It stays true
  // afterwards, and each complaint then disappears as soon as its text is corrected.
  const [isChecked, setIsChecked] = useState(false);
  const [isSaving, setIsSaving] = useState(false);
  // Set once the host has stored the skill. From then on the fields are read-only, since later
  // edits would no longer reach the host.
  const [isWritten, setIsWritten] = useState(false);

  const field = (name: keyof Fields, label: MessageKey, hint?: MessageKey) => {
    // Complaints are worked out anew on each render, not stored. After a submit, a name of two
    // spaces trims to "" and yields identifierRequired.
    const complaint = isChecked && CHECKS[name](fields[name].trim());
    return { label: t(label), ...(hint && { hint: t(hint) }), ...(complaint && { error: t(complaint) }) };
  };
  const control = (name: keyof Fields, placeholder: MessageKey) => ({
    value: fields[name],
    placeholder: t(placeholder),
    readOnly: isWritten,
    // Spreads the draft and not fields, so an optional text that nobody touched stays undefined.
    // The text goes out untrimmed; otherwise a space typed at the end would vanish at once.
    onChange: ({ target }: { target: { value: string } }) => onChange({ ...draft, [name]: target.value }),
  });

  // Signals failure by throwing; submit turns the error's message into the notice.
  async function save(): Promise<void> {
    // Trims just as the checks did, so what was checked is what gets written. The name is split
    // off because the host takes it as an argument of its own.
    const { name, ...texts } = Object.fromEntries(
      Object.entries(fields).map(([key, text]) => [key, text.trim()]),
    ) as Fields;
    if (!isWritten) {
      const outcome = await window.lumavane?.skills.write(name, texts);
      // Without the desktop bridge the outcome is undefined; the error then has an empty message,
      // and submit falls back to its general words.
      if (!outcome?.ok) throw new Error(outcome?.error);
      // Must come before the scan: if that fails, the next submit skips the write instead of
      // running into "skill already exists" for its own skill.
      setIsWritten(true);
    }
    const scanned = await useSkillsStore.getState().scanSkills();
    // The skill is stored by now, so this failure leaves the dialog open with the notice that just
    // the refresh is outstanding.
    if (!scanned.ok) throw new Error(scanned.error);
  }
  async function submit(event: FormEvent): Promise<void> {
    // Keeps the browser from submitting the form itself, which would load the page anew.
    event.preventDefault();
    setIsChecked(true);
    // Stops at the first complaint, yet the user sees them all, because each field runs its own
    // check when rendering.
    if (Object.entries(CHECKS).some(([name, check]) => check(fields[name as keyof Fields].trim()))) return;
    setIsSaving(true);
    try {
      await save();
      notify("success", translate("agent.skillManager.created"));
      onClose();
    } catch (failure) {
      const message = failure instanceof Error ? failure.message : "";
      // Known host answers are translated and unknown ones shown as they are; an empty message
      // gets the general text.
      notify("error", skillFailure(message) || translate("agent.skillManager.saveFailed"));
    } finally {
      // Runs after a failure too, so the form can be submitted again.
      setIsSaving(false);
    }
  }

  const askToClose = async () => {
    if (await confirmDiscard()) onClose();
  };

  return (
    <Dialog open onOpenChange={() => !isSaving && onClose()}>
      <DialogContent
        className="grid-rows-[auto_minmax(0,1fr)] overflow-hidden p-0 sm:max-w-[680px]"
        // A click beside it would throw the draft away.
        onInteractOutside={(event) => event.preventDefault()}
        onEscapeKeyDown={(event) => {
          // The dialog would close at once, before the question about discarding has been
          // answered.
          event.preventDefault();
          if (!isSaving) void askToClose();
        }}
      >
        <div className="px-5 pt-5">
          <DialogTitle>{t("agent.skillManager.createSkill")}</DialogTitle>
          <DialogDescription className="mt-0.5">{t("agent.skillManager.saveLocation")}</DialogDescription>
        </div>
        <form noValidate onSubmit={(event) => void submit(event)} className="flex min-h-0 flex-col">
          <div className="flex min-h-0 flex-col gap-4 overflow-y-auto px-5 pt-0.5 pb-5">
            {isWritten && <InlineNotice>{t("agent.skillManager.refreshOnly")}</InlineNotice>}
            <div className="grid gap-4 sm:grid-cols-2">
              <Field {...field("name", "agent.skillManager.identifier", "agent.skillManager.identifierExtra")}>
                <Input
                  {...control("name", "agent.skillManager.identifierPlaceholder")}
                  maxLength={SHORT}
                  spellCheck={false}
                  className="font-mono"
                />
              </Field>
              <Field {...field("displayName", "agent.skillManager.displayName")}>
                <Input {...control("displayName", "agent.skillManager.displayNamePlaceholder")} maxLength={SHORT} />
              </Field>
            </div>
            <Field {...field("description", "agent.skillManager.whenToUse", "agent.skillManager.whenToUseExtra")}>
              <Textarea
                {...control("description", "agent.skillManager.whenToUsePlaceholder")}
                maxLength={LONG}
                className="max-h-28"
              />
            </Field>
            <Field
              {...field("instructions", "agent.skillManager.instructions", "agent.skillManager.instructionsExtra")}
            >
              <Textarea
                {...control("instructions", "agent.skillManager.instructionsPlaceholder")}
                spellCheck={false}
                className="max-h-72 min-h-40 font-mono text-[13px] md:text-[13px]"
              />
            </Field>
            <Field {...field("shortDescription", "agent.skillManager.shortDescription")}>
              <Input
                {...control("shortDescription", "agent.skillManager.shortDescriptionPlaceholder")}
                maxLength={SHORT}
              />
            </Field>
          </div>
          <DialogFooter className="border-border border-t px-5 py-3">
            <Button variant="outline" disabled={isSaving} onClick={onClose}>
              {t("common.cancel")}
            </Button>
            <Button type="submit" loading={isSaving}>
              {t("agent.skillManager.createSkill")}
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  );
}
