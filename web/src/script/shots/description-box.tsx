/*
 * Draws the description of one shot as an editable box in which "@" puts an entity into the text
 * as a chip. Whatever stands before the caret is searched for a mention, and the name found there
 * feeds both the offers and the picker. Choosing an offer replaces the typed name with a chip, or
 * erases it and shows a notice or opens another step. Edits leave as a patch of the shot through
 * the studio's update, and the box takes its text from the shot again.
 */
import { Plus } from "lucide-react";
import { useMemo, useRef, useState } from "react";
import { isEntityReady, SCRIPT_ENTITY_GROUPS } from "../../lib/script/entities.ts";
import { attachEntityToScript } from "../../lib/script/record.ts";
import { describeShot, descriptionOf } from "../../lib/script/rich-text.ts";
import { upsertScriptEntityByName } from "../../project/store/entity-by-name.ts";
import { useScriptEntityStore } from "../../project/store/script-entity-store.ts";
import type { ScriptEntity, ScriptEntityGroup, ScriptShot } from "../../types/script.ts";
import { CHIP_CHARACTER } from "../../ui/controls/editable/box-text.ts";
import type { Editable } from "../../ui/controls/editable/editable.ts";
import { EditableBox } from "../../ui/controls/editable/editable-box.tsx";
import { FIELD } from "../../ui/controls/focus.ts";
import { type Mention, type MentionGroup, useMentionPicker } from "../../ui/controls/mentions.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { drawDescription, entityChip, entityMarkerOf, entityNameOf } from "../entities/entity-chip.ts";
import { ENTITY_GROUPS } from "../entities/entity-groups.ts";
import { SlotPicture } from "../entities/entity-picture.tsx";
import { useStudio } from "../studio-context.ts";
import { editShot } from "./edit-shots.ts";

const TYPED_MENTION = new RegExp(`@([^\\s@${CHIP_CHARACTER}]*)$`);

/** Something that can be written behind "@": what the script knows, something new, or the way to where it is made. */
type Offer = Mention & { entity?: ScriptEntity; group?: ScriptEntityGroup };

const kindOf = (entity: ScriptEntity) =>
  isEntityReady(entity) ? "canvas.scriptStudio.pickerKindReady" : "canvas.scriptStudio.pickerKindEmpty";

/** What "@" offers while a name is typed. */
function useOffers(typed: string): MentionGroup<Offer>[] {
  const { t } = useTranslation();
  const { entities } = useStudio();
  const known = entities.map((entity): Offer => {
    const { icon: Icon, label } = ENTITY_GROUPS[entity.group];
    // Without a ready picture this is undefined, and the offer carries its icon but no thumbnail.
    const slot = entity.refs.find(({ state }) => state === "ready");
    return {
      id: entity.id,
      name: entity.name,
      detail: `${t(label)} · ${t(kindOf(entity))}`,
      search: entity.name,
      icon: Icon,
      thumbnail: slot && <SlotPicture slot={slot} fallback={<Icon className="size-4" aria-hidden />} />,
      entity,
    };
  });
  // The comparison is exact: with "Anna" known, typing "Anna" offers nothing new, while "anna"
  // still does.
  const isNew = typed !== "" && entities.every(({ name }) => name !== typed);
  // One offer for each group, all with the typed name. They carry a group but no entity, which
  // tells choose that the entity has to be attached first.
  const fresh = SCRIPT_ENTITY_GROUPS.map(
    (group): Offer => ({
      id: group,
      name: typed,
      detail: t(ENTITY_GROUPS[group].label),
      search: typed,
      icon: Plus,
      group,
    }),
  );
  // Has neither entity nor group, and choose knows it by that. It is offered while there are no
  // entities and no name is typed.
  const way: Offer = {
    id: "assets",
    name: t("canvas.scriptStudio.goAssets"),
    detail: t("canvas.scriptStudio.pickerEmpty"),
    search: "",
    icon: Plus,
  };
  return [
    { title: "", mentions: known.length > 0 || typed ? known : [way] },
    { title: t("canvas.scriptStudio.pickerCreate", { name: typed }), mentions: isNew ? fresh : [] },
  ];
}

