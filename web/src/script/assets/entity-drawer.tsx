/*
 * Edits the texts of one entity in a side drawer, or collects them for a new one. What is shown is
 * computed on each render from two sources: the last known stored texts and what was typed over
 * them. Typing goes to state and to the unfinished storage at once, and reaches the entity store
 * only through "Done". Each way of closing ends in close, which drops the unfinished texts; a form
 * that is merely unmounted keeps them for the next opening.
 */
import { useRef, useState } from "react";
import { keepUnfinished, readUnfinished } from "../../lib/storage/unfinished.ts";
import { useScriptEntityStore } from "../../project/store/script-entity-store.ts";
import type { ScriptEntityGroup } from "../../types/script.ts";
import { Button } from "../../ui/controls/button.tsx";
import { confirmDiscard } from "../../ui/controls/confirm.tsx";
import { Dialog, DialogContent, DialogTitle } from "../../ui/controls/dialog.tsx";
import { Field } from "../../ui/controls/field.tsx";
import { InlineNotice } from "../../ui/controls/inline-notice.tsx";
import { Input } from "../../ui/controls/input.tsx";
import { Textarea } from "../../ui/controls/textarea.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { ENTITY_GROUPS } from "../entities/entity-groups.ts";
import { useStudio } from "../studio-context.ts";
import { DRAFT_TEXTS, type DraftText, draftOf, keepDraft, withWritten } from "./entity-draft.ts";
import { EntitySlots } from "./entity-slots.tsx";

/**
 * Completes translation keys: for a character, the role field uses
 * canvas.scriptAssets.roleCharacter and the same key with Placeholder added.
 */
const SUFFIXES = { character: "Character", scene: "Scene", item: "Item" } as const;

interface EntityDrawerProps {
  /** Without one, something new is made. */
  entityId?: string;
  /**
   * Counts for something new; an existing entity's own group wins in draftOf.
   */
  group: ScriptEntityGroup;
  /** Gets what is kept. */
  onKeep(entityId: string): void;
  onClose(): void;
}

/**
 * Finds an entity of the project by its trimmed name, whatever its group. The copy gets the group
 * of the open form, so that the form doesn't switch to another one.
 */
function namesakeOf(projectId: string, group: ScriptEntityGroup, name = "") {
  const entities = useScriptEntityStore.getState().entitiesByProject(projectId);
  const found = entities.find((entity) => entity.name === name.trim());
  return found && { ...found, group };
}

