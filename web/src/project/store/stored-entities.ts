import type { PersistStorage } from "zustand/middleware";
import { readScriptEntity } from "../../lib/script/entities.ts";
import { releaseSlot } from "../../lib/script/entity-refs.ts";
import type { KeyValueStore } from "../../lib/storage/database.ts";
import { guardedDatabaseStorage } from "../../lib/storage/guarded-storage.ts";
import type { ScriptEntity } from "../../types/script.ts";

export const ENTITY_STORE_KEY = "lumavane:script_entity_store";
const RETRY_MS = 5_000;

export interface KeptEntities {
  entities: ScriptEntity[];
}

/** Nobody fetches a picture any more that a page which has ended was fetching. */
const withoutLostRequests = (entity: ScriptEntity): ScriptEntity => ({
  ...entity,
  refs: entity.refs.map((slot) => (slot.state === "queued" && !slot.nodeId ? releaseSlot(slot) : slot)),
});

function parseList(text: string) {
  const list: unknown = JSON.parse(text)?.state?.entities;
  if (!Array.isArray(list)) throw new Error("invalid_entity_list");
  const entities = list.map(readScriptEntity).filter((entity) => entity !== undefined);
  return { version: 0, state: { entities: entities.map(withoutLostRequests) } };
}

export interface EntityTexts {
  storage: PersistStorage<KeptEntities>;
  /** Whether it is known what is stored. */
  isRead(): boolean;
}

/** The list as one text. `retry` is called some time after a failure. */
export function entityTexts(texts: KeyValueStore<string> | undefined, retry: () => void): EntityTexts {
  const nothing: PersistStorage<KeptEntities> = { getItem: () => null, setItem: () => {}, removeItem: () => {} };
  if (!texts) return { storage: nothing, isRead: () => true };
  let isRead = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const watched: KeyValueStore<string> = {
    ...texts,
    async get(key) {
      isRead = false;
      const text = await texts.get(key);
      isRead = true;
      return text;
    },
    async set(key, text) {
      // A text that can't be read is put aside first. Where that fails, it stays as it is.
      if (key !== ENTITY_STORE_KEY) isRead = false;
      await texts.set(key, text);
      isRead = true;
    },
  };
  const onError = (key: string, error: unknown) => {
    console.error("[script-entities]", key, error);
    clearTimeout(timer);
    timer = setTimeout(retry, RETRY_MS);
  };
  return {
    storage: guardedDatabaseStorage<KeptEntities>(watched, { parse: parseList, onError }),
    isRead: () => isRead,
  };
}