/** Takes away what stands before the caret, as if the user did it. */
function eraseBefore(count: number): void {
  // Extends the selection backward one character at a time, then deletes it with a browser editing
  // command. That way the box gets the usual input events and the browser can undo the step.
  const selection = getSelection();
  for (let i = 0; i < count; i += 1) selection?.modify("extend", "backward", "character");
  document.execCommand("delete");
}

/** The description of a shot, in which "@" names its characters, scenes and props. */
export function DescriptionBox({ shot }: { shot: ScriptShot }) {
  const { t } = useTranslation();
  const { host, entities, update, undo, openStep } = useStudio();
  const box = useRef<HTMLDivElement>(null);
  const editable = useRef<Editable>(null);
  const [typed, setTyped] = useState("");
  const { shotId } = shot;
  // A string is compared by value, so a new entities array with the same ids, names and groups
  // keeps the memo below. Changed pictures don't touch it.
  const looks = JSON.stringify(entities.map(({ id, name, group }) => ({ id, name, group })));
  // Chips are drawn anew only when one of them looks different.
  const draw = useMemo(() => drawDescription(JSON.parse(looks)), [looks]);
  // Takes the entities from the store at the moment of the edit, as those of the last render may
  // be older.
  const write = (value: string) =>
    update(editShot(shotId, describeShot(value, useScriptEntityStore.getState().entities)), `${shotId}:description`);

  const attach = (name: string, group: ScriptEntityGroup) => {
    const { meta, created } = upsertScriptEntityByName({
      projectId: host.projectId(),
      group,
      name,
      attach: attachEntityToScript(update),
    });
    const text = created ? "canvas.scriptStudio.assetCreatedToast" : "canvas.scriptStudio.assetAttachedToast";
    host.notify("info", host.t(text, { name: meta.name }));
    return meta;
  };
  const choose = ({ entity, group, name }: Offer) => {
    // The state holds the name without its "@", so "An" makes 3 characters to replace.
    const length = typed.length + 1;
    if (!entity && !group) {
      eraseBefore(length);
      openStep(2);
    } else if (entity && shot.entityRefs.includes(entity.id)) {
      // The shot refers to this entity already, so the typed text goes and no further chip is
      // inserted.
      eraseBefore(length);
      host.notify("info", `${entity.name} · ${t(kindOf(entity))}`);
    } else {
      // An offer without an entity has a group here, because the first branch took those with
      // neither. The fallback merely satisfies the type.
      const meta = entity ?? attach(name, group ?? "character");
      editable.current?.insertChip(entityChip(meta.id, meta), length);
    }
  };
  const picker = useMentionPicker({ anchor: box, groups: useOffers(typed), onChoose: choose });

  return (
    <>
      <EditableBox
        ref={editable}
        boxRef={box}
        value={descriptionOf(shot, (id) => entities.find((entity) => entity.id === id)?.name)}
        draw={draw}
        markerOf={entityMarkerOf}
        nameOf={entityNameOf}
        onChange={write}
        onCaret={(before) => {
          // Null means that no mention stands before the caret, an empty string that a bare "@"
          // does. The picker is told the difference, while the state holds an empty string for
          // both.
          const query = TYPED_MENTION.exec(before ?? "")?.[1] ?? null;
          setTyped(query ?? "");
          picker.type(query);
        }}
        onKeyDown={(event) => picker.takeKey(event)}
        undoBeyond={undo}
        label={t("canvas.scriptStudio.groupDescription")}
        placeholder={t("canvas.scriptStudio.descPlaceholder")}
        className={`max-h-[40vh] min-h-24 rounded-lg px-3 py-2 leading-relaxed ${FIELD}`}
      />
      {picker.list}
    </>
  );
}
