/*
 * Lets the user edit the style shared by all shots and the entities of each group. AssetsStep
 * holds a single state that says which drawer is open, and the group sections set it: with a group
 * alone for something new, with an entity id as well for something that exists. The style is part
 * of the script and changes through update, whereas entities live in their own store and the
 * script lists their ids. Removing an entity therefore touches both.
 */
import { Plus } from "lucide-react";
import { useState } from "react";
import { isEntityReady, SCRIPT_ENTITY_GROUPS } from "../../lib/script/entities.ts";
import { attachEntityToScript } from "../../lib/script/record.ts";
import { useScriptEntityStore } from "../../project/store/script-entity-store.ts";
import type { ScriptEntity, ScriptEntityGroup } from "../../types/script.ts";
import { Button } from "../../ui/controls/button.tsx";
import { confirm } from "../../ui/controls/confirm.tsx";
import { Field } from "../../ui/controls/field.tsx";
import { Textarea } from "../../ui/controls/textarea.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { ENTITY_GROUPS } from "../entities/entity-groups.ts";
import { useStudio } from "../studio-context.ts";
import { EntityCard } from "./entity-card.tsx";
import { EntityDrawer } from "./entity-drawer.tsx";

/**
 * Spread as it is into EntityDrawer's props, so the field names must match those. Without entityId
 * the drawer makes something new in the group.
 */
interface Opened {
  group: ScriptEntityGroup;
  entityId?: string;
}

function GroupSection({ group, onOpen }: { group: ScriptEntityGroup; onOpen(opened: Opened): void }) {
  const { t } = useTranslation();
  const { entities, update } = useStudio();
  const { icon: Icon, label } = ENTITY_GROUPS[group];
  const own = entities.filter((entity) => entity.group === group);
  // Used for the count in the heading: with three entities of which one is ready, ready is 1 and
  // total is 3.
  const ready = own.filter(isEntityReady).length;
  const remove = async ({ id, name }: ScriptEntity) => {
    // Its texts and pictures go for all scripts of the project, and no undo brings them back.
    const isConfirmed = await confirm({
      title: `${t("canvas.scriptAssets.remove")}: ${name}`,
      description: t("assets.deleteConfirm"),
      confirmText: t("canvas.scriptAssets.remove"),
      danger: true,
    });
    // Up to here nothing has changed, so a "no" leaves both the store and the script as they were.
    if (!isConfirmed) return;
    useScriptEntityStore.getState().removeEntity(id);
    // The id is filtered out of the script that update passes in, not out of the one rendered when
    // the question appeared, since time has gone by while it waited for an answer.
    update((script) => ({ ...script, entityIds: script.entityIds.filter((one) => one !== id) }));
  };
  return (
    <section className="grid content-start gap-3 rounded-2xl border border-border bg-card p-4">
      <div className="flex items-center gap-2">
        <Icon className="size-4 text-muted-foreground" aria-hidden />
        <h2 className="font-semibold">{t(label)}</h2>
        <span className="min-w-0 flex-1 truncate text-muted-foreground text-xs tabular-nums">
          {own.length > 0
            ? t("canvas.scriptAssets.readyCount", { ready, total: own.length })
            : t("canvas.scriptAssets.noEntities")}
        </span>
        <Button variant="outline" size="sm" onClick={() => onOpen({ group })}>
          <Plus aria-hidden />
          {t("canvas.scriptAssets.addNew")}
        </Button>
      </div>
      {own.length > 0 && (
        <div className="grid grid-cols-[repeat(auto-fill,minmax(160px,1fr))] gap-3">
          {own.map((entity) => (
            <EntityCard
              key={entity.id}
              entity={entity}
              onOpen={() => onOpen({ group, entityId: entity.id })}
              onRemove={() => void remove(entity)}
            />
          ))}
        </div>
      )}
    </section>
  );
}

/** What all shots have in common: their style, and who and what is seen in them. */
export function AssetsStep() {
  const { t } = useTranslation();
  const { script, update } = useStudio();
  // Null means no drawer. The drawer is mounted only while this is set, so each opening after a
  // close starts with fresh state and reads its half-written texts again.
  const [opened, setOpened] = useState<Opened | null>(null);
  return (
    <div className="grid gap-4">
      <Field label={t("canvas.scriptAssets.globalStyle")}>
        <Textarea
          placeholder={t("canvas.scriptAssets.globalStylePlaceholder")}
          value={script.globalStyle}
          onChange={({ target }) => update((now) => ({ ...now, globalStyle: target.value }), "globalStyle")}
        />
      </Field>
      <div className="grid items-start gap-4 md:grid-cols-2 xl:grid-cols-3">
        {SCRIPT_ENTITY_GROUPS.map((group) => (
          <GroupSection key={group} group={group} onOpen={setOpened} />
        ))}
      </div>
      {opened && <EntityDrawer {...opened} onKeep={attachEntityToScript(update)} onClose={() => setOpened(null)} />}
    </div>
  );
}
