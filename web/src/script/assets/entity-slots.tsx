/*
 * Shows the reference slots of one entity in a two-column grid and lets the user add, remove or
 * fill them. A card reports the action picked for its slot; that action and the slot's id are kept
 * together and decide which dialog is open. Generating goes through the image settings and then
 * generateSlotPicture, while the canvas and the library go through a picture picker and then
 * fillSlotFrom. The slots come from the entity, but the name and the prompt come from the draft.
 */
import { Plus } from "lucide-react";
import { useState } from "react";
import { fillSlotFrom, generateSlotPicture } from "../../canvas/script/entity-slots.ts";
import { composeEntityRefPrompt } from "../../lib/script/prompts.ts";
import { useScriptEntityStore } from "../../project/store/script-entity-store.ts";
import type { ScriptEntity } from "../../types/script.ts";
import { Button } from "../../ui/controls/button.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { ImageSettingsDialog } from "../dialogs/image-settings-dialog.tsx";
import { PicturePicker } from "../dialogs/picture-picker.tsx";
import { useStudio } from "../studio-context.ts";
import type { EntityDraft } from "./entity-draft.ts";
import { type SlotAction, SlotCard } from "./slot-card.tsx";

/** The reference images of an entity. They change at once; a new one is made from the texts as they stand. */
export function EntitySlots({ entity, draft }: { entity: ScriptEntity; draft: EntityDraft }) {
  const { t } = useTranslation();
  const { host, nodeId } = useStudio();
  // One pair serves both dialogs, so at most one is open; null closes whichever it is.
  const [asked, setAsked] = useState<{ action: SlotAction; refId: string } | null>(null);
  const { refs, id: entityId } = entity;
  // Read without subscribing, since just the actions are needed; the slots themselves arrive with
  // the entity prop.
  const { addRef, removeRef } = useScriptEntityStore.getState();
  const ready = refs.filter(({ state }) => state === "ready").length;
  const name = draft.name.trim();
  const ask = (action: SlotAction, refId: string) => {
    // A name of blanks trims to nothing and stops here with a notice; the canvas and the library
    // need no name.
    if (action === "generate" && !name) host.notify("info", t("canvas.scriptAssets.nameRequired"));
    else setAsked({ action, refId });
  };
  const close = () => setAsked(null);
  return (
    <section className="grid gap-2.5">
      <div className="flex items-center justify-between">
        <h3 className="font-medium text-[13px] tabular-nums">
          {t("canvas.scriptAssets.refsCount", { ready, total: refs.length })}
        </h3>
        <Button variant="ghost" size="sm" onClick={() => addRef(entityId)}>
          <Plus aria-hidden />
          {t("canvas.scriptAssets.addRef")}
        </Button>
      </div>
      <div className="grid grid-cols-2 items-start gap-2.5">
        {refs.map((slot) => (
          <SlotCard
            key={slot.id}
            slot={slot}
            onAction={(action) => ask(action, slot.id)}
            onRemove={() => removeRef(entityId, slot.id)}
          />
        ))}
      </div>
      {asked?.action === "generate" && (
        <ImageSettingsDialog
          title={t("canvas.scriptAssets.genDialogTitle")}
          hint={t("canvas.scriptAssets.genDialogHint", { name })}
          promptPreview={composeEntityRefPrompt(draft)}
          settings={{}}
          isSingle
          onClose={close}
          onConfirm={(settings) => {
            // Composed anew on confirming, so the prompt follows the draft of the latest render,
            // not the one at opening.
            const prompt = composeEntityRefPrompt(draft);
            void generateSlotPicture(host, nodeId, { entityId, refId: asked.refId }, { prompt, title: name, settings });
          }}
        />
      )}
      {asked && asked.action !== "generate" && (
        <PicturePicker
          kind={asked.action}
          onClose={close}
          onChoose={(source) => fillSlotFrom(host, nodeId, { entityId, refId: asked.refId }, source)}
        />
      )}
    </section>
  );
}
