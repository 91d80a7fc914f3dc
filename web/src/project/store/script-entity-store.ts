import { create } from "zustand";
import { persist } from "zustand/middleware";
import { randomId } from "../../lib/ids.ts";
import { defaultRefSlots, entitiesOfProject, findEntityByName, newRefSlot } from "../../lib/script/entities.ts";
import { fillSlot, releaseSlot } from "../../lib/script/entity-refs.ts";
import { readScriptRecord } from "../../lib/script/read-record.ts";
import type { KeyValueStore } from "../../lib/storage/database.ts";
import { appState } from "../../lib/storage/page-database.ts";
import { isOurTurn } from "../../lib/storage/writing-turn.ts";
import type { AssetRef } from "../../types/media.ts";
import { type EntityRefSlot, type EntityRefSource, SCRIPT_NODE_TYPE, type ScriptEntity } from "../../types/script.ts";
import { registerStorageReferences } from "../media/storage-references.ts";
import { copiedByHost } from "./host-copy.ts";
import { findProjectById, isoNow } from "./project-records.ts";
import { useProjectStore } from "./project-store.ts";
import { ENTITY_STORE_KEY, entityTexts, type KeptEntities } from "./stored-entities.ts";

export type ScriptEntityInput = Partial<ScriptEntity> & Pick<ScriptEntity, "projectId" | "group" | "name">;
export interface EntityAssetChange {
  entityId: string;
  refId: string;
  assetRef: AssetRef;
  clearStorageKey: boolean;
}

export interface ScriptEntityState {
  /** True once the stored list was read. Before, a name can't tell whether its entity is there already. */
  hydrated: boolean;
  /** The characters, scenes and props of all projects. */
  entities: ScriptEntity[];
}

export interface ScriptEntityActions {
  /** Changes the entity with that id, or without an id the one of that name in the project; else makes it. */
  upsertEntity(input: ScriptEntityInput): string;
  removeEntity(entityId: string): void;
  /** Answers the new slot's id. */
  addRef(entityId: string, label?: string): string;
  removeRef(entityId: string, refId: string): void;
  /** What isn't given is cleared. A slot that is queued keeps what it held until the new picture is there. */
  assignRefSource(entityId: string, refId: string, source: EntityRefSource): void;
  /** The picture that a slot is queued for doesn't come: it gets back what it held. */
  releaseRef(entityId: string, refId: string): void;
  applyEntityAssetMigration(changes: readonly EntityAssetChange[]): void;
  /** Another list made from the present one, in the same step. */
  mergeEntities(update: (entities: ScriptEntity[]) => ScriptEntity[]): void;
  /** The project's own entities, and those that its scripts brought along from another project. */
  entitiesByProject(projectId: string): ScriptEntity[];
}
export type ScriptEntityStore = ScriptEntityState & ScriptEntityActions;

const given = <T extends object>(fields: T): T =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as T;