/** Everything about one character, scene or prop. Texts are kept with "Done", pictures at once. */
export function EntityDrawer({ entityId, group, onKeep, onClose }: EntityDrawerProps) {
  const { t } = useTranslation();
  const { host } = useStudio();
  // Undefined for something new, and also as soon as the entity is deleted from the store.
  const entity = useScriptEntityStore((state) => state.entities.find(({ id }) => id === entityId));
  // Something new is filed under its group, as in "p/character", so a project has one half-written
  // new entity per group.
  const form = `${host.projectId()}/${entityId ?? group}`;
  const [written, setWritten] = useState(() => readUnfinished(form));
  // Deleted while the form is open, it is made anew with all its texts. And where something new was half-written, the
  // agent may have made one of that name since: its texts must not be written over.
  const [known, setKnown] = useState(() => entity ?? namesakeOf(host.projectId(), group, written.name?.edited));
  // React allows setting state while rendering and renders again at once; the comparison ends the
  // loop. When the entity disappears, known keeps its last value, which is what lets the form make
  // it anew.
  if (entity && entity !== known) setKnown(entity);
  const texts = draftOf(known ?? {}, group);
  const draft = withWritten(texts, written);
  const { icon: Icon, label } = ENTITY_GROUPS[draft.group];
  const suffix = SUFFIXES[draft.group];
  // Compared with the stored entity, not with known: after a deletion every text that isn't empty
  // counts as edited, and closing with Escape asks first.
  const isEdited = DRAFT_TEXTS.some((key) => draft[key] !== (entity?.[key] ?? ""));
  // True where a field shows neither the stored nor the typed text but a mix. With "king" stored
  // and "villain" typed over "hero", the draft "king / villain" equals neither of them.
  const holdsBoth = DRAFT_TEXTS.some((key) => ![texts[key], written[key]?.edited].includes(draft[key]));
  const nameField = useRef<HTMLInputElement>(null);
  const close = () => {
    // Without a second argument the unfinished texts of this form are dropped.
    keepUnfinished(form);
    onClose();
  };
  const done = () => {
    // A name of mere spaces counts as none: the form stays open and the name field gets the focus.
    if (!draft.name.trim()) {
      host.notify("info", t("canvas.scriptAssets.nameRequired"));
      nameField.current?.focus();
      return;
    }
    // The entity is in the store before onKeep gets its id. With an id, blank texts are written
    // too, so a field can be emptied; without one, keepDraft leaves blanks out.
    onKeep(keepDraft(host.projectId(), draft, entity?.id));
    close();
  };
  const askToClose = async () => {
    if (await confirmDiscard()) close();
  };
  const field = (key: DraftText) => ({
    value: draft[key],
    onChange: ({ target }: { target: { value: string } }) => {
      // Remembers the stored text this edit started from, which lets withWritten notice a later
      // change elsewhere. Typing into a joined text takes the current stored text as the new
      // starting point, so the notice goes away.
      const next = { ...written, [key]: { saved: texts[key], edited: target.value } };
      setWritten(next);
      // Stored at every change, as an unmounted form gets no chance to do it later.
      keepUnfinished(form, next);
    },
  });
  return (
    <Dialog open onOpenChange={(open) => !open && close()}>
      <DialogContent
        aria-describedby={undefined}
        // A press beside the drawer must not throw away what was written.
        onPointerDownOutside={(event) => isEdited && event.preventDefault()}
        onEscapeKeyDown={(event) => {
          if (!isEdited) return;
          // Must come before the question is awaited: the dialog looks at the event as soon as
          // this handler returns, and would otherwise close and drop the texts.
          event.preventDefault();
          void askToClose();
        }}
        className="mr-0 flex h-full max-h-full w-[470px] max-w-full flex-col gap-0 overflow-hidden rounded-none border-y-0 border-r-0 p-0 sm:max-w-full"
      >
        <header className="flex h-14 shrink-0 items-center gap-2 px-5">
          <Icon className="size-4 text-muted-foreground" aria-hidden />
          <DialogTitle>
            {t(entity ? "canvas.scriptAssets.drawerEdit" : "canvas.scriptAssets.drawerNew", { group: t(label) })}
          </DialogTitle>
        </header>
        <div className="grid min-h-0 flex-1 content-start gap-4 overflow-y-auto px-5 pb-5">
          {holdsBoth && <InlineNotice kind="warning">{t("common.changedMeanwhile")}</InlineNotice>}
          <Field label={t("canvas.scriptAssets.fieldName")}>
            <Input ref={nameField} {...field("name")} autoFocus={!entity} />
          </Field>
          <Field label={t(`canvas.scriptAssets.role${suffix}`)}>
            <Input {...field("role")} placeholder={t(`canvas.scriptAssets.role${suffix}Placeholder`)} />
          </Field>
          <Field label={t(`canvas.scriptAssets.appearance${suffix}`)}>
            <Textarea {...field("appearance")} placeholder={t(`canvas.scriptAssets.appearance${suffix}Placeholder`)} />
          </Field>
          <Field label={t("canvas.scriptAssets.fieldConsistency")}>
            <Textarea {...field("consistency")} placeholder={t("canvas.scriptAssets.fieldConsistencyPlaceholder")} />
          </Field>
          <Field label={t("canvas.scriptAssets.fieldImagePrompt")}>
            <Textarea {...field("imagePrompt")} placeholder={t("canvas.scriptAssets.fieldImagePromptPlaceholder")} />
          </Field>
          {entity && <EntitySlots entity={entity} draft={draft} />}
        </div>
        <footer className="flex shrink-0 justify-end gap-2 border-border border-t px-5 py-3">
          <Button variant="outline" onClick={close}>
            {t("canvas.scriptAssets.cancel")}
          </Button>
          <Button onClick={done}>{t(entity ? "canvas.scriptAssets.done" : "canvas.scriptAssets.createEntity")}</Button>
        </footer>
      </DialogContent>
    </Dialog>
  );
}
