import type { EntityRefSlot, EntityRefSource, ScriptEntity, ScriptEntityGroup } from "../../types/script.ts";
import { completeFields, type Fields, isFields, listOf, oneOf, type Readers, readFields, text } from "../fields.ts";
import { randomId } from "../ids.ts";
import { readAssetRef } from "./read-record.ts";

/** In the order in which they are shown. */
export const SCRIPT_ENTITY_GROUPS = ["character", "scene", "item"] as const satisfies readonly ScriptEntityGroup[];

/** What prompts call the groups. */
export const GROUP_LABEL: Readonly<Record<ScriptEntityGroup, string>> = {
  character: "角色",
  scene: "场景",
  item: "道具",
};

/** All that is said about an entity, beside its name. */
export const ENTITY_WORDS = ["role", "appearance", "consistency", "imagePrompt"] as const;
export type EntityWords = Partial<Pick<ScriptEntity, (typeof ENTITY_WORDS)[number]>>;

export const newRefSlot = (label: string): EntityRefSlot => ({ id: `ref_${randomId(8)}`, label, state: "empty" });

const DEFAULT_LABELS: Readonly<Record<ScriptEntityGroup, readonly string[]>> = {
  character: ["sheet", "portrait"],
  scene: ["场景图"],
  item: ["物品图"],
};
export const defaultRefSlots = (group: ScriptEntityGroup): EntityRefSlot[] =>
  (DEFAULT_LABELS[group] ?? DEFAULT_LABELS.item).map(newRefSlot);

/** Whether a character, scene or prop has a picture that others can be made after. */
export const isEntityReady = ({ refs }: Pick<ScriptEntity, "refs">): boolean =>
  refs.some(({ state }) => state === "ready");

const SOURCE: Readers<EntityRefSource> = {
  state: oneOf("empty", "queued", "ready"),
  source: oneOf("generated", "canvas", "library"),
  nodeId: text,
  assetId: text,
  storageKey: text,
  assetRef: readAssetRef,
};
const readSource = (value: unknown): EntityRefSource | undefined =>
  isFields(value) ? { state: "empty", ...readFields(value, SOURCE) } : undefined;

const SLOT: Readers<EntityRefSlot> = { ...SOURCE, id: text, label: text, before: readSource, failedNodeId: text };
const readSlot = (value: unknown): EntityRefSlot | undefined =>
  isFields(value) ? completeFields(value, SLOT, newRefSlot("")) : undefined;

const ENTITY: Readers<ScriptEntity> = {
  id: (value) => text(value) || undefined,
  projectId: text,
  name: text,
  group: oneOf(...SCRIPT_ENTITY_GROUPS),
  role: text,
  appearance: text,
  consistency: text,
  imagePrompt: text,
  refs: listOf(readSlot),
  createdAt: text,
  updatedAt: text,
};

/** What can be used of an entity that comes from outside, such as from the agent. */
export const readEntityFields = (value: unknown): Partial<ScriptEntity> => readFields(value, ENTITY);

/** Older entities had two named places in an object. */
function legacySlots({ slots }: Fields): EntityRefSlot[] | undefined {
  if (!isFields(slots) || !(slots.sheet || slots.portrait)) return undefined;
  return [
    { ...newRefSlot("sheet"), ...readSource(slots.sheet) },
    { ...newRefSlot("portrait"), ...readSource(slots.portrait) },
  ];
}

/** A stored entity; nothing without an id, by which alone the scripts know it. */
export function readScriptEntity(value: unknown): ScriptEntity | undefined {
  const { id, group = "item", createdAt = new Date().toISOString() } = readEntityFields(value);
  if (!isFields(value) || !id) return undefined;
  const { slots: _, ...fields } = value;
  const refs = legacySlots(value) ?? defaultRefSlots(group);
  return completeFields(fields, ENTITY, { id, projectId: "", name: "", group, refs, createdAt, updatedAt: createdAt });
}

/**
 * The entities that a project knows: its own, and those that its scripts list. A script keeps its characters when its
 * canvas moves to another project.
 */
export const entitiesOfProject = (
  entities: readonly ScriptEntity[],
  projectId: string,
  listed: ReadonlySet<string>,
): ScriptEntity[] => entities.filter((entity) => entity.projectId === projectId || listed.has(entity.id));

/** The entity that a name means in a project; its own comes before one that moved in. */
export function findEntityByName(
  entities: readonly ScriptEntity[],
  projectId: string,
  name: string,
  listed: ReadonlySet<string>,
): ScriptEntity | undefined {
  const named = entitiesOfProject(entities, projectId, listed).filter((entity) => entity.name === name);
  return named.find((entity) => entity.projectId === projectId) ?? named[0];
}