/** `listedIn` tells which entities the scripts of a project list. */
export function createScriptEntityStore(
  texts: KeyValueStore<string> | undefined,
  listedIn: (projectId: string) => ReadonlySet<string>,
) {
  const kept = entityTexts(texts, () => {
    // An empty change writes the list once more.
    if (kept.isRead()) useStore.setState({});
    else void useStore.persist.rehydrate();
  });
  const useStore = create<ScriptEntityStore>()(
    persist(
      (set, get) => {
        const change = (entityId: string, patch: (entity: ScriptEntity) => Partial<ScriptEntity>) =>
          set(({ entities }) => {
            const index = entities.findIndex(({ id }) => id === entityId);
            const entity = entities[index];
            return entity
              ? { entities: entities.with(index, { ...entity, ...patch(entity), updatedAt: isoNow() }) }
              : {};
          });
        const changeSlot = (entityId: string, refId: string, update: (slot: EntityRefSlot) => EntityRefSlot) => {
          const entity = get().entities.find(({ id }) => id === entityId);
          const slot = entity?.refs.find(({ id }) => id === refId);
          if (!entity || !slot) return;
          const next = update(slot);
          if (JSON.stringify(next) === JSON.stringify(slot)) return;
          change(entityId, ({ refs }) => ({ refs: refs.map((one) => (one === slot ? next : one)) }));
        };

        return {
          hydrated: false,
          entities: [],
          upsertEntity(input) {
            const { entities } = get();
            const { refs = [], ...fields } = given(input);
            const found = input.id
              ? entities.find(({ id }) => id === input.id)
              : findEntityByName(entities, input.projectId, input.name, listedIn(input.projectId));
            const now = isoNow();
            if (found) {
              // It stays with its project: the canvases there know it as well.
              const { id, createdAt, projectId } = found;
              const own = { id, createdAt, projectId, refs: refs.length > 0 ? refs : found.refs };
              change(id, () => ({ ...fields, ...own }));
              return id;
            }
            const entity: ScriptEntity = {
              ...fields,
              id: input.id || `ent_${randomId(10)}`,
              refs: refs.length > 0 ? refs : defaultRefSlots(input.group),
              createdAt: now,
              updatedAt: now,
            };
            set({ entities: [...entities, entity] });
            return entity.id;
          },
          removeEntity: (entityId) =>
            set(({ entities }) =>
              entities.some(({ id }) => id === entityId)
                ? { entities: entities.filter(({ id }) => id !== entityId) }
                : {},
            ),
          addRef(entityId, label = "") {
            const slot = newRefSlot(label.trim());
            change(entityId, ({ refs }) => ({
              refs: [...refs, { ...slot, label: slot.label || `参考图${refs.length}` }],
            }));
            return slot.id;
          },
          removeRef(entityId, refId) {
            const slots = get().entities.find(({ id }) => id === entityId)?.refs;
            const left = slots?.filter(({ id }) => id !== refId);
            if (left && left.length !== slots?.length) change(entityId, () => ({ refs: left }));
          },
          assignRefSource: (entityId, refId, source) => changeSlot(entityId, refId, (slot) => fillSlot(slot, source)),
          releaseRef: (entityId, refId) =>
            changeSlot(entityId, refId, (slot) => (slot.state === "queued" ? releaseSlot(slot) : slot)),
          applyEntityAssetMigration(changes) {
            for (const { entityId, refId, assetRef, clearStorageKey } of changes) {
              changeSlot(entityId, refId, ({ storageKey, ...slot }) => ({
                ...slot,
                ...(storageKey && !clearStorageKey && { storageKey }),
                assetRef,
              }));
            }
          },
          mergeEntities: (update) =>
            set(({ entities }) => {
              const merged = update(entities);
              return merged === entities ? {} : { entities: merged };
            }),
          entitiesByProject: (projectId) => entitiesOfProject(get().entities, projectId, listedIn(projectId)),
        };
      },
      {
        name: ENTITY_STORE_KEY,
        storage: kept.storage,
        partialize: ({ entities }) => ({ entities }),
        merge(stored, current) {
          const { entities } = (stored as KeptEntities | undefined) ?? { entities: [] };
          // What was made or changed while the list was being read is newer.
          const changed = new Map(current.entities.map((entity) => [entity.id, entity]));
          const kept = entities.filter(({ id }) => !changed.has(id));
          return { ...current, entities: [...kept, ...changed.values()] };
        },
        skipHydration: true,
        onRehydrateStorage: () => () => {
          if (kept.isRead()) useStore.setState({ hydrated: true });
        },
      },
    ),
  );
  return useStore;
}

/** The entities that the scripts of a project list. */
export const listedByScripts = (projectId: string): ReadonlySet<string> => {
  const canvases = findProjectById(useProjectStore.getState().projects, projectId)?.canvases ?? [];
  const scripts = canvases.flatMap(({ nodes }) => nodes.filter(({ type }) => type === SCRIPT_NODE_TYPE));
  return new Set(scripts.flatMap(({ metadata }) => readScriptRecord(metadata.script).entityIds));
};

/** The page's one store of characters, scenes and props. */
export const useScriptEntityStore = createScriptEntityStore(
  globalThis.indexedDB ? copiedByHost(appState, ENTITY_STORE_KEY, "characters") : undefined,
  listedByScripts,
);
void isOurTurn.then((isOurs) => (isOurs ? useScriptEntityStore.persist.rehydrate() : undefined));

registerStorageReferences("script-entities", () => {
  const { hydrated, entities } = useScriptEntityStore.getState();
  return hydrated ? entities : undefined;
});
