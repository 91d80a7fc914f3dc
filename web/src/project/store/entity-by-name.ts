import { findEntityByName, isEntityReady } from "../../lib/script/entities.ts";
import type { ScriptEntity } from "../../types/script.ts";
import { listedByScripts, useScriptEntityStore } from "./script-entity-store.ts";

export interface NamedEntity {
  meta: Pick<ScriptEntity, "id" | "name" | "group"> & { ready: boolean };
  created: boolean;
}

/** Gives a script the entity that a name means in its project, whatever its group; it is made when there is none. */
export function upsertScriptEntityByName({
  projectId,
  group,
  name,
  attach,
}: Pick<ScriptEntity, "projectId" | "group" | "name"> & { attach(entityId: string): void }): NamedEntity {
  const { entities, upsertEntity } = useScriptEntityStore.getState();
  const trimmed = name.trim();
  const found = findEntityByName(entities, projectId, trimmed, listedByScripts(projectId));
  const id = found?.id ?? upsertEntity({ projectId, group, name: trimmed });
  attach(id);
  return {
    meta: { id, name: trimmed, group: found?.group ?? group, ready: found !== undefined && isEntityReady(found) },
    created: !found,
  };
}
