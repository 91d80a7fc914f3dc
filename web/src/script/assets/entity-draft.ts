import { ENTITY_WORDS } from "../../lib/script/entities.ts";
import { type Unfinished, withNewer } from "../../lib/storage/unfinished.ts";
import { useScriptEntityStore } from "../../project/store/script-entity-store.ts";
import type { ScriptEntity, ScriptEntityGroup } from "../../types/script.ts";

export const DRAFT_TEXTS = ["name", ...ENTITY_WORDS] as const;
export type DraftText = (typeof DRAFT_TEXTS)[number];

/** What is typed about a character, scene or prop, and not kept yet. */
export interface EntityDraft extends Record<DraftText, string> {
  group: ScriptEntityGroup;
}

export const draftOf = (entity: Partial<ScriptEntity>, group: ScriptEntityGroup): EntityDraft => {
  const { name = "", role = "", appearance = "", consistency = "", imagePrompt = "" } = entity;
  return { group: entity.group ?? group, name, role, appearance, consistency, imagePrompt };
};

/** The texts with what is being written. Where one was changed meanwhile, both are there. */
export function withWritten(texts: EntityDraft, written: Readonly<Record<string, Unfinished>>): EntityDraft {
  const draft = { ...texts };
  for (const key of DRAFT_TEXTS) {
    const gap = key === "name" || key === "role" ? " / " : "\n";
    if (written[key]) draft[key] = withNewer(written[key], texts[key], gap);
  }
  return draft;
}

/**
 * Keeps the texts and answers with the entity's id. Something new may already be known by that name in the project:
 * what was left blank then stays as it is there.
 */
export function keepDraft(projectId: string, draft: EntityDraft, id?: string): string {
  const name = draft.name.trim();
  const texts = Object.fromEntries(DRAFT_TEXTS.flatMap((key) => (id || draft[key].trim() ? [[key, draft[key]]] : [])));
  return useScriptEntityStore.getState().upsertEntity({ ...texts, id, projectId, group: draft.group, name });
}
